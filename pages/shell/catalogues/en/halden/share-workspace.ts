/*
 * Covers two situations around a shared workspace: removing one that is still shared, and being
 * asked to log in before using sharing.
 */
import type { Translated } from '../../translated.ts';
import type { shareWorkspace as zh } from '../../zh/halden/share-workspace.ts';

/**
 * closeShareAndRemove names both effects because sharingWarning says that removal also ends
 * sharing and disconnects devices. The sharing dialog texts one folder up use the same export
 * name, so the import path decides which is meant.
 */
export const shareWorkspace: Translated<typeof zh> = {
  title: 'This workspace has sharing enabled',
  sharingWarning:
    'This workspace is currently being shared. Removing it will also disable sharing and disconnect connected devices. This cannot be undone.',
  confirmRemove: 'Are you sure you want to remove this workspace?',
  closeShareAndRemove: 'Close Sharing and Remove',
  loginRequired: 'Login to use Shared Workspace',
  loginRequiredDesc:
    'Shared Workspace lets you sync sessions, configs, and progress with team members. You need to log in to your Velmor account first.',
  afterLogin: 'After logging in, you can:',
  inviteMembers: 'Invite team members to collaborate on this workspace',
  syncSessions: 'Sync session history and Agent configurations',
  managePermissions: 'Manage access permissions and tokens',
  goLogin: 'Go to Login',
  serverUrlHint: 'Server URL',
  clientTokenHint: 'Client access token (collaborator scope)',
  directoryHint: 'Workspace directory path',
};
