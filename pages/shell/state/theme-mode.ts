import type { ThemeMode } from '@velmor/shared/actions/window';
import { useEffect, useState } from 'react';
import { callHost, SILENT } from '../host/page-bridge.ts';

/** The user's choice of theme. The host applies it; what the page then looks like is `useDarkMode`'s to say. */
export function useThemeMode() {
  const [themeMode, setThemeMode] = useState<ThemeMode>();

  useEffect(() => {
    void callHost('app:getTheme', {}, SILENT).then(({ data }) => setThemeMode((chosen) => chosen ?? data?.theme));
  }, []);

  const changeThemeMode = async (theme: ThemeMode) => {
    if ((await callHost('app:setTheme', { theme })).code === 0) setThemeMode(theme);
  };
  return { themeMode, changeThemeMode };
}
