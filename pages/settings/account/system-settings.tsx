/*
 * Lays out the rows for theme, language, close behavior and stored data. Theme and language are
 * shared state: their selects show the hook's value and pass a choice to the hook's change
 * function, with no copy here. CloseBehaviorSelect reads and stores its own value. The one state
 * held here is whether the data dialog is open.
 */
import type { ThemeMode } from '@velmor/shared/actions/window';
import { Select } from 'antd';
import { useState } from 'react';
import { type UiLanguage, useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { useLanguage } from '../../shell/state/language-provider.tsx';
import { useThemeMode } from '../../shell/state/theme-mode.ts';
import { DataManagementModal } from '../data/data-management.tsx';
import { SettingsCard, SettingsRow } from '../frame/settings-card.tsx';
import { CloseBehaviorSelect } from './close-behavior-select.tsx';

/**
 * The order here is the order in the list. Each value is also the end of a translation key, such
 * as `settings.theme.dark`, so a new value needs its text as well.
 */
const THEMES: ThemeMode[] = ['light', 'dark', 'system'];
const LANGUAGES: UiLanguage[] = ['zh', 'en'];

export function SystemSettings() {
  const { t } = useTranslation();
  // `themeMode` can be unset, in which case the select shows 'system'.
  const { themeMode, changeThemeMode } = useThemeMode();
  const { language, changeLanguage } = useLanguage();
  // The dialog component stays mounted, but it renders nothing while this is false, so its
  // contents start afresh at each opening.
  const [managingData, setManagingData] = useState(false);
  return (
    <SettingsCard>
      <SettingsRow label={t('settings.theme.label')}>
        <Select
          size="small"
          className="w-45"
          aria-label={t('settings.theme.label')}
          options={THEMES.map((value) => ({ value, label: t(`settings.theme.${value}`) }))}
          value={themeMode ?? 'system'}
          onChange={(theme) => void changeThemeMode(theme)}
        />
      </SettingsRow>
      <SettingsRow label={t('settings.language.label')}>
        <Select
          size="small"
          className="w-45"
          aria-label={t('settings.language.label')}
          options={LANGUAGES.map((value) => ({ value, label: t(`settings.language.${value}`) }))}
          value={language}
          onChange={(chosen) => void changeLanguage(chosen)}
        />
      </SettingsRow>
      <SettingsRow label={t('settings.closeBehavior.label')}>
        <CloseBehaviorSelect size="small" className="en:w-76 w-52.5 max-w-full" />
      </SettingsRow>
      <SettingsRow label={t('data.title')}>
        <Button size="small" onClick={() => setManagingData(true)}>
          {t('data.manage')}
        </Button>
        <DataManagementModal open={managingData} onClose={() => setManagingData(false)} />
      </SettingsRow>
    </SettingsCard>
  );
}
