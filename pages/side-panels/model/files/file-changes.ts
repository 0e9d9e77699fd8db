import { workspaceFileListeners } from '../../../session/model/runtime/events/workspace-file-events.ts';
import type { FileChangeEvent } from './catalog-tree.ts';

/** A command may write a thousand files at once. The changes of this span are drawn together. */
const CHANGE_BATCH_MS = 50;

/**
 * Calls the listener for the files that the agent writes and deletes. Returns the function that ends the subscription.
 */
export function onFileChanges(workspaceId: string, onBatch: (changes: FileChangeEvent[]) => void): () => void {
  const batch: FileChangeEvent[] = [];
  let timer: number | undefined;
  const listener = (event: FileChangeEvent) => {
    if (batch.push(event) === 1) timer = window.setTimeout(() => onBatch(batch.splice(0)), CHANGE_BATCH_MS);
  };
  const listeners = workspaceFileListeners.get(workspaceId) ?? new Set();
  workspaceFileListeners.set(workspaceId, listeners.add(listener));
  return () => {
    clearTimeout(timer);
    listeners.delete(listener);
    if (listeners.size === 0) workspaceFileListeners.delete(workspaceId);
  };
}
