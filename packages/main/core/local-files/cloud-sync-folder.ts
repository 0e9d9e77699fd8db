import type { CloudSyncFolder } from '@velmor/shared/actions/workspace';

type Kind = CloudSyncFolder['kind'];

export const CLOUD_SYNC_NAMES: Record<Kind, string> = {
  onedrive: 'OneDrive',
  gdrive: 'Google Drive',
  dropbox: 'Dropbox',
  icloud: 'iCloud Drive',
};

const ONEDRIVE_VARIABLES = ['OneDrive', 'OneDriveConsumer', 'OneDriveCommercial'];

const PATTERNS: [Kind, RegExp][] = [
  ['onedrive', /\/OneDrive( - [^/]+)?\//i],
  ['gdrive', /\/Google Drive\//i],
  ['dropbox', /\/Dropbox\//i],
  ['icloud', /\/(iCloud Drive|Mobile Documents\/com~apple~CloudDocs)\//i],
];

/** The cloud drive that keeps this path in step, or null. */
export function detectCloudSyncFolder(path: string, env = process.env): CloudSyncFolder | null {
  const plain = plainForm(path);
  const envSource = ONEDRIVE_VARIABLES.find((name) => env[name] && `${plain}/`.startsWith(`${plainForm(env[name])}/`));
  if (envSource) return { kind: 'onedrive', envSource };
  const [kind] = PATTERNS.find(([, pattern]) => pattern.test(plain)) ?? [];
  return kind ? { kind } : null;
}

/** These drives keep placeholders in the place of files, on which the agent's writing fails. */
export function isRefused(folder: CloudSyncFolder | null): folder is CloudSyncFolder {
  return folder !== null && folder.kind !== 'dropbox';
}

function plainForm(path: string): string {
  return path.replaceAll('\\', '/').toLowerCase();
}
