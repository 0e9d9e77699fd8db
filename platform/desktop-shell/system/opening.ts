import { spawn } from 'node:child_process';
import { access } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { SystemBus } from './system-bus.ts';

interface ProgramCall {
  program: string;
  arguments: string[];
}

/** Some openers stay until the application is closed again. One that still runs after this time has found it. */
const OPENER_TIMEOUT_MS = 5000;
const HAS_SCHEME = /^[a-z][a-z0-9+.-]*:/i;

/** The system's own way to open an address, or a file or folder by its absolute path. */
function openCommand(target: string): ProgramCall {
  if (process.platform === 'darwin') return { program: 'open', arguments: [target] };
  // Not through a command shell, which would take "&" in an address for its own.
  if (process.platform === 'win32') return { program: 'rundll32', arguments: ['url.dll,FileProtocolHandler', target] };
  return { program: 'xdg-open', arguments: [target] };
}

/** How the file manager shows an item selected; null where that takes a message instead of a program. */
function revealCommand(path: string): ProgramCall | null {
  if (process.platform === 'darwin') return { program: 'open', arguments: ['-R', path] };
  if (process.platform === 'win32') return { program: 'explorer.exe', arguments: [`/select,${path}`] };
  return null;
}

export async function openExternal(url: string, environment: NodeJS.ProcessEnv): Promise<void> {
  // Anything else would be read as a file's name, or as a switch of the opener.
  if (!HAS_SCHEME.test(url)) throw new Error(`"${url}" 不是可以打开的网址`);
  const failure = await run(openCommand(url), environment);
  // What follows the path may be a sign-in, and the error may go into a log.
  if (failure !== null) throw new Error(`无法打开 ${url.replace(/[?#].*/s, '')}：${failure}`);
}

export async function openPath(path: string, environment: NodeJS.ProcessEnv): Promise<string> {
  const absolute = resolve(path);
  try {
    await access(absolute);
  } catch {
    return `找不到 ${absolute}，它可能已被移动或删除`;
  }
  const failure = await run(openCommand(absolute), environment);
  return failure === null ? '' : `无法打开 ${absolute}：${failure}`;
}

export async function revealInFolder(path: string, bus: SystemBus, environment: NodeJS.ProcessEnv): Promise<void> {
  const absolute = resolve(path);
  const command = revealCommand(absolute);
  if (command) {
    await run(command, environment);
    return;
  }
  const shown = await bus.call({
    destination: 'org.freedesktop.FileManager1',
    path: '/org/freedesktop/FileManager1',
    interface: 'org.freedesktop.FileManager1',
    member: 'ShowItems',
    signature: 'ass',
    body: [[pathToFileURL(absolute).href], ''],
  });
  if (shown === null) await openPath(dirname(absolute), environment);
}

/** Resolves to null when the program did its work, else to the reason. What it opened outlives this process. */
function run(call: ProgramCall, environment: NodeJS.ProcessEnv): Promise<string | null> {
  return new Promise((done) => {
    const child = spawn(call.program, call.arguments, { env: environment, detached: true, stdio: 'ignore' });
    child.unref();
    const timer = setTimeout(done, OPENER_TIMEOUT_MS, null);
    timer.unref();
    const end = (failure: string | null) => {
      clearTimeout(timer);
      done(failure);
    };
    child.once('error', () => end(`系统没有提供 ${call.program}`));
    child.once('exit', (code) => end(code === 0 ? null : '没有可用的应用程序'));
  });
}
