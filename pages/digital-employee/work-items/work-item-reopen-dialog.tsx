/*
 * Asks for a reason and the branches with which a work item is to run again. The branches are read
 * through the board when the dialog mounts, and until then the form cannot be submitted.
 * Submitting may lead to a question of consent and a second attempt. On success the dialog closes
 * and the caller opens the session whose id the board returned.
 */
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import type { RefusalReason } from '@velmor/shared/refusal-reason';
import { Input, Select } from 'antd';
import { useEffect, useEffectEvent, useState } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { Field } from '../../shell/kit/field.tsx';
import type { Reopening, WorkItemBoard } from '../model/work-item-board.ts';
import { useConsent } from './use-consent.tsx';
import { WorkItemFormDialog } from './work-item-form-dialog.tsx';

interface WorkItemReopenDialogProps {
  board: WorkItemBoard;
  item: WorkItem;
  onClose(): void;
  onOpenSession(sessionId: string): void;
}

/** Starts a finished item again, in a new execution and a new session. */
export function WorkItemReopenDialog({ board, item, onClose, onOpenSession }: WorkItemReopenDialogProps) {
  const { t } = useTranslation();
  const askToAllow = useConsent();
  const submitText = t('halden.digitalEmployeeText.text151');
  /** Null while the branches are loading. */
  const [branches, setBranches] = useState<string[] | null>(null);
  const [form, setForm] = useState<Reopening>({ reason: '', branchMode: 'new', sourceBranch: '', targetBranch: '' });
  // Merges into the latest state, not the one of this render. Otherwise the answer of
  // `loadBranches` could wipe out a reason typed while it was loading.
  const change = (changed: Partial<Reopening>) => setForm((before) => ({ ...before, ...changed }));
  // Both branches are required in the reuse mode too, where the disabled source field keeps its
  // value. A project with no branches and no default leaves them '', so the form never gets ready.
  const ready = Boolean(branches && form.reason.trim() && form.sourceBranch && form.targetBranch);

  // An effect event, so it calls the latest `onClose` without being a dependency of the effect,
  // which runs on mount. Without a project there is nothing to choose from, and the dialog closes.
  const loadBranches = useEffectEvent(async () => {
    const project = await board.readBranches(item.id);
    if (!project) return onClose();
    // An empty default falls through to the first branch: '' with ['dev', 'main'] gives 'dev'.
    // Source and target start with the same branch.
    const branch = project.defaultBranch || project.branches[0] || '';
    setBranches(project.branches);
    change({ sourceBranch: branch, targetBranch: branch });
  });
  useEffect(() => void loadBranches(), []);

  // If the board calls `ask`, a consent starts `submit` again with the answered reason as
  // `allowed`. The second attempt sends the form as it was at the first, because the callback
  // holds the values of that render.
  async function submit(allowed?: RefusalReason) {
    const ask = (question: RefusalReason) => askToAllow(submitText, question, (answered) => void submit(answered));
    const sessionId = await board.reopen(item.id, { ...form, reason: form.reason.trim() }, ask, allowed);
    // Null means that no session was started. The form stays open with its entries.
    if (sessionId === null) return;
    onClose();
    onOpenSession(sessionId);
  }

  // Shared by both branch fields. Their own `disabled`, `value` and `onChange` are set beside it.
  const branchSelect = {
    showSearch: true,
    className: 'w-full',
    loading: !branches,
    options: branches?.map((value) => ({ value, label: value })),
  };
  // With a branch name the option shows it. Without one the option is disabled and has an added
  // text instead, so the mode stays 'new'.
  const reuse = t('halden.digitalEmployeeText.text145');
  return (
    <WorkItemFormDialog
      board={board}
      heading={`${t('halden.digitalEmployeeText.text079')} ${item.sourceKey}`}
      note={t('halden.digitalEmployeeText.text140')}
      width={520}
      submitText={submitText}
      ready={ready}
      onSubmit={submit}
      onClose={onClose}
    >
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
            {...branchSelect}
            disabled={!branches || form.branchMode === 'reuse'}
            value={form.sourceBranch || undefined}
            onChange={(sourceBranch) => change({ sourceBranch })}
          />
        )}
      </Field>
      <Field label={t('halden.digitalEmployeeText.text150')}>
        {(id) => (
          <Select
            id={id}
            {...branchSelect}
            disabled={!branches}
            value={form.targetBranch || undefined}
            onChange={(targetBranch) => change({ targetBranch })}
          />
        )}
      </Field>
    </WorkItemFormDialog>
  );
}
