import { join } from 'node:path';
import type { DesktopShell, MenuEntry } from '@velmor/desktop-shell';
import { messageOf } from '../base/error-message.ts';
import type { Logger } from '../base/host-logger.ts';
import type { ClosePolicy } from './close-policy.ts';
import type { MainWindow } from './main-window.ts';

/** The tray icon shows a hidden main window again on Windows, which has no dock. */
export function createTray(
  shell: Pick<DesktopShell, 'paths' | 'windows'>,
  mainWindow: Pick<MainWindow, 'bringForward'>,
  closePolicy: Pick<ClosePolicy, 'quitWithConfirmation'>,
  log: Logger,
  /** Absent where the program does not update itself. */
  checkForUpdates?: () => void,
): void {
  const separator = { separator: true } as const;
  const menu: MenuEntry[] = [
    { label: '显示Velmor', action: () => void mainWindow.bringForward() },
    separator,
    ...(checkForUpdates ? [{ label: '检查更新', action: checkForUpdates }, separator] : []),
    { label: '退出', action: () => void closePolicy.quitWithConfirmation() },
  ];
  try {
    shell.windows.createTray({
      icon: join(shell.paths.app, 'assets/icon.png'),
      tooltip: 'Velmor',
      menu,
      onClick: () => void mainWindow.bringForward(),
    });
  } catch (error) {
    // Not every shell has a tray. Starting the program again also shows a hidden window.
    log.warn(`[Tray] No tray icon: ${messageOf(error)}`);
  }
}
