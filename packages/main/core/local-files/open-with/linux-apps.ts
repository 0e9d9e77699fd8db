import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import type { OpenWithApp } from '@velmor/shared/actions/local-file';
import type { AppFinder } from './system-tool.ts';

const GIO = '/usr/bin/gio';
const DESKTOP_FILE_ID = /^[A-Za-z0-9][\w.-]*\.desktop$/;
/** The probe's output is read by its English wording. The launched application keeps the user's language. */
const ENGLISH = { LC_ALL: 'C.UTF-8', LANGUAGE: '' };

export const linuxApps: AppFinder = {
  async list(path, readOutput) {
    const gio = (...rest: string[]) => readOutput({ program: GIO, arguments: rest, variables: ENGLISH });
    const info = await gio('info', '--attributes=standard::content-type', path);
    // The last match, because the file's name is printed first and may contain the same words.
    const mimeType = [...info.matchAll(/standard::content-type:\s*(\S+)/g)].at(-1)?.[1];
    return mimeType ? appsOf(await gio('mime', mimeType)) : [];
  },

  launchCall(appId, path) {
    // "gio launch" takes the path of a desktop file, not its id.
    const entry = applicationFolders()
      .map((folder) => findDesktopFile(folder, appId))
      .find(Boolean);
    if (!entry) throw new Error(`No desktop file found for ${appId}`);
    return { program: GIO, arguments: ['launch', entry, path] };
  },
};

function appsOf(output: string): OpenWithApp[] {
  const lines = output.split('\n').map((line) => line.trim());
  const defaultLine = lines.find((line) => /^Default application for .*:\s*\S/.test(line));
  const defaultId = defaultLine?.split(':').at(-1)?.trim();
  const ids = new Set(lines.slice(1).filter((line) => DESKTOP_FILE_ID.test(line)));
  return [...ids].map((id) => ({ id, name: basename(id, '.desktop'), isDefault: id === defaultId }));
}

/** In the order of precedence of the XDG base directory standard. */
function applicationFolders(): string[] {
  const own = process.env.XDG_DATA_HOME || join(homedir(), '.local/share');
  const shared = (process.env.XDG_DATA_DIRS || '/usr/local/share:/usr/share').split(':').filter(Boolean);
  return [own, ...shared].map((folder) => join(folder, 'applications'));
}

/** A "-" in an id may stand for a subfolder: "suite-editor.desktop" can be "suite/editor.desktop". */
function findDesktopFile(folder: string, id: string): string | undefined {
  if (existsSync(join(folder, id))) return join(folder, id);
  for (const { index } of id.matchAll(/-/g)) {
    const subfolder = join(folder, id.slice(0, index));
    const found = existsSync(subfolder) && findDesktopFile(subfolder, id.slice(index + 1));
    if (found) return found;
  }
  return undefined;
}
