import { fieldsOf } from '@velmor/shared/is-record';
import { readUnsentText, writeUnsentText } from '../../shell/host/unsent-texts.ts';
import { EMPTY_TASK, type NewTaskDraft } from './new-task.ts';

const NAME = 'employee-task';

/** Stores the form of a new task while it has a text. Null removes the stored one. */
export function keepTask(draft: NewTaskDraft | null): void {
  writeUnsentText(NAME, draft && (draft.title.trim() || draft.description.trim()) ? draft : null);
}

/** The stored form. Its workspace may have been removed since then. */
export function keptTask(workspaceIds: readonly string[]): NewTaskDraft | null {
  const kept = readUnsentText(NAME);
  if (!kept) return null;
  // Only `keepTask` writes it.
  const draft = { ...EMPTY_TASK, ...(fieldsOf(kept) as Partial<NewTaskDraft>) };
  return workspaceIds.includes(draft.workspaceId) ? draft : { ...draft, workspaceId: '', employeeId: '' };
}
