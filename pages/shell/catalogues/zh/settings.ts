/**
 * Chinese settings texts, nested by setting; a translation must repeat the nesting. The language
 * names are each written in their own language, so they stay readable whichever is active.
 */
export const settings = {
  title: '设置',
  system: '系统设置',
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
    auto: '有任务时后台运行（推荐）',
    tray: '始终在后台运行',
    quit: '始终退出应用',
  },
  version: {
    label: '版本信息',
    checkUpdate: '检查更新',
    checking: '检查中...',
  },
} as const;
