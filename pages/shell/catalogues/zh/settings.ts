export const settings = {
  title: '设置',
  system: '系统',
  theme: {
    label: '色彩方案',
    light: '浅色',
    dark: '深色',
    system: '跟随系统',
  },
  language: {
    label: '语言',
    zh: '中文',
    en: 'English',
  },
  closeBehavior: {
    label: '关闭主窗口时',
    auto: '自动',
    tray: '最小化到托盘',
    quit: '退出程序',
  },
  version: {
    label: '版本',
    checkUpdate: '检查更新',
    checking: '检查中...',
  },
} as const;
