import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { fieldsOf } from '@velmor/shared/is-record';
import { badRequest, LocalReply } from '../../core/channel/local-app-interface.ts';
import { projectsFolder } from './default-workspace.ts';

// The rules of Windows hold everywhere, since a project may be copied there.
const FORBIDDEN = /[\\/<>:"|?*]|[^ -\u{10FFFF}]|[. ]$/u;
const DEVICE_NAME = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i;
/** The system's own folders, such as "/proc", answer ENOENT. */
const WRITE_REFUSALS = new Set<unknown>(['EACCES', 'EPERM', 'EROFS', 'ENOENT']);

/** Makes a new, empty folder for a project beside the default workspace. */
export function createProjectFolder(home: string, name: string): { folder: string } | LocalReply {
  if (!name || FORBIDDEN.test(name) || DEVICE_NAME.test(name)) return badRequest('invalid_name');
  const folder = join(projectsFolder(home), name);
  mkdirSync(projectsFolder(home), { recursive: true });
  try {
    mkdirSync(folder);
    return { folder };
  } catch (error) {
    const { code } = fieldsOf(error);
    if (code === 'EEXIST') return new LocalReply(409, { error: 'already_exists' });
    if (code === 'ENAMETOOLONG') return badRequest('invalid_name');
    return refuseFolder(error);
  }
}

/** The answer for a folder in which the file system lets no configuration be written. Any other failure is thrown on. */
export function refuseFolder(error: unknown): LocalReply {
  const { code } = fieldsOf(error);
  if (WRITE_REFUSALS.has(code)) return badRequest('folder_not_writable');
  if (code === 'ENOTDIR') return badRequest('agent_folder_is_file');
  throw error;
}
