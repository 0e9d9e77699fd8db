import type { Workspace } from './workspace.ts';

type LabelKey = 'sidebar.conversation' | 'sidebar.openScience' | 'sidebar.design';

/** The workspace for sessions that belong to no project. */
export function isDefaultTaskWorkspace({ name, path }: Pick<Workspace, 'name' | 'path'>): boolean {
  return /[/\\]defaultTask$/.test(path ?? '') || name === 'defaultTask';
}

export function isPresetWorkspace({ preset }: Pick<Workspace, 'preset'>): boolean {
  return preset === 'science' || preset === 'design';
}

export function workspaceDisplayName(
  workspace: Pick<Workspace, 'name' | 'path' | 'preset' | 'displayName'>,
  t: (key: LabelKey) => string,
): string {
  if (isDefaultTaskWorkspace(workspace)) return t('sidebar.conversation');
  if (workspace.displayName) return workspace.displayName;
  if (workspace.preset === 'science') return t('sidebar.openScience');
  return workspace.preset === 'design' ? t('sidebar.design') : workspace.name;
}
