/*
 * Edits the title, description, priority and delivery mode of a work item. The values are copied
 * into local state when the dialog mounts, and nothing reaches the board until the form is
 * submitted. The frame, the buttons and the display of a failure come from WorkItemFormDialog,
 * which calls `save` and learns through `ready` whether the title is filled in.
 */
import type { DeliveryMode } from '@velmor/shared/digital-employee/delivery';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { Input, Select } from 'antd';
import { useState } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { Field } from '../../shell/kit/field.tsx';
import type { WorkItemBoard } from '../model/work-item-board.ts';
import { WorkItemFormDialog } from './work-item-form-dialog.tsx';

interface WorkItemEditDialogProps {
  board: WorkItemBoard;
  item: WorkItem;
  onClose(): void;
}

/** Corrects an item that has never run. */
export function WorkItemEditDialog({ board, item, onClose }: WorkItemEditDialogProps) {
  const { t } = useTranslation();
  // The item only gives the starting values. If it changes while the dialog is open, what the user
  // has typed stays. Missing texts become '' because the inputs are controlled.
  const [title, setTitle] = useState(item.title);
  const [description, setDescription] = useState(item.description ?? '');
  const [priority, setPriority] = useState(item.priority ?? '');
  // An item without a mode starts as AUTO, and saving then sends AUTO explicitly, since the edit
  // contains all four fields whether or not they were changed.
  const [deliveryMode, setDeliveryMode] = useState<DeliveryMode>(item.deliveryMode ?? 'AUTO');

  // Trims the texts and sends blank optional ones as null: a title of "  Fix login " becomes "Fix
  // login", and a description of three spaces becomes null. The title needs no such case, because
  // `ready` requires more than spaces.
  async function save() {
    const edit = {
      title: title.trim(),
      description: description.trim() || null,
      priority: priority.trim() || null,
      deliveryMode,
    };
    // A falsy result keeps the dialog open with the typed values, so that the user can try again.
    if (await board.edit(item.id, edit)) onClose();
  }

  return (
    <WorkItemFormDialog
      board={board}
      heading={`${t('halden.digitalEmployeeText.text078')} ${item.sourceKey}`}
      note={t('halden.digitalEmployeeText.text131')}
      width={560}
      submitText={t('halden.digitalEmployeeText.text139')}
      ready={title.trim() !== ''}
      onSubmit={save}
      onClose={onClose}
    >
      <Field label={t('halden.digitalEmployeeText.text132')}>
        {(id) => <Input id={id} data-autofocus value={title} onChange={({ target }) => setTitle(target.value)} />}
      </Field>
      <Field label={t('halden.digitalEmployeeText.text095')}>
        {(id) => (
          <Input.TextArea
            id={id}
            autoSize={{ minRows: 4, maxRows: 12 }}
            placeholder={t('halden.digitalEmployeeText.text133')}
            value={description}
            onChange={({ target }) => setDescription(target.value)}
          />
        )}
      </Field>
      <div className="grid gap-4 sm:grid-cols-2">
        <Field label={t('halden.digitalEmployeeText.text134')}>
          {(id) => (
            <Input
              id={id}
              placeholder={t('halden.digitalEmployeeText.text135')}
              value={priority}
              onChange={({ target }) => setPriority(target.value)}
            />
          )}
        </Field>
        <Field label={t('halden.digitalEmployeeText.text136')}>
          {(id) => (
            <Select
              id={id}
              className="w-full"
              value={deliveryMode}
              onChange={setDeliveryMode}
              options={[
                { value: 'AUTO', label: t('halden.digitalEmployeeText.text137') },
                { value: 'RESEARCH', label: t('halden.digitalEmployeeText.text017') },
                { value: 'CODE', label: t('halden.digitalEmployeeText.text018') },
              ]}
            />
          )}
        </Field>
      </div>
    </WorkItemFormDialog>
  );
}
