/*
 * Describes an incremental import of feedback and how far it has come.
 */
import type { Translated } from '../../translated.ts';
import type { digitalEmployeeSync as zh } from '../../zh/halden/digital-employee-sync.ts';

/**
 * In result, more follows created without a space, so its value must bring its own separator; an
 * empty one gives "Synced 5 items, created 2".
 */
export const digitalEmployeeSync: Translated<typeof zh> = {
  title: 'Backend feedback sync',
  description: 'Import pending Velmor feedback incrementally',
  syncNow: 'Sync now',
  continue: 'Continue sync',
  syncing: 'Syncing…',
  cursor: 'Synced through feedback #{{id}}',
  notSynced: 'Not synced yet',
  more: 'More feedback remains',
  result: 'Synced {{fetched}} items, created {{created}}{{more}}',
  failed: 'Sync failed. Check the backend service and try again',
};
