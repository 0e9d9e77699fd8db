import type { DesktopShell } from '@velmor/desktop-shell';
import type { Logger } from '../base/host-logger.ts';
import type { ActionDispatcher } from '../channel/action-dispatcher.ts';
import { resultOf } from '../channel/action-results.ts';
import type { LogManager } from '../log/log-manager.ts';
import type { AppSettings } from '../storage/app-settings.ts';
import { AppData } from './app-data.ts';

/** Lets the reply reach the page first. */
const QUIT_DELAY_MS = 500;

interface CleanupNeeds {
  shell: Pick<DesktopShell, 'paths' | 'deleteBrowserDataAtExit'>;
  settings: Pick<AppSettings, 'loadLanguage'>;
  /** Stops the agent server and all other services, and refuses new starts. */
  stopServices(): Promise<void>;
  quit(): void;
  log: Logger;
}

export function registerCleanupActions(actions: ActionDispatcher, needs: CleanupNeeds): void {
  const { shell, settings, stopServices, quit, log } = needs;
  const appData = new AppData(shell.paths.userData, () => shell.deleteBrowserDataAtExit());

  async function resetAndQuit(targets: string[]) {
    await stopServices();
    const results = await appData.reset(targets);
    // The page has no time left to show them.
    for (const { name, error } of results) if (error) log.error(`[AppCleanup] reset left ${name}:`, error);
    // Pages and timers still run until the program ends, and may cause a file to be written again.
    process.once('exit', () => appData.resetAgain(results));
    setTimeout(quit, QUIT_DELAY_MS);
    return results;
  }

  actions.on('app:get-cleanup-inventory', () =>
    resultOf(
      () => appData.inventory(settings.loadLanguage()),
      '获取清理清单失败',
      (error) => log.error('[AppCleanup] get-cleanup-inventory error:', error),
    ),
  );
  actions.on('app:cleanup-data', (params) =>
    resultOf(
      () => {
        if (!Array.isArray(params?.targets)) throw new Error('清理数据失败');
        return params.quitAfter === true ? resetAndQuit(params.targets) : appData.clear(params.targets);
      },
      '清理数据失败',
      (error) => log.error('[AppCleanup] cleanup-data error:', error),
    ),
  );
}

export function registerFeedbackAction(actions: ActionDispatcher, logManager: () => LogManager | undefined): void {
  actions.on('feedback:submit', async (params) => {
    const result = await logManager()?.report(params?.content);
    if (!result) return { code: -1, data: null, msg: '日志管理器未初始化' };
    return result.success
      ? { code: 0, data: result, msg: 'ok' }
      : { code: -1, data: { success: false }, msg: result.error };
  });
}
