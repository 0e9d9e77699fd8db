/*
 * Connects the update actions to an updater that is loaded on demand. All of them except the
 * version query wait for one shared promise, which yields null in a store build or after a failed
 * load. Each handler then turns null into a reply of its own, so pages get an answer in either
 * case.
 */
import { getAppInfo } from '../base/app-info.ts';
import type { ActionDispatcher } from '../channel/action-dispatcher.ts';
import type { LoadedUpdater, UpdaterServices } from './load-updater.ts';
import { resolveUpdateTarget } from './update-target.ts';

const NOT_LOADED = '更新模块未加载';

/**
 * Registers the update actions. The updater itself is loaded at the first of them, so the start does not read it.
 * @returns The action of the menus' update entry, which a store build does not have.
 */
export function registerUpdaterActions(actions: ActionDispatcher, services: UpdaterServices): (() => void) | undefined {
  const { shell, log } = services;
  // An unsupported system or processor fails here, and the host does not start.
  const target = shell.storeBuild ? null : resolveUpdateTarget();
  let loading: Promise<LoadedUpdater | null> | undefined;
  // Calls that overlap share one load. Its result is kept, even null, so a failed load is not
  // tried again.
  const loaded = () => (loading ??= load());

  async function load(): Promise<LoadedUpdater | null> {
    try {
      // The inner `await` matters: without it, a rejection of `loadUpdater` would bypass the
      // `catch` below.
      if (target) return await (await import('./load-updater.ts')).loadUpdater(services, target);
      log.info('[updater-index] MAS version, skipping updater');
    } catch (error) {
      log.error('[updater-index] update client failed to load:', error);
    }
    // Reached in a store build and after a failure alike.
    log.info('[updater-index] feed URL NOT set', { isMAS: shell.storeBuild, hasAutoUpdater: false });
    return null;
  }

  actions.on('getAppVersion', () => {
    const { version, runtimeVersion, scriptEngineVersion, webEngineVersion } = getAppInfo(shell);
    // Resolved anew because `target` is null in a store build, while the reply names the platform
    // there too.
    const { platform, arch, channel: updateChannel, releasePath: updateReleasePath } = resolveUpdateTarget();
    const engines = { runtimeVersion, scriptEngineVersion, webEngineVersion };
    return { code: 0, data: { version, platform, arch, updateChannel, updateReleasePath, ...engines } };
  });
  actions.on('checkForUpdate', async (params) => {
    const updater = (await loaded())?.updater;
    if (!updater) return { code: -1, message: shell.storeBuild ? 'MAS 版本不支持自动更新' : NOT_LOADED };
    // Only a literal true makes the check manual; missing parameters mean an automatic one.
    return updater.checkForUpdate(params?.manual === true);
  });
  // With no updater the chain stops at null, and `??` supplies the reply.
  actions.on('downloadUpdate', async () => (await loaded())?.updater.downloadUpdate() ?? { code: -1, msg: NOT_LOADED });
  actions.on(
    'restartUpdate',
    async () => (await loaded())?.updater.restartDownload('renderer') ?? { code: -1, msg: NOT_LOADED },
  );
  // Without an updater there is no download to cancel, so this counts as success.
  actions.on('cancelUpdate', async () => (await loaded())?.updater.cancelUpdate() ?? { code: 0 });
  actions.on('installUpdate', async () => {
    const installer = (await loaded())?.installer;
    if (!installer) {
      log.error('[updater] install request ignored: autoUpdater unavailable');
      return { code: -1, message: NOT_LOADED };
    }
    const { code, msg } = await installer.requestUpdateInstall('eventHub:installUpdate');
    // The installer's `msg` becomes `message` here, the name that this action's replies use.
    return code === 0 ? { code } : { code, message: msg };
  });

  return target ? () => void loaded().then((parts) => parts?.updater.checkForUpdatesFromMenu()) : undefined;
}
