/*
 * Describes the two permission modes and the outcome of switching between them.
 */
import type { Translated } from '../translated.ts';
import type { permissionMode as zh } from '../zh/permission-mode.ts';

/**
 * With "Full access" as mode, switched reads: Permission mode switched to "Full access".
 */
export const permissionMode: Translated<typeof zh> = {
  allow: 'Full access',
  allowDesc: 'Can access the internet and files on your computer without restriction',
  smart: 'Default approval',
  smartDesc: 'Always ask when editing external files and using the internet',
  taskRunning: 'A task is running. Permission mode cannot be changed yet',
  switched: 'Permission mode switched to "{{mode}}"',
  switchFailed: 'Failed to switch permission mode',
};
