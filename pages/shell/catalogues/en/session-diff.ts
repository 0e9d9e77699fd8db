/*
 * Words the summary of changed files and shortened content.
 */
import type { Translated } from '../translated.ts';
import type { sessionDiff as zh } from '../zh/session-diff.ts';

/**
 * The _one forms serve a count of 1: "1 file changed this turn" against "4 files changed this
 * turn".
 */
export const sessionDiff: Translated<typeof zh> = {
  tooLargeStatsOnly: 'Content too large, only stats shown',
  linesOmitted: '... {{count}} lines omitted',
  linesOmitted_one: '... {{count}} line omitted',
  changedFiles: '{{count}} files changed this turn',
  changedFiles_one: '{{count}} file changed this turn',
};
