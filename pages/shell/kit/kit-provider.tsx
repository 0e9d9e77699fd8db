/*
 * Wraps the program in the providers that antd and the lucide icons read their settings from. The
 * fixed defaults are spread first, then the theme, which follows dark mode, and the locale, which
 * follows the translation's language. Inside antd's App, a small component that draws nothing
 * hands the message API to the toast module, so that toasts appear in this theme too.
 */
import { StyleProvider } from '@ant-design/cssinjs';
import { App, ConfigProvider, type ConfigProviderProps } from 'antd';
import english from 'antd/es/locale/en_US';
import chinese from 'antd/es/locale/zh_CN';
import 'dayjs/locale/zh-cn';
import { ChevronDown, LucideProvider, X } from 'lucide-react';
import { type ReactNode, useLayoutEffect, useMemo } from 'react';
import { useDarkMode } from '../base/dark-mode.ts';
import { useTranslation } from '../base/translation.ts';
import { kitTheme } from './kit-theme.ts';
import { Spinner } from './spinner.tsx';
import { registerKitMessages } from './toast.ts';

const DEFAULTS: ConfigProviderProps = {
  // Else "登录" becomes "登 录".
  button: { autoInsertSpace: false, loadingIcon: <Spinner size={14} className="text-current" /> },
  wave: { disabled: true },
  modal: { centered: true, closeIcon: <X />, mask: { blur: false } },
  select: { suffixIcon: <ChevronDown size={12} className="text-ink-3" /> },
  spin: { indicator: <Spinner size={20} /> },
};

/** Gives the kit's controls and the icons our look, in the page's theme and language. */
export function KitProvider({ children }: { children: ReactNode }) {
  const dark = useDarkMode();
  // Any language other than 'en' gets the Chinese locale.
  const { i18n } = useTranslation();
  // Keeps the same theme object until dark mode changes.
  const theme = useMemo(() => kitTheme(dark), [dark]);
  return (
    // In a separate cascade layer, the kit's styles can be overridden by utility classes.
    <StyleProvider layer>
      <ConfigProvider {...DEFAULTS} theme={theme} locale={i18n.language === 'en' ? english : chinese}>
        <LucideProvider size={16} strokeWidth={1.75}>
          <App className="h-full">
            <ToastRegistration />
            {children}
          </App>
        </LucideProvider>
      </ConfigProvider>
    </StyleProvider>
  );
}

/**
 * A component of its own because useApp has to be called below App, which KitProvider itself
 * renders.
 */
function ToastRegistration() {
  const { message } = App.useApp();
  // Layout effects run before the ordinary effects of the same commit, so a view's first effect
  // finds the messages registered.
  useLayoutEffect(() => registerKitMessages(message), [message]);
  return null;
}
