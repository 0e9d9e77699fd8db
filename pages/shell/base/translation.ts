import type { Language } from '@velmor/shared/actions/window';
import i18next, { type BackendModule } from 'i18next';
import { initReactI18next, useTranslation as useI18next } from 'react-i18next';
import { zh } from '../catalogues/zh.ts';

export type UiLanguage = Language;

/** The name of every text in the catalogues, as in "common.cancel". */
export type MessageKey = KeysOf<typeof zh, string>;

/**
 * Gives the text of a key in the current language.
 *
 * The placeholders of the text are asked for by name. Where the key is only known at run time, as for the name of an
 * agent, `defaultValue` says what to show when there is no such text.
 */
export interface Translate {
  <Key extends MessageKey>(key: Key, ...values: ValuesFor<TextAt<typeof zh, Key>>): string;
  (key: KeysOf<typeof zh, readonly string[]>, form: { returnObjects: true }): readonly string[];
  (key: string, values: Values & { defaultValue: string }): string;
}

interface Translation {
  readonly t: Translate;
  readonly language: UiLanguage;
  /** Resolves once the texts are there and every view shows them. */
  changeLanguage(language: UiLanguage): Promise<unknown>;
}

// A page starts in Chinese and most stay there, so the English texts are read when they are first wanted.
const otherLanguages: BackendModule = {
  type: 'backend',
  init() {},
  read(_language, _namespace, done) {
    import('../catalogues/en.ts').then(
      ({ en }) => done(null, en),
      (error) => done(error, null),
    );
  },
};

void i18next
  .use(otherLanguages)
  .use(initReactI18next)
  .init({
    lng: 'zh',
    fallbackLng: 'zh',
    resources: { zh: { translation: zh } },
    partialBundledLanguages: true,
    initAsync: false,
    // Keys hold no namespace, and a text that is asked for by its default may well contain a colon.
    nsSeparator: false,
    // React escapes what it renders. Code that inserts a text as HTML must escape the values first.
    interpolation: { escapeValue: false },
    returnedObjectHandler: (key, _value, options) => options.defaultValue ?? key,
  });

// During development a changed text appears in the open window, which keeps what was typed.
import.meta.hot?.accept(['../catalogues/zh.ts', '../catalogues/en.ts'], ([chinese, english]) => {
  if (chinese) i18next.addResourceBundle('zh', 'translation', chinese.zh, true, true);
  if (english) i18next.addResourceBundle('en', 'translation', english.en, true, true);
  void i18next.changeLanguage(i18next.language);
});

/** For code outside of views. A text taken from here does not follow a later change of the language. */
export const i18n = i18next as Translation;

/** For views: they are drawn again when the language changes. */
export const useTranslation = useI18next as () => { t: Translate; i18n: Translation };

type Values = Record<string, string | number>;

type KeysOf<Messages, Kind> = {
  [Key in keyof Messages & string]: Messages[Key] extends Kind
    ? Key
    : Messages[Key] extends string | readonly string[]
      ? never
      : `${Key}.${KeysOf<Messages[Key], Kind>}`;
}[keyof Messages & string];

type TextAt<Messages, Key extends string> = Key extends keyof Messages
  ? Messages[Key]
  : Key extends `${infer Table}.${infer Rest}`
    ? Table extends keyof Messages
      ? TextAt<Messages[Table], Rest>
      : never
    : never;

type PlaceholdersOf<Text> = Text extends `${string}{{${infer Name}}}${infer Rest}`
  ? Name | PlaceholdersOf<Rest>
  : never;

/** "{{yearWeek}}" stays in its texts: the agent fills it in when a scheduled job runs. */
type NeedsNoValues<Text> = Text extends `${string}{{yearWeek}}${string}`
  ? true
  : Text extends `${string}{{${string}`
    ? false
    : true;

/** One of several keys may need no values at all; only the caller knows which one it has. */
type ValuesFor<Text> =
  true extends NeedsNoValues<Text> ? [values?: Values] : [values: Record<PlaceholdersOf<Text>, string | number>];
