/*
 * Serves the file panel and the folder picker: lists and searches folders, and hands files to the
 * desktop to reveal or open. Most handlers get their path from pathOf, which accepts two shapes of
 * argument and gives an empty string when there is no path. The two "localFile:" handlers read the
 * path themselves, inside a try, so that a malformed request also ends in their silent reply.
 */
import { existsSync } from 'node:fs';
import type { Dialogs, SystemServices } from '@velmor/desktop-shell';
import { existingPathOf } from '@velmor/shared/existing-path';
import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../base/error-message.ts';
import type { Logger } from '../base/host-logger.ts';
import { firstText } from '../base/json-texts.ts';
import type { ActionDispatcher } from '../channel/action-dispatcher.ts';
import { resultOf } from '../channel/action-results.ts';
import { listAppsForFile, openWithApp, requireLocalFile } from './open-with/open-with-apps.ts';
import { listDirectoryPaths, listDirectoryTree, searchWorkspaceFiles } from './workspace-file-search.ts';

/**
 * Spread into replies that also carry an empty list, so the page finds the field it expects even
 * on failure.
 */
const PATH_REQUIRED = { code: -1, msg: 'path is required' };

interface Desktop {
  dialogs: Pick<Dialogs, 'openFolder'>;
  system: Pick<SystemServices, 'openPath' | 'revealInFolder'>;
}

/** The actions behind the file panel: list, search, reveal, open, and the folder picker of the settings. */
export function registerLocalFileActions(actions: ActionDispatcher, { dialogs, system }: Desktop, log: Logger): void {
  actions.on('readDirectory', async (argument) => {
    const path = pathOf(argument);
    if (!path) return { ...PATH_REQUIRED, items: [] };
    if (!existsSync(path)) return { code: -1, items: [], msg: 'directory not found' };
    // Here items stays empty and the entries are in paths. Only the exact value true selects this
    // form.
    if (fieldsOf(argument).pathsOnly === true) return { code: 0, items: [], paths: await listDirectoryPaths(path) };
    return { code: 0, items: await listDirectoryTree(path) };
  });
  actions.on('searchLocalWorkspaceFiles', async (params) => {
    const path = pathOf(params);
    if (!path) return { ...PATH_REQUIRED, data: [] };
    try {
      // A path that is a file rather than a folder makes the search throw, and the page is shown
      // that message.
      return { code: 0, data: await searchWorkspaceFiles(path, firstText(params.query)) };
    } catch (error) {
      return { code: -1, data: [], msg: messageOf(error) };
    }
  });

  actions.on('revealInFinder', (argument) => {
    const path = pathOf(argument);
    if (!path) return PATH_REQUIRED;
    if (!existsSync(path)) return { code: -1, msg: `找不到 ${path}，它可能已被移动或删除` };
    system.revealInFolder(path);
    return { code: 0 };
  });
  actions.on('openFileWithSystemEditor', async (argument) => {
    const path = pathOf(argument);
    if (!path) return PATH_REQUIRED;
    // openPath reports failure by returning a text. An empty text means that the file was opened.
    const failure = await system.openPath(path);
    return { code: failure ? -1 : 0, msg: failure };
  });

  // These two answer without a message, because the page shows its own. The cause goes to the log.
  actions.on('localFile:listApps', async (params) => {
    try {
      return { code: 0, data: await listAppsForFile(existingPathOf(params.path)), msg: '' };
    } catch (error) {
      log.warn('[LocalFile] listApps failed:', error);
      return { code: -1, data: [], msg: '' };
    }
  });
  actions.on('localFile:open', async (params) => {
    try {
      const path = existingPathOf(params.path);
      // Only a missing appId selects the default application. An empty one still goes to
      // openWithApp.
      if (params.appId === undefined) await openWithDefaultApp(path, system);
      else await openWithApp(path, params.appId);
      return { code: 0, data: null, msg: '' };
    } catch (error) {
      log.warn('[LocalFile] open failed:', error);
      return { code: -1, data: null, msg: '' };
    }
  });

  actions.on('dialog:openDirectory', () =>
    resultOf(
      () => dialogs.openFolder({ title: '选择工作目录', canCreate: true }),
      '打开对话框失败',
      (error) => log.error('[DialogBridge] openDirectory error:', error),
    ),
  );
}

/** A request passes the parameters directly, and a sent action passes `{params, event}`. */
function pathOf(argument: unknown): string {
  const { path, params } = fieldsOf(argument);
  // The direct path is looked at first. An argument of {params: {path: "/a"}} has none at the top,
  // so "/a" is taken from inside.
  return existingPathOf(firstText(path, fieldsOf(params).path));
}

async function openWithDefaultApp(path: string, system: Desktop['system']): Promise<void> {
  // Has to precede openPath, so that a path rejected here never reaches the desktop.
  await requireLocalFile(path);
  const failure = await system.openPath(path);
  // Turns the returned text into an error, so that the caller's catch logs it like the others.
  if (failure) throw new Error(failure);
}
