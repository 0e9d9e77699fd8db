import { realpath, stat } from 'node:fs/promises';
import { isAbsolute, resolve } from 'node:path';
import { pathInside } from '../../core/base/path-inside.ts';
import { BrowserAutomationError, invalidRequest } from '../driving/automation-errors.ts';
import { BLANK_URL } from '../tabs/browser-tab.ts';
import { fileOutside, pathOfFileUrl } from '../tabs/local-file-check.ts';

/** Fails unless the agent may open this address: a web page, the empty page, or a file of its workspace. */
export async function checkAgentUrl(url: string, directory: string): Promise<void> {
  if (url === BLANK_URL) return;
  if (!URL.canParse(url)) throw invalidRequest(`Invalid URL: ${url}`);
  const { protocol } = new URL(url);
  if (protocol === 'http:' || protocol === 'https:') return;
  if (protocol !== 'file:') throw invalidRequest(`URL protocol ${protocol} is not allowed`);
  if (!directory) throw invalidRequest('Local files require a workspace-scoped browser runtime');
  const path = pathOfFileUrl(url);
  if (path === null) throw invalidRequest(`Invalid local file URL: ${url}`);
  await checkWorkspaceFile(path, directory);
}

/** The real path of a regular file inside the workspace. Links to the outside are refused. */
export async function checkWorkspaceFile(path: unknown, directory: string): Promise<string> {
  if (typeof path !== 'string' || !isAbsolute(path)) throw invalidRequest('Upload paths must be absolute');
  const folder = await realpath(directory).catch((cause: unknown) => {
    throw new BrowserAutomationError('RUNTIME_NOT_FOUND', 'Workspace directory is unavailable', { cause });
  });
  const file = await realFile(resolve(path));
  if (file === null) throw invalidRequest(`Local file is unavailable: ${resolve(path)}`);
  if (pathInside(folder, file) === null) throw outsideWorkspace(file);
  return file;
}

/** The user can lead a tab to any local file; the agent then must not read or drive it. */
export function checkShownUrl(url: string, directory: string): void {
  const file = fileOutside(directory, url);
  if (file !== null) throw outsideWorkspace(file);
}

async function realFile(path: string): Promise<string | null> {
  try {
    return (await stat(path)).isFile() ? await realpath(path) : null;
  } catch {
    return null;
  }
}

function outsideWorkspace(file: string): BrowserAutomationError {
  return new BrowserAutomationError('UNAUTHORIZED', `Local file is outside the workspace: ${file}`);
}
