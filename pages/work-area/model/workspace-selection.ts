import { isDefaultNamedWorkspace } from '../../shell/base/folder-keys.ts';
import type { Workspace } from './workspace.ts';

interface SelectionFacts {
  workspaces: Workspace[];
  /** Whether the user has chosen a workspace on this page. */
  userLocked: boolean;
  currentId: string;
  /** The selection that the host has stored. */
  persistedId: string;
}

/** Until the user chooses, the host's selection is used. "" for an empty list. */
export function pickSelectedWorkspace({ workspaces, userLocked, currentId, persistedId }: SelectionFacts): string {
  const listed = (id: string) => workspaces.find((workspace) => workspace.id === id.trim());
  const [first, second] = userLocked ? [currentId, persistedId] : [persistedId, currentId];
  return (listed(first) ?? listed(second) ?? workspaces.find(isDefaultNamedWorkspace) ?? workspaces[0])?.id ?? '';
}
