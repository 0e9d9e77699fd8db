import { join } from 'node:path';
import type { DesktopShell, MenuEntry } from '@velmor/desktop-shell';
import type { ClosePolicy } from './close-policy.ts';
import type { MainWindow } from './main-window.ts';

/** The way back to a hidden main window on Windows, which has no dock. */
export function createTray(
  shell: Pick<DesktopShell, 'paths' | 'windows'>,
  mainWindow: Pick<MainWindow, 'bringForward'>,
  closePolicy: Pick<ClosePolicy, 'quitWithConfirmation'>,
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
  shell.windows.createTray({
    icon: join(shell.paths.app, 'assets/icon.png'),
    tooltip: 'Velmor',
    menu,
    onClick: () => void mainWindow.bringForward(),
  });
}
