/*
 * Accompanies the upgrade of a preset's resource pack, from the offer and the file lists to
 * success, failure or postponement.
 */
import type { Translated } from '../../translated.ts';
import type { presetUpgrade as zh } from '../../zh/halden/preset-upgrade.ts';

/**
 * reloadFailed and failed must stay apart: the first says the resources were written and only the
 * reload failed, the second that they are incomplete. risk and preservedHint promise that files
 * the user modified are kept, so they depend on the upgrade doing so.
 */
export const presetUpgrade: Translated<typeof zh> = {
  title: '{{preset}} resource pack has a new version',
  versionLine: 'Current {{current}} → Target {{target}}',
  risk: 'Risk: upgrading overwrites the built-in Agent / Skill / MCP / instructions files you have NOT modified. Files you have modified will be preserved.',
  willChange: 'Files to update',
  preserved: 'Files preserved (you modified)',
  preservedHint:
    'These files were modified in your workspace and will be kept as-is. To restore the built-in version, delete the file manually and restart.',
  kind: {
    add: 'new',
    update: 'update',
  },
  upgrade: 'Update',
  new: 'New',
  updating: 'Updating...',
  updatingHint: 'Writing the latest resources and reloading the workspace. Please wait.',
  success: 'Update complete. The workspace has been reloaded.',
  reloadFailed: 'Resources were updated, but the workspace reload failed. You can retry.',
  failed: 'Update failed. The resources were not fully updated. You can retry.',
  retry: 'Retry',
  done: 'Done',
  close: 'Close',
  later: 'Remind later',
  skip: 'Skip this version',
};
