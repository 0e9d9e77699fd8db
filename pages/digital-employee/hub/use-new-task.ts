import { NEEDS_CONSENT } from '@velmor/shared/digital-employee/project-config';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import type { RefusalReason } from '@velmor/shared/refusal-reason';
import { useEffect, useRef, useState } from 'react';
import { messageOf } from '../../shell/base/error-message.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { digitalEmployeeClient } from '../model/digital-employee-client.ts';
import { keepTask, keptTask } from '../model/kept-task.ts';
import { type NewTaskDraft, workItemInputOf } from '../model/new-task.ts';
import { dataOf } from '../model/reply-data.ts';
import { useConsent } from '../work-items/use-consent.tsx';

interface SavedTask {
  id: string;
  employeeId: string;
  workspaceId: string;
}

interface NewTaskNeeds {
  workspaceIds: readonly string[];
  /** The item exists, and no run was asked for. */
  onSaved(item: WorkItem): void;
  onShowTask(task: SavedTask): void;
  onOpenSession(sessionId: string, workspaceId: string): void;
}

/**
 * The form of a new task, from its opening to the session in which the employee works on it. Only the user's own "cancel"
 * discards what was typed. The next form has it again when the user has looked at something else meanwhile.
 */
export function useNewTask({ workspaceIds, onSaved, onShowTask, onOpenSession }: NewTaskNeeds) {
  const { t } = useTranslation();
  const askToAllow = useConsent();
  const [draft, setDraft] = useState<NewTaskDraft | null>(null);
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');
  const form = useRef<HTMLFormElement>(null);
  const shown = useRef(false);
  useEffect(() => {
    shown.current = true;
    return () => {
      shown.current = false;
    };
  }, []);

  async function submitNewTask(run: boolean): Promise<void> {
    if (!draft?.workspaceId || !draft.employeeId || !draft.title.trim() || busy) return;
    const { workspaceId, employeeId } = draft;
    setBusy(true);
    setError('');
    try {
      const { item } = dataOf(await digitalEmployeeClient.createWorkItem(workItemInputOf(draft)));
      keepTask(null);
      const task = { id: item.id, employeeId, workspaceId };
      if (!run) {
        onSaved({ ...item, workspaceId });
        onShowTask(task);
        return;
      }
      await start(task);
    } catch (failure) {
      showFailure(failure);
    } finally {
      setBusy(false);
    }
  }

  /** @param allowed The reason of a refusal, to which the user has said yes. */
  async function start(task: SavedTask, allowed?: RefusalReason): Promise<void> {
    const { id, workspaceId } = task;
    const started = await digitalEmployeeClient.startWorkItem(id, workspaceId, allowed);
    // The item exists, so the user goes on from its board.
    if (started.code !== 0) onShowTask(task);
    if (started.code === NEEDS_CONSENT && started.reason) {
      const startAgain = (answered: RefusalReason) => void start(task, answered).catch(showFailure);
      return askToAllow(t('halden.employeeManagement.assign'), started.reason, startAgain);
    }
    const { session } = dataOf(started);
    setDraft(null);
    // A start takes seconds. A user who has left the page meanwhile stays where they are.
    if (shown.current && typeof session?.id === 'string') onOpenSession(session.id, workspaceId);
  }

  function showFailure(failure: unknown): void {
    setError(messageOf(failure) || t('halden.employeeManagement.assignFailed'));
  }

  function close(): void {
    setDraft(null);
    setError('');
  }

  return {
    draft,
    busy,
    error,
    form,
    /** An open form keeps what was typed, and takes the focus. */
    open(next: NewTaskDraft) {
      setError('');
      form.current?.querySelector('input')?.focus();
      setDraft(draft ?? keptTask(workspaceIds) ?? next);
    },
    change(change: Partial<NewTaskDraft>) {
      if (!draft) return;
      const changed = { ...draft, ...change };
      setDraft(changed);
      keepTask(changed);
    },
    close,
    cancel() {
      close();
      keepTask(null);
    },
    dismissError: () => setError(''),
    submitNewTask,
  };
}

export type NewTask = ReturnType<typeof useNewTask>;
