import type { Translate } from '../../shell/base/translation.ts';
import type { Workspace } from './workspace.ts';

/** A credential or address that gives others access to a workspace. */
export interface ShareField {
  /** English in every language, because the functions below recognise a field by its label. */
  label: string;
  value: string;
  placeholder?: string;
  hint?: string;
  /** Shown masked. */
  secret?: boolean;
}

interface ServerAccess {
  baseUrl: string | null;
  token: string | null;
}

export function shareFieldsOf({ baseUrl, token }: ServerAccess, { id, path }: Workspace, t: Translate): ShareField[] {
  const fields: ShareField[] = [
    { label: 'Server URL', value: baseUrl ?? '', hint: t('halden.shareWorkspace.serverUrlHint') },
    { label: 'Client Token', value: token ?? '', secret: true, hint: t('halden.shareWorkspace.clientTokenHint') },
    { label: 'Workspace ID', value: id },
    { label: 'Directory', value: path ?? '', hint: t('halden.shareWorkspace.directoryHint') },
  ];
  return fields.filter(({ value }) => value !== '');
}

/** The fields in the order of the list, and the one for collaborators. Invite links are never shown. */
export function arrangeFields(fields: readonly ShareField[]): { primary: ShareField[]; collaborator?: ShareField } {
  const shown = fields.filter(({ label }) => !/invite link/i.test(label));
  const isCollaborator = ({ label }: ShareField) => /collaborator token/i.test(label);
  return { primary: shown.filter((field) => !isCollaborator(field)), collaborator: shown.find(isCollaborator) };
}

export function captionOf(label: string, t: Translate): string {
  if (/owner token|connected token|access token|password/i.test(label)) return t('halden.shareModal.password');
  return /worker url/i.test(label) ? t('halden.shareModal.workerUrl') : label;
}
