/*
 * Holds the look of preset workspaces as a table and finds an entry by the preset's name. Colours
 * come in pairs for the light and dark themes where the sidebar needs both, and wording is given
 * as message keys instead of text. Another preset needs just another entry in the table.
 */
import type { MessageKey } from '../../shell/base/translation.ts';
import scienceEmblem from './science-emblem.svg';

/** The colours and pictures of a preset workspace in the sidebar, on the welcome screen and in the composer. */
export interface PresetStyle {
  preset: string;
  /**
   * May carry an alpha value as a fourth hex pair: the `80` in `#E5F5EE80` makes the colour about
   * half opaque.
   */
  sidebarItemBg: string;
  sidebarItemBgDark: string;
  sidebarTitleColor: string;
  sidebarTitleColorDark: string;
  sidebarSubtitleColor: string;
  sidebarSubtitleColorDark: string;
  sidebarChevronColor: string;
  sidebarChevronColorDark: string;
  sidebarSubtitleKey: MessageKey;
  welcomeBadgeBg: string;
  welcomeBadgeColor: string;
  welcomeBadgeTextKey: MessageKey;
  welcomeSubtitleKey: MessageKey;
  composerPlaceholderKey: MessageKey;
  /** The address of a picture of 98 by 101 pixels. */
  welcomeComposerIcon: string;
}

const presetStyles: PresetStyle[] = [
  {
    preset: 'science',
    sidebarItemBg: '#E5F5EE80',
    sidebarItemBgDark: '#63B86A33',
    sidebarTitleColor: '#004A0F',
    sidebarTitleColorDark: '#FFFFFF',
    sidebarSubtitleColor: '#91A695',
    sidebarSubtitleColorDark: '#6C8371',
    sidebarChevronColor: '#004A0F',
    sidebarChevronColorDark: '#FFFFFF',
    sidebarSubtitleKey: 'sidebar.openScienceSubtitle',
    welcomeBadgeBg: '#E5F5EE',
    welcomeBadgeColor: '#004A0F',
    welcomeBadgeTextKey: 'halden.welcome.scienceBadge',
    welcomeSubtitleKey: 'halden.welcome.scienceSubtitle',
    composerPlaceholderKey: 'composer.placeholderScience',
    welcomeComposerIcon: scienceEmblem,
  },
];

/**
 * Names must match exactly. A missing or unlisted preset gives null, so callers need a default
 * look of their own.
 */
export function getPresetStyle(preset: string | null | undefined): PresetStyle | null {
  return presetStyles.find((style) => style.preset === preset) ?? null;
}
