import { createContext, type ReactNode, useEffect, useMemo, useRef, useState } from 'react';
import { i18n, type UiLanguage } from '../base/translation.ts';
import { callHost, SILENT } from '../host/page-bridge.ts';
import { useProvided } from './provided.ts';

interface LanguageChoice {
  language: UiLanguage;
  changeLanguage(language: UiLanguage): Promise<void>;
}

const LanguageContext = createContext<LanguageChoice | null>(null);

/** Applies the stored language to the page, and stores the user's choice. */
export function LanguageProvider({ children }: { children: ReactNode }) {
  const [language, setLanguage] = useState<UiLanguage>('zh');
  const userHasChosen = useRef(false);

  useEffect(() => {
    void readStoredLanguage().then((stored) => {
      // The answer may come after the user's own choice, which it must not undo.
      if (stored === null || userHasChosen.current) return;
      setLanguage(stored);
      return i18n.changeLanguage(stored);
    });
  }, []);

  // Fonts and screen readers go by the root's language.
  useEffect(() => {
    document.documentElement.lang = language;
  }, [language]);

  const choice = useMemo<LanguageChoice>(
    () => ({
      language,
      async changeLanguage(chosen) {
        userHasChosen.current = true;
        setLanguage(chosen);
        await i18n.changeLanguage(chosen);
        await storeLanguage(chosen);
      },
    }),
    [language],
  );

  return <LanguageContext value={choice}>{children}</LanguageContext>;
}

export function useLanguage(): LanguageChoice {
  return useProvided(LanguageContext, 'useLanguage must be used within a LanguageProvider');
}

/** Nothing when the host has no answer: the page then stays in Chinese, which needs no message. */
async function readStoredLanguage(): Promise<UiLanguage | null> {
  try {
    const { data } = await callHost('app:getLanguage', {}, SILENT);
    return data?.language === 'zh' || data?.language === 'en' ? data.language : null;
  } catch {
    return null;
  }
}

/** A choice that cannot be stored is still used until the page closes. */
async function storeLanguage(language: UiLanguage): Promise<void> {
  try {
    await callHost('app:setLanguage', { language }, SILENT);
  } catch {
    // As above: the next start uses the language that was stored before.
  }
}
