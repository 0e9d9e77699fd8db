/*
 * Labels the settings for colours, language, closing the window and the version.
 */
import type { Translated } from '../translated.ts';
import type { settings as zh } from '../zh/settings.ts';

/**
 * language.zh stays in Chinese script so that its readers can find it while the interface is
 * English.
 */
export const settings: Translated<typeof zh> = {
  title: 'Settings',
  system: 'System',
  theme: {
    label: 'Color scheme',
    light: 'Light',
    dark: 'Dark',
    system: 'Follow system',
  },
  language: {
    label: 'Language',
    zh: '中文',
    en: 'English',
  },
  closeBehavior: {
    label: 'When closing the main window',
    auto: 'Keep running for tasks (recommended)',
    tray: 'Always keep running',
    quit: 'Always quit',
  },
  version: {
    label: 'Version',
    checkUpdate: 'Check for Updates',
    checking: 'Checking...',
  },
};
