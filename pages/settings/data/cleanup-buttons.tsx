/*
 * Provides the two delete buttons and the questions they ask. Each button mounts its question when
 * pressed and unmounts it on close, so a question starts without leftovers from the last one. Both
 * questions send the names of their entries to cleanupData; the full reset also asks the program
 * to quit afterwards. Question is the shared dialog frame, and its `busy` flag locks the way out
 * while a deletion runs or a second question is open.
 */
import type { CleanupEntry } from '@velmor/shared/actions/app-data';
import { Eraser, TriangleAlert } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { Dialog, DialogActions } from '../../shell/kit/dialog.tsx';
import { toast } from '../../shell/kit/toast.ts';
import { cleanupData } from '../model/cleanup-client.ts';
import { loggedAttempt } from '../model/logged-attempt.ts';
import { formatByteSize } from '../model/updater-byte-size.ts';

interface CleanupProps {
  /** The data that is deleted. */
  entries: CleanupEntry[];
}

interface ClearCacheProps extends CleanupProps {
  /**
   * Awaited before the question closes, so the caller can load the list again in that time.
   */
  onCleared(): Promise<void>;
}

interface FullResetProps extends CleanupProps {
  /** What the question says above the list of entries, and below it. */
  warnings: [above: string, below: string];
}

/** Deletes the caches after a question. */
export function ClearCacheButton({ label, ...props }: ClearCacheProps & { label: string }) {
  const [asking, setAsking] = useState(false);
  return (
    <>
      <Button icon={<Eraser />} disabled={props.entries.length === 0} onClick={() => setAsking(true)}>
        {label}
      </Button>
      {asking && <ClearCacheQuestion {...props} onClose={() => setAsking(false)} />}
    </>
  );
}

/** Deletes everything and quits the program, after two questions. */
export function FullResetButton({ label, ...props }: FullResetProps & { label: string }) {
  const [asking, setAsking] = useState(false);
  return (
    <>
      <Button
        look="text"
        className="border border-bad text-bad enabled:hover:bg-bad-soft"
        icon={<TriangleAlert />}
        disabled={props.entries.length === 0}
        onClick={() => setAsking(true)}
      >
        {label}
      </Button>
      {asking && <FullResetQuestion {...props} onClose={() => setAsking(false)} />}
    </>
  );
}

/**
 * Adds the bytes first and formats once: 1024 + 1024 gives 2048, shown as 2 KB. An empty list
 * counts as 0.
 */
export function totalSizeOf(entries: CleanupEntry[]): string {
  return formatByteSize(entries.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0));
}

function ClearCacheQuestion({ entries, onCleared, onClose }: ClearCacheProps & { onClose(): void }) {
  const { t } = useTranslation();
  const [clearing, setClearing] = useState(false);

  async function clear() {
    // Stays set until the question is unmounted, so it cannot be cancelled or confirmed again,
    // even while the list reloads.
    setClearing(true);
    const results =
      (await loggedAttempt('[DataManagement] Failed to clear cache:', cleanupData(namesOf(entries)))) ?? [];
    const failed = namesOf(results.filter(({ success }) => !success));
    // The empty list must be tested first. It stands for a failed request and has no failed names,
    // so it would otherwise be reported as a success. If some entries failed, the warning names
    // them, as in "zarn, workspaces".
    if (results.length === 0) toast.error(t('data.clearError'));
    else if (failed.length > 0) toast.warning(t('data.cleanPartialFail', { names: failed.join(', ') }));
    else toast.success(t('data.clearSuccess'));
    await onCleared();
    onClose();
  }

  return (
    <Question
      title={t('data.clearCacheTitle')}
      confirmText={t('data.clear')}
      busy={clearing}
      onConfirm={() => void clear()}
      onCancel={onClose}
    >
      <p>{t('data.clearCacheContent', { size: totalSizeOf(entries) })}</p>
      <EntryList entries={entries} />
      <p className="text-ink-3 text-row">{t('data.clearCacheNote')}</p>
    </Question>
  );
}

