/*
 * Labels the session header with its search, progress, context files and the history of scheduled
 * runs.
 */
import type { Translated } from '../translated.ts';
import type { sessionHeader as zh } from '../zh/session-header.ts';

/**
 * The weekday keys are in alphabetical order among the others, not in calendar order, so a day
 * must be looked up by its key and never by position.
 */
export const sessionHeader: Translated<typeof zh> = {
  closeFilePanel: 'Close file panel',
  cronHistory: 'Cron job history',
  fri: 'Fri',
  mon: 'Mon',
  newSession: 'New session',
  noMatch: 'No matches',
  noQuestions: 'No questions',
  noRunRecords: 'No run records',
  openFilePanel: 'Open file panel',
  progress: 'Progress',
  context: 'Context',
  sessionInfo: 'Session info',
  noProgress: 'No progress yet',
  noContextFiles: 'No context files',
  sat: 'Sat',
  searchAndQuestions: 'Search and questions',
  searchPlaceholder: 'Search sessions...',
  sun: 'Sun',
  thu: 'Thu',
  todoDone: 'Done',
  tue: 'Tue',
  wed: 'Wed',
};
