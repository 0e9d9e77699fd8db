import type { Translated } from '../translated.ts';
import type { editor as zh } from '../zh/editor.ts';

export const editor: Translated<typeof zh> = {
  files: 'Files',
  recentFiles: 'Recent files',
  noFilesFound: 'No files to reference in this project',
  noMatchingFiles: 'No matching files',
  searchingFiles: 'Searching project files…',
  addFilesToWorkspace: 'Add files to the project folder to reference them here',
  tryAnotherFileName: 'Try a different file name',
};