/** Asks twice. The first question stays open below the second. */
function FullResetQuestion({ entries, warnings: [above, below], onClose }: FullResetProps & { onClose(): void }) {
  const { t } = useTranslation();
  // Goes from 'first' to 'final' to 'deleting'. Cancelling the final question, or a failed reset,
  // leads back to 'first'.
  const [step, setStep] = useState<'first' | 'final' | 'deleting'>('first');

  async function reset() {
    setStep('deleting');
    // The second argument makes the program quit after the deletion.
    const results = await loggedAttempt('[DataManagement] Failed to reset:', cleanupData(namesOf(entries), true));
    // No reply and an empty list both count as failure; the user is then back at the first
    // question and can try again.
    if (results?.length) return onClose();
    toast.error(t('data.resetFailed'));
    setStep('first');
  }

  // The first question is busy in any step but 'first', so it cannot be dismissed from below the
  // second one.
  return (
    <Question
      danger
      title={t('data.fullResetTitle')}
      confirmText={t('data.confirmReset')}
      busy={step !== 'first'}
      onConfirm={() => setStep('final')}
      onCancel={onClose}
    >
      <p className="font-medium text-bad">{above}</p>
      <EntryList entries={entries} />
      <p className="text-bad text-row">{below}</p>
      {step !== 'first' && (
        <Question
          danger
          width={360}
          title={t('data.finalConfirm')}
          confirmText={t('data.deleteAndQuit')}
          busy={step === 'deleting'}
          onConfirm={() => void reset()}
          onCancel={() => setStep('first')}
        >
          <p>{t('data.finalConfirmContent')}</p>
        </Question>
      )}
    </Question>
  );
}

/**
 * Used by functions further up. That works because they run after the module has been evaluated.
 */
const namesOf = (rows: { name: string }[]) => rows.map(({ name }) => name);

interface QuestionProps {
  title: string;
  confirmText: string;
  danger?: boolean;
  width?: number;
  /** The action can no longer be cancelled here. */
  busy: boolean;
  onConfirm(): void;
  onCancel(): void;
  children: ReactNode;
}

/**
 * The final question passes 360 for the width and so is narrower than the one it covers.
 */
function Question({ title, confirmText, danger, width = 440, busy, onConfirm, onCancel, children }: QuestionProps) {
  const { t } = useTranslation();
  // The Cancel button and the dialog's own dismissal both come through here. `aria-disabled`
  // merely announces the state, so this check is what holds the dialog open.
  const cancel = () => {
    if (!busy) onCancel();
  };
  const heading = (
    <span className="flex items-center gap-2">
      {danger && <TriangleAlert size={20} className="shrink-0 text-bad" />}
      {title}
    </span>
  );
  return (
    <Dialog title={heading} width={width} onDismiss={cancel}>
      {children}
      <DialogActions>
        <Button data-autofocus aria-disabled={busy} className={cn(busy && 'opacity-65')} onClick={cancel}>
          {t('common.cancel')}
        </Button>
        <Button
          look="primary"
          busy={busy}
          className={cn(danger && 'bg-bad-solid enabled:hover:bg-bad-solid/90')}
          onClick={onConfirm}
        >
          {confirmText}
        </Button>
      </DialogActions>
    </Dialog>
  );
}

/**
 * Users read the description, while the name identifies the row and must be unique within the
 * list.
 */
function EntryList({ entries }: { entries: CleanupEntry[] }) {
  return (
    <ul className="my-3 list-disc space-y-1 pl-5 text-ink-2 text-row">
      {entries.map(({ name, description, sizeBytes }) => (
        <li key={name}>
          {description} <span className="text-ink-3 tabular-nums">({formatByteSize(sizeBytes)})</span>
        </li>
      ))}
    </ul>
  );
}
