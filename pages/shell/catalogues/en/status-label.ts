/*
 * English labels for what the agent is doing at the moment, hence the "-ing" forms. The key
 * `aborting` is worded "Stopping", so search by key, not by text.
 */
import type { Translated } from '../translated.ts';
import type { statusLabel as zh } from '../zh/status-label.ts';

export const statusLabel: Translated<typeof zh> = {
  delegating: 'Delegating',
  gatheringContext: 'Gathering context',
  planning: 'Planning',
  replying: 'Replying',
  runningCommand: 'Running command',
  searchingCodebase: 'Searching codebase',
  searchingWeb: 'Searching web',
  thinking: 'Thinking',
  working: 'Working',
  writingFiles: 'Writing files',
  aborting: 'Stopping',
};
