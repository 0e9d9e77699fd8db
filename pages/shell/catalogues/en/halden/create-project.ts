/*
 * Provides the English wording for creating a project from a name and source folders, with a
 * separate message for each way the name or folder can be refused.
 */
import type { Translated } from '../../translated.ts';
import type { createProject as zh } from '../../zh/halden/create-project.ts';

/**
 * The refusals pair a cause with a remedy, so mixing up their keys sends the user to the wrong
 * fix.
 */
export const createProject: Translated<typeof zh> = {
  title: 'Create project',
  namePlaceholder: 'Project name',
  sourceFolders: 'Source folders',
  emptySource: 'A new local folder will be created if none is added',
  addFolder: 'Add a folder on this computer',
  create: 'Create project',
  alreadyExists: 'A project folder with this name exists. Choose another name or add the existing folder',
  invalidName: 'The project name contains characters that cannot be used in a folder',
  folderMissing: 'The folder does not exist. Choose another one',
  agentFolderIsFile:
    'The folder contains a file named .zarn, where the project settings belong. Rename the file or choose another folder',
  folderNotWritable: 'The folder is read-only. Check its permissions or choose another one',
};
