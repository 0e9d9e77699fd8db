import { normalizeSlashes } from '../../shell/base/local-paths.ts';

/** Whose panel it is. Every browser action carries these fields. */
export interface PanelScope {
  /** The folder that the session works in. */
  workspacePath?: string;
  workspaceId: string | null;
  sessionId: string | null;
}

/** Null without a workspace. */
export function panelScopeKey({ workspaceId, workspacePath = '', sessionId }: PanelScope): string | null {
  const workspace = workspaceId?.trim() || normalizeSlashes(workspacePath);
  return workspace || workspacePath ? `${workspace}::${sessionId ?? ''}` : null;
}
