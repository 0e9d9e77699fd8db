/*
 * Edits the settings of a scheduled job in local state and hands them to saveJob. AutomationEditor
 * chooses between the bare form and the form in a dialog, and both use the same EditorForm. The
 * form is filled when it mounts, so closing the editor or switching to another job discards what
 * was typed.
 */
import type { CronJob } from '@velmor/shared/actions/cron';
import { ChevronLeft } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { Dialog, DialogActions } from '../../shell/kit/dialog.tsx';
import { useTypedInput } from '../../shell/kit/typed-input.ts';
import { useHaldenStore } from '../../shell/state/halden-context.ts';
import { isDefaultTaskWorkspace } from '../../work-area/model/workspace-labels.ts';
import { type AutomationPreset, fillJobForm } from '../model/cron/job-form.ts';
import { AutomationTitle } from './automation-title.tsx';
import { saveJob } from './job-commands.ts';
import { JobFields } from './job-fields.tsx';

interface AutomationEditorProps {
  /** The form is filled each time this turns true. */
  open: boolean;
  /** Proposed for a new job. When it is empty, the default workspace is. */
  workspaceId: string;
  mode: 'create' | 'edit';
  /** "proposal" is the short form in which the user adjusts a plan of the agent. */
  presentation?: 'default' | 'proposal';
  /**
   * Fills the form only in the edit mode. When creating, `preset` does that and this job's values
   * are not used.
   */
  initial?: CronJob;
  preset?: AutomationPreset;
  /** Renders only the form, for a dialog of the caller that has the title. */
  embedded?: boolean;
  onBack?(): void;
  onClose(): void;
  /** Called before `onClose`. */
  onSaved?(job: CronJob): void;
}

/** The form that creates or edits a scheduled job. */
export function AutomationEditor(props: AutomationEditorProps) {
  const { open, embedded, initial } = props;
  // Unmounts the form and its state, which is why the next opening fills it afresh.
  if (!open) return null;
  // The key mounts a new form when the job changes. Without it the form would keep the values of
  // the previous job, as its initial state is computed once.
  return embedded ? <EditorForm key={initial?.id} {...props} /> : <EditorDialog {...props} />;
}

function EditorDialog(props: AutomationEditorProps) {
  const { presentation, initial, onClose } = props;
  // Input events bubble from the form to the div around it, where `onInput` sees them. Closing the
  // dialog goes through `leave`, but Cancel and a successful save call `onClose` directly.
  const { onInput, leave } = useTypedInput();
  const title = presentation === 'proposal' ? 'halden.automations.proposal.adjustTitle' : undefined;
  return (
    <Dialog title={<AutomationTitle text={title} />} width={640} maskCloses={false} onDismiss={() => leave(onClose)}>
      <div onInput={onInput}>
        <EditorForm key={initial?.id} {...props} />
      </div>
    </Dialog>
  );
}

function EditorForm(props: AutomationEditorProps) {
  const { workspaceId, mode, presentation, initial, preset, onBack, onClose, onSaved } = props;
  const { t } = useTranslation();
  const store = useHaldenStore();
  const edited = mode === 'edit' ? initial : undefined;
  const isProposal = presentation === 'proposal';
  const [saving, setSaving] = useState(false);
  // Reads the workspaces once, without subscribing, so a later change of them does not touch the
  // form. The workspace is the first that exists of the caller's, the default one and the first in
  // the list; with none of them it is ''.
  const [form, setForm] = useState(() => {
    const { workspaces } = store.getState();
    const defaultWorkspace = workspaces.find(isDefaultTaskWorkspace) ?? workspaces[0];
    return fillJobForm(edited ?? preset ?? {}, workspaceId || defaultWorkspace?.id || '');
  });

  async function save() {
    setSaving(true);
    // The buttons are released even if saving rejects. A falsy job leaves the form open with its
    // values.
    const job = await saveJob(form, edited).finally(() => setSaving(false));
    if (!job) return;
    onSaved?.(job);
    onClose();
  }

  // Used only for a new job. An edited one has the label for saving, even in the proposal form.
  const createLabel = isProposal ? 'halden.automations.proposal.create' : 'common.add';
  return (
    <>
      {onBack && (
        <Button look="text" size="small" icon={<ChevronLeft size={14} />} className="-ml-2.5" onClick={onBack}>
          {t('halden.automations.cronHint')}
        </Button>
      )}
      <JobFields
        form={form}
        isProposal={isProposal}
        hasSwitch={edited !== undefined}
        onChange={(change) => setForm((before) => ({ ...before, ...change }))}
      />
      <DialogActions>
        <Button disabled={saving} onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <Button look="primary" busy={saving} onClick={() => void save()}>
          {t(edited ? 'common.save' : createLabel)}
        </Button>
      </DialogActions>
    </>
  );
}
