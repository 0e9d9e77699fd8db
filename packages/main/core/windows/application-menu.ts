import type { DesktopShell, MenuEntry } from '@velmor/desktop-shell';
import type { ClosePolicy } from './close-policy.ts';
import type { MainWindow } from './main-window.ts';
import type { ZoomCommand } from './window-zoom.ts';

export function applicationMenu(
  shell: Pick<DesktopShell, 'version' | 'versions' | 'dialogs' | 'windows'>,
  mainWindow: Pick<MainWindow, 'current' | 'startNewChat' | 'reload' | 'zoom'>,
  closePolicy: Pick<ClosePolicy, 'quitWithConfirmation'>,
  /** Absent where the program does not update itself. */
  checkForUpdates?: () => void,
): MenuEntry[] {
  const separator = { separator: true } as const;
  /** The window's own zoom keys do the work: two owners of one key would zoom twice. */
  const zoom = (label: string, shortcut: string, command: ZoomCommand): MenuEntry => ({
    label,
    shortcut,
    claimsShortcut: false,
    action: () => mainWindow.zoom(command),
  });
  return [
    {
      label: 'Velmor',
      submenu: [
        { label: '关于Velmor', action: () => void showAbout(shell) },
        separator,
        ...(checkForUpdates ? [{ label: '检查更新...', action: checkForUpdates }, separator] : []),
        { label: '隐藏Velmor', action: 'hide' },
        { label: '隐藏其他', action: 'hideOthers' },
        { label: '显示全部', action: 'showAll' },
        separator,
        { label: '退出Velmor', shortcut: 'CmdOrCtrl+Q', action: () => void closePolicy.quitWithConfirmation() },
      ],
    },
    {
      label: '文件',
      submenu: [
        {
          label: '新聊天',
          shortcut: 'CmdOrCtrl+N',
          // A web page may have a use for the keys of its own.
          yieldsToViews: 'focused',
          action: () => mainWindow.startNewChat(),
        },
        separator,
        { label: '关闭窗口', action: () => shell.windows.focused()?.close() },
      ],
    },
    {
      label: '编辑',
      submenu: [
        { label: '撤销', action: 'undo' },
        { label: '重做', action: 'redo' },
        separator,
        { label: '剪切', action: 'cut' },
        { label: '拷贝', action: 'copy' },
        { label: '粘贴', action: 'paste' },
        { label: '删除', action: 'delete' },
        { label: '全选', action: 'selectAll' },
      ],
    },
    {
      label: '显示',
      submenu: [
        zoom('放大', 'CmdOrCtrl+Plus', 'in'),
        zoom('缩小', 'CmdOrCtrl+-', 'out'),
        zoom('实际大小', 'CmdOrCtrl+0', 'reset'),
        separator,
        { label: '进入全屏', action: 'toggleFullScreen' },
        separator,
        {
          label: '切换开发者工具',
          // A board that has the keyboard keeps this key too, and duplicates its selection.
          shortcut: 'CmdOrCtrl+D',
          yieldsToViews: 'focused',
          action: () => mainWindow.current?.page.toggleDeveloperTools(),
        },
        {
          label: '重新加载',
          shortcut: 'CmdOrCtrl+R',
          // Beside a browser tab, the user means the tab's page. A reload of the window would end the pages of all tabs.
          yieldsToViews: 'shown',
          action: () => {
            const window = shell.windows.focused();
            if (window === mainWindow.current) mainWindow.reload();
            else void window?.page.reload();
          },
        },
      ],
    },
    {
      label: '窗口',
      submenu: [
        { label: '最小化', shortcut: 'CmdOrCtrl+M', yieldsToViews: 'focused', action: 'minimize' },
        { label: '缩放', action: 'zoomWindow' },
      ],
    },
  ];
}

async function showAbout({ version, versions, dialogs }: Pick<DesktopShell, 'version' | 'versions' | 'dialogs'>) {
  const components = [
    `Velmor Shell: v${versions.shell}`,
    `Node.js: v${versions.scriptRuntime}`,
    `Chromium: v${versions.webEngine}`,
  ];
  await dialogs.showMessage({
    kind: 'information',
    title: '关于Velmor',
    message: 'Velmor',
    detail: [`版本: v${version}`, ...components].join('\n'),
    buttons: ['确定'],
  });
}
