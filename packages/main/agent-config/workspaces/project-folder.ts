import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { fieldsOf } from '@velmor/shared/is-record';
import { badRequest, LocalReply } from '../../core/channel/local-app-interface.ts';
import { projectsFolder } from './default-workspace.ts';

// The rules of Windows hold everywhere, since a project may be copied there.
const FORBIDDEN = /[\\/<>:"|?*]|[^ -\u{10FFFF}]|[. ]$/u;
const DEVICE_NAME = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i;

/** Makes a new, empty folder for a project beside the default workspace. */
export function createProjectFolder(home: string, name: string): { folder: string } | LocalReply {
  if (!name || FORBIDDEN.test(name) || DEVICE_NAME.test(name)) return badRequest('invalid_name');
  const folder = join(projectsFolder(home), name);
  mkdirSync(projectsFolder(home), { recursive: true });
  try {
    mkdirSync(folder);
    return { folder };
  } catch (error) {
    if (fieldsOf(error).code === 'EEXIST') return new LocalReply(409, { error: 'already_exists' });
    throw error;
  }
}
