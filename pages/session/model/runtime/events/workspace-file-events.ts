import { relativeToRoot } from '../../../../shell/base/local-paths.ts';
import { rendererLogger as log } from '../../../../shell/host/page-logger.ts';
import { firstText, type SessionEvent } from './session-event.ts';

/** A file that the agent wrote or deleted. */
export interface WorkspaceFileEvent {
  id: string;
  seq: number;
  workspaceId: string;
  type: 'write' | 'delete';
  /** Relative to the workspace root, with "/" separators. */
  path: string;
  timestamp: number;
}

/** The listeners by workspace id. A workspace without listeners has no entry. */
export const workspaceFileListeners = new Map<string, Set<(event: WorkspaceFileEvent) => void>>();

let fileEventCount = 0;

/** Handles "file.edited" and "file.watcher.updated". Files outside the root are ignored. */
export function handleFileEvent({ type, properties }: SessionEvent, workspaceId: string, workspaceRoot: string): void {
  const absPath = firstText(properties.file, properties.path) ?? '';
  const rel = relativeToRoot(absPath, workspaceRoot);
  log.info('[useSessionRuntime] file event:', { type, absPath, workspaceRoot, rel, propsEvent: properties.event });
  if (!rel) return;
  const seq = ++fileEventCount;
  const timestamp = Date.now();
  const deleted = type === 'file.watcher.updated' && properties.event === 'unlink';
  const id = `sse-${timestamp}-${seq}`;
  publishWorkspaceFileEvent(workspaceId, {
    id,
    seq,
    workspaceId,
    type: deleted ? 'delete' : 'write',
    path: rel,
    timestamp,
  });
}

function publishWorkspaceFileEvent(workspaceId: string, event: WorkspaceFileEvent): void {
  for (const listener of workspaceFileListeners.get(workspaceId) ?? []) listener(event);
}
