import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { Input, Select } from 'antd';
import { type FormEvent, useEffect, useEffectEvent, useState } from 'react';
import { useStore } from 'zustand';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { DialogActions } from '../../shell/kit/dialog.tsx';
import { Field } from '../../shell/kit/field.tsx';
import { Notice } from '../form/notice.tsx';
import type { Reopening, WorkItemBoard } from '../model/work-item-board.ts';
import { WorkItemDialog } from './work-item-dialog.tsx';

interface WorkItemReopenDialogProps {
  board: WorkItemBoard;
  item: WorkItem;
  onClose(): void;
  onOpenSession(sessionId: string): void;
}

/** Starts a finished item again, in a new execution and session. */
export function WorkItemReopenDialog({ board, item, onClose, onOpenSession }: WorkItemReopenDialogProps) {
  const { t } = useTranslation();
  const { busy, actionError } = useStore(board.view);
  /** Null while they are being read. */
  const [branches, setBranches] = useState<string[] | null>(null);
  const [form, setForm] = useState<Reopening>({ reason: '', branchMode: 'new', sourceBranch: '', targetBranch: '' });
  const change = (changed: Partial<Reopening>) => setForm((before) => ({ ...before, ...changed }));
  const ready = branches && form.reason.trim() && form.sourceBranch && form.targetBranch;

  const loadBranches = useEffectEvent(async () => {
    const project = await board.readBranches(item.id);
    if (!project) return onClose();
    const branch = project.defaultBranch || project.branches[0] || '';
    setBranches(project.branches);
    change({ sourceBranch: branch, targetBranch: branch });
  });
  useEffect(() => void loadBranches(), []);

  const cancel = () => {
    board.dismissError();
    onClose();
  };
  async function submit(event: FormEvent) {
    event.preventDefault();
    if (busy || !ready) return;
    const sessionId = await board.reopen(item.id, { ...form, reason: form.reason.trim() });
    if (sessionId === null) return;
    onClose();
    onOpenSession(sessionId);
  }

  const branchOptions = branches?.map((value) => ({ value, label: value }));
  const reuse = t('halden.digitalEmployeeText.text145');
  return (
    <WorkItemDialog
      heading={`${t('halden.digitalEmployeeText.text079')} ${item.sourceKey}`}
      note={t('halden.digitalEmployeeText.text140')}
      width={520}
      margin={120}
      onDismiss={busy ? undefined : cancel}
    >
      <form onSubmit={(event) => void submit(event)}>
        <div className="grid grid-cols-1 gap-4">
          <Field label={t('halden.digitalEmployeeText.text141')}>
            {(id) => (
              <Input.TextArea
                id={id}
                data-autofocus
                autoSize={{ minRows: 3, maxRows: 8 }}
                placeholder={t('halden.digitalEmployeeText.text142')}
                value={form.reason}
                onChange={({ target }) => change({ reason: target.value })}
              />
            )}
          </Field>
          <Field label={t('halden.digitalEmployeeText.text143')} hint={t('halden.digitalEmployeeText.text147')}>
            {(id) => (
              <Select
                id={id}
                className="w-full"
                value={form.branchMode}
                onChange={(branchMode) => change({ branchMode })}
                options={[
                  { value: 'new', label: t('halden.digitalEmployeeText.text144') },
                  {
                    value: 'reuse',
                    label: item.branchName
                      ? `${reuse}：${item.branchName}`
                      : reuse + t('halden.digitalEmployeeText.text146'),
                    disabled: !item.branchName,
                  },
                ]}
              />
            )}
          </Field>
          <Field label={t('halden.digitalEmployeeText.text148')} hint={t('halden.digitalEmployeeText.text149')}>
            {(id) => (
              <Select
                id={id}
                showSearch
                className="w-full"
                loading={!branches}
                disabled={!branches || form.branchMode === 'reuse'}
                value={form.sourceBranch || undefined}
                onChange={(sourceBranch) => change({ sourceBranch })}
                options={branchOptions}
              />
            )}
          </Field>
          <Field label={t('halden.digitalEmployeeText.text150')}>
            {(id) => (
              <Select
                id={id}
                showSearch
                className="w-full"
                loading={!branches}
                disabled={!branches}
                value={form.targetBranch || undefined}
                onChange={(targetBranch) => change({ targetBranch })}
                options={branchOptions}
              />
            )}
          </Field>
          {actionError && <Notice tone="bad">{actionError}</Notice>}
        </div>
        <DialogActions>
          <Button disabled={busy} onClick={cancel}>
            {t('halden.digitalEmployeeText.text138')}
          </Button>
          <Button type="submit" look="primary" busy={busy} disabled={!ready}>
            {t('halden.digitalEmployeeText.text151')}
          </Button>
        </DialogActions>
      </form>
    </WorkItemDialog>
  );
}
