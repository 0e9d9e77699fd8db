/*
 * Supplies the English texts under `halden.config`, for editing a project's configuration file as
 * text. Inserted values are not processed again, so a `msg` in `jsonInvalid` or a `key` in
 * `repeatedKey` may itself contain braces. `changedDescription` warns that going on overwrites the
 * newer file, so it must stay true of what `replace` does.
 */
import type { Translated } from '../../translated.ts';
import type { config as zh } from '../../zh/halden/config.ts';

export const config: Translated<typeof zh> = {
  title: 'Project configuration',
  description: 'Edit current workspace .zarn/zarn.jsonc. Reload engine after saving to apply changes.',
  reload: 'Reload',
  save: 'Save',
  saved: 'Saved to current workspace .zarn/zarn.jsonc, reload engine as needed',
  readFailed: 'Read failed',
  repeatedKey: '“{{key}}” stands twice in the same place, and only the last one would count. Please merge them.',
  folderMissing:
    'The project folder {{folder}} is missing. Connect its drive, or give the folder its name back, and try again.',
  jsonInvalid: 'JSON Invalid: {{msg}}',
  unsaved: 'Unsaved',
  changedTitle: 'The configuration file has changed',
  changedDescription:
    'An agent or another program has changed .zarn/zarn.jsonc since it was loaded here. If you continue, your text replaces these changes, and they cannot be restored.',
  replace: 'Replace',
};
