import type { Workspace } from './workspace.ts';

type LabelKey = 'sidebar.conversation' | 'sidebar.openScience' | 'sidebar.design';

/** The workspace for sessions that belong to no project. */
export function isDefaultTaskWorkspace({ name, path }: Pick<Workspace, 'name' | 'path'>): boolean {
  return /[/\\]defaultTask$/.test(path ?? '') || name === 'defaultTask';
}

export function isPresetWorkspace({ preset }: Pick<Workspace, 'preset'>): boolean {
  return preset === 'science' || preset === 'design';
}

type Named = Pick<Workspace, 'name' | 'path' | 'preset' | 'displayName'>;

export function workspaceDisplayName(workspace: Named, t: (key: LabelKey) => string): string {
  if (isDefaultTaskWorkspace(workspace)) return t('sidebar.conversation');
  if (workspace.displayName) return workspace.displayName;
  if (workspace.preset === 'science') return t('sidebar.openScience');
  return workspace.preset === 'design' ? t('sidebar.design') : workspace.name;
}

/** For a place where projects of the same name must not be confused: it then also holds their folders. */
export function distinctWorkspaceName(workspace: Named, all: Named[], t: (key: LabelKey) => string): string {
  const name = workspaceDisplayName(workspace, t);
  const isShared = all.filter((other) => workspaceDisplayName(other, t) === name).length > 1;
  return isShared && workspace.path ? `${name} (${workspace.path})` : name;
}
