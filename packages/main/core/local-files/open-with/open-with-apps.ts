import { isAbsolute } from 'node:path';
import type { OpenWithApp } from '@velmor/shared/actions/local-file';
import { isRegularFile } from '../regular-file.ts';
import { linuxApps } from './linux-apps.ts';
import { macApps } from './mac-apps.ts';
import { type AppFinder, readToolOutput, runLauncher } from './system-tool.ts';
import { windowsApps } from './windows-apps.ts';

const FINDERS: Partial<Record<NodeJS.Platform, AppFinder>> = { linux: linuxApps, darwin: macApps, win32: windowsApps };

/** An absolute path also cannot be mistaken for a switch or a URL by the system's tools. */
export async function requireLocalFile(path: unknown): Promise<void> {
  const valid = typeof path === 'string' && isAbsolute(path) && (await isRegularFile(path));
  if (!valid) throw new Error('A local file is required');
}

export async function listAppsForFile(path: string): Promise<OpenWithApp[]> {
  await requireLocalFile(path);
  return FINDERS[process.platform]?.list(path, readToolOutput) ?? [];
}

/** Starts only an application that the system lists for this file, so a page cannot name any other program. */
export async function openWithApp(path: string, appId: unknown): Promise<void> {
  if (typeof appId !== 'string') throw new Error('Invalid application');
  const finder = FINDERS[process.platform];
  if (!finder) throw new Error('Unsupported operating system');
  const apps = await listAppsForFile(path);
  if (!apps.some(({ id }) => id === appId)) throw new Error('The selected application is unavailable for this file');
  await runLauncher(finder.launchCall(appId, path));
}
