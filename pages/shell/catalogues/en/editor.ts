/*
 * Supplies the English texts under `editor`. The placeholder `limit` has a different unit in each
 * of its two texts: characters in `textTooLong`, megabytes in `fileTooLarge`. A caller must
 * convert a size in bytes first, as 20 is shown as "20 MB".
 */
import type { Translated } from '../translated.ts';
import type { editor as zh } from '../zh/editor.ts';

export const editor: Translated<typeof zh> = {
  label: 'Task description',
  commands: 'Commands',
  textTooLong: 'The text is too long to add (at most {{limit}} characters). Save it as a file and attach that.',
  fileTooLarge:
    '“{{name}}” is larger than {{limit}} MB and was not added. Save it in the project folder, then mention it with @.',
  files: 'Files',
  recentFiles: 'Recent files',
  noFilesFound: 'No files to reference in this project',
  noMatchingFiles: 'No matching files',
  searchingFiles: 'Searching project files…',
  addFilesToWorkspace: 'Add files to the project folder to reference them here',
  tryAnotherFileName: 'Try a different file name',
};
