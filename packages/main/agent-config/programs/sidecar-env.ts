import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { posix, win32 } from 'node:path';

export type Environment = Record<string, string>;

const INHERITED_ON_WINDOWS = new Set([
  ...['PATH', 'PATHEXT', 'SYSTEMROOT', 'SYSTEMDRIVE', 'WINDIR', 'COMSPEC', 'OS', 'TEMP', 'TMP'],
  ...['APPDATA', 'LOCALAPPDATA', 'PROGRAMFILES', 'PROGRAMFILES(X86)', 'USERPROFILE', 'HOMEDRIVE', 'HOMEPATH', 'HOME'],
  ...['NUMBER_OF_PROCESSORS', 'PROCESSOR_ARCHITECTURE', 'LANG', 'TERM', 'TZ'],
]);

const INHERITED_ELSEWHERE = new Set([
  ...['PATH', 'HOME', 'TMPDIR', 'TMP', 'TEMP', 'TERM', 'COLORTERM', 'SHELL', 'USER', 'LOGNAME', 'TZ'],
  ...['LANG', 'LC_ALL', 'LC_CTYPE', 'LC_MESSAGES', 'LC_COLLATE', 'LC_NUMERIC', 'LC_TIME', 'LC_MONETARY'],
  '__CF_USER_TEXT_ENCODING',
]);

const TOOL_FOLDERS_IN_HOME = [
  '.nvm/versions/node/v22.14.0/bin',
  '.nvm/versions/node/v20.18.0/bin',
  '.nvm/versions/node/v18.20.0/bin',
  '.local/bin',
  '.bun/bin',
  'go/bin',
  '.cargo/bin',
  '.rye/shims',
];

/** The folders that a PATH has without any choice of the user. */
const SYSTEM_FOLDER = /^(\/usr|\/usr\/local|\/opt\/homebrew|\/snap)?\/s?bin\/?$|^[a-z]:\\windows(\\|$)/i;

/** The environment of every program that belongs to the agent. */
export function inheritedEnvironment(): Environment {
  return { ...filterSidecarEnv(process.env), PATH: buildSidecarPath() };
}

/**
 * What a child may inherit of the host's environment. No provider key, agent setting or XDG folder may ever join the
 * lists above: those reach a child only when the host sets them itself.
 */
export function filterSidecarEnv(env: NodeJS.ProcessEnv, platform = process.platform): Environment {
  const kept: Environment = {};
  for (const [name, value] of Object.entries(env)) {
    const allowed = platform === 'win32' ? INHERITED_ON_WINDOWS.has(name.toUpperCase()) : INHERITED_ELSEWHERE.has(name);
    if (allowed && value !== undefined) kept[name] = value;
  }
  return kept;
}

/**
 * A program started from the desktop has not read the user's shell profile, so the usual tool folders that its PATH lacks
 * are added in front of the system's. One started from a shell keeps the user's order: what stands before the system's
 * folders there, such as a virtual environment or a chosen Node.js, must still win.
 */
function buildSidecarPath(env = process.env, home = homedir(), platform = process.platform): string {
  const onWindows = platform === 'win32';
  const separator = onWindows ? ';' : ':';
  // An empty entry would mean the working folder, so that a cloned project could provide its own "git".
  const inherited = (env.PATH ?? '').split(separator).filter(Boolean);
  const usual = onWindows ? windowsToolFolders(env, home).filter(existsSync) : toolFolders(home);
  const { relative } = onWindows ? win32 : posix;
  const missing = usual.filter((folder) => inherited.every((entry) => relative(entry, folder) !== ''));
  const firstOfSystem = inherited.findIndex((folder) => SYSTEM_FOLDER.test(folder));
  return inherited.toSpliced(firstOfSystem < 0 ? inherited.length : firstOfSystem, 0, ...missing).join(separator);
}

function toolFolders(home: string): string[] {
  const inHome = TOOL_FOLDERS_IN_HOME.map((folder) => `${home}/${folder}`);
  return ['/usr/local/bin', '/opt/homebrew/bin', ...inHome, '/usr/bin'];
}

function windowsToolFolders(env: NodeJS.ProcessEnv, home: string): string[] {
  const { join } = win32;
  const local = env.LOCALAPPDATA || join(home, 'AppData', 'Local');
  return [
    join(home, '.bun', 'bin'),
    join(home, 'go', 'bin'),
    join(home, '.cargo', 'bin'),
    env.NVM_SYMLINK || join(local, 'nvm'),
    join(env.APPDATA || join(home, 'AppData', 'Roaming'), 'npm'),
    join(local, 'pnpm'),
    join(env.PROGRAMFILES || 'C:\\Program Files', 'nodejs'),
  ];
}
