/** The folder of a workspace for the copies of attached files that have no lasting path of their own. */
export const UPLOADS_FOLDER = '.zarn/.velmor/uploads';

/** Keeps the copies out of the workspace's git repository, also when it becomes one later. */
export const UPLOADS_GITIGNORE = { name: '.gitignore', text: '*\n' };

export function isInUploadsFolder(path: string): boolean {
  return `/${path.replaceAll('\\', '/')}`.includes(`/${UPLOADS_FOLDER}/`);
}
