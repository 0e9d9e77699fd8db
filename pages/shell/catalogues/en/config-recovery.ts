/*
 * Supplies the English texts under `configRecovery`, for an invalid configuration file and for
 * stored data that could not be read. Several entries are parts of sentences and not whole ones,
 * so their wording has to fit the entries around them.
 */
import type { Translated } from '../translated.ts';
import type { configRecovery as zh } from '../zh/config-recovery.ts';

/**
 * `titleSuffix` starts in lower case because it continues a label, as in "Global config is
 * invalid, cannot start". `hintPrefix`, `hintCode` and `hintSuffix` likewise read as one sentence,
 * in that order. The `<timestamp>` in `hintCode` is literal text, since only double braces mark a
 * placeholder. `attemptHint` takes two values: `attempt` = 2 and `maxAttempts` = 3 give "Attempt 2
 * / 3 to recover."
 */
export const configRecovery: Translated<typeof zh> = {
  globalLabel: 'Global config',
  workspaceLabel: 'Workspace config',
  titleSuffix: 'is invalid, cannot start',
  attemptHint: 'Attempt {{attempt}} / {{maxAttempts}} to recover. Please choose how to proceed:',
  fileLabel: 'File:',
  syntaxError: 'Syntax error',
  fieldError: 'Field error',
  surgicalAction: 'Auto-fix (remove invalid fields, keep other config)',
  openFileAction: 'Open config file (edit manually)',
  retryAction: 'Fixed, re-check and start',
  fullResetAction: 'Reset to default config (original file backed up as .broken-*)',
  cancelAction: 'Cancel (abort startup)',
  hintPrefix:
    'Tip: choosing "Reset" will lose custom config in this file (e.g. manually added MCPs). The original file will be kept as',
  hintCode: '.broken-<timestamp>',
  hintSuffix: 'for inspection. After fixing, no need to restart the app — the engine will auto-reload.',
  removedFields: 'Removed invalid fields: {{fields}}',
  tightenedRules: 'These permission rules could not be read and now ask or deny: {{fields}}',
  separator: '; ',
  ruleTightened: 'This permission rule could not be read. It now asks or denies.',
  fixedFields: 'Fixed invalid fields',
  resetToDefault: 'Config has been reset to default (original file backed up as .broken-*)',
  recoveredWithParts: 'Config recovered: {{parts}}',
  recovered: 'Config recovered',
  databaseDamagedTitle: 'Some data was damaged',
  databaseDamagedText:
    'The following data could not be read and starts empty again. The old file is kept for recovery:',
  damagedSessions: 'Task conversations',
  damagedCredentials: 'MCP sign-ins (please sign in again)',
  damagedEmployees: 'Digital employee tasks',
  damagedConfig:
    'What you added to the agent configuration, such as MCP servers and permission rules. The old file is kept for a week: correct it and copy what you need back to zarn.jsonc.',
  damagedProjects: 'The list of projects. The folders are unchanged. Add them again to see their conversations',
  newerSessions:
    'The task conversations were saved by a newer version of Velmor, which this one cannot read. Update Velmor and try again. The data is unchanged.',
};
