import { readFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { applicationDataFolder } from './instance-socket.mjs';
import type { DesktopShell, ShellOptions } from './shell.ts';

export function userFolders({ name, appFolder, userDataFolder }: ShellOptions): DesktopShell['paths'] {
  const home = homeFolder();
  const applicationData = applicationDataFolder(home);
  return {
    app: appFolder,
    userData: userDataFolder ?? join(applicationData, name),
    applicationData,
    home,
    temporary: tmpdir(),
    downloads: chosenFolder('DOWNLOAD', applicationData) ?? join(home, 'Downloads'),
    executable: process.execPath,
  };
}

/** The user's language as a tag such as "zh-CN". */
export function userLocale(): string {
  // Read from the environment where it stands there: the first use of `Intl` costs the start some milliseconds.
  const [, language, region] = /^([a-z]{2,3})_([A-Z]{2})/.exec(process.env.LC_ALL || process.env.LANG || '') ?? [];
  return language ? `${language}-${region}` : Intl.DateTimeFormat().resolvedOptions().locale;
}

function homeFolder(): string {
  try {
    return homedir();
  } catch (cause) {
    throw new Error('The user has no account on this machine and HOME is not set: set it to a folder for the data.', {
      cause,
    });
  }
}

/** Linux desktops name these folders in the user's language, and note the names in a file. */
export function chosenFolder(kind: 'DESKTOP' | 'DOCUMENTS' | 'DOWNLOAD', configFolder: string): string | undefined {
  try {
    const list = readFileSync(join(configFolder, 'user-dirs.dirs'), 'utf8');
    return new RegExp(`^XDG_${kind}_DIR="(.+)"`, 'm').exec(list)?.[1]?.replace(/^\$HOME/, homedir);
  } catch {
    return undefined;
  }
}
