import { normalizeSlashes } from '../../shell/base/local-paths.ts';

/** Identifies the session and workspace of the panel. Every browser action contains these fields. */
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
