import { useEffect, useEffectEvent, useRef } from 'react';
import { isComposing } from '../base/composition.ts';
import { isPageCovered, KIT_LAYER } from './escape.ts';

/** What may have the focus although the user does not write there: a clicked control that keeps it, or nothing. */
const NO_FIELD = 'body, button, a, summary, [role="link"]';
/** These have keys of their own, such as a board's shortcuts. */
const OWN_KEYS = `[data-side-panel], ${KIT_LAYER}`;
const WEB_PAGE = 'page-view';
const TEXT_FIELD = 'input, textarea, [contenteditable]';

let writesInWebPage = false;

/**
 * Whether the user was last in a web page. What they type then is meant for that, such as a password, even if the page
 * has gone since and the keyboard is elsewhere. The composer has to be mounted, as it keeps this up to date.
 */
export function areKeysForWebPage(): boolean {
  return writesInWebPage;
}

/**
 * Text that is typed while nothing takes it goes to the page's composer. Many buttons go away with a click or keep the
 * focus, and the first words after it would be lost.
 */
export function useStrayTyping(hasDraft: boolean, focusComposer: () => unknown): void {
  const movesByKeyboard = useRef(false);
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    const { key, altKey, ctrlKey, metaKey, target } = event;
    if (key === 'Tab' || key.startsWith('Arrow')) movesByKeyboard.current = true;
    // Only these show that the user has left the page: it can lose the focus by itself, between a name and a password.
    if ((key === 'Tab' && !isIn(target, WEB_PAGE) && target !== document.body) || isIn(target, TEXT_FIELD))
      writesInWebPage = false;
    // A blank also presses buttons and scrolls, but after a click it continues a draft.
    const entersText = key === ' ' ? hasDraft && !movesByKeyboard.current : [...key].length === 1;
    if (!entersText || altKey || ctrlKey || metaKey || isComposing({ nativeEvent: event }) || isPageCovered()) return;
    const { activeElement } = document;
    if (writesInWebPage || !activeElement?.matches(NO_FIELD) || activeElement.closest(OWN_KEYS)) return;
    focusComposer();
    // The letter itself goes to whatever has the focus after this event. The composer may be hidden or disabled.
    if (document.activeElement !== activeElement) event.stopPropagation();
  });
  useEffect(() => {
    const listening = new AbortController();
    // While capturing, because a link opens its file with the blank.
    const options = { capture: true, signal: listening.signal };
    window.addEventListener('keydown', (event) => onKey(event), options);
    const press = ({ target }: PointerEvent) => {
      movesByKeyboard.current = false;
      writesInWebPage = isIn(target, WEB_PAGE);
    };
    window.addEventListener('pointerdown', press, options);
    window.addEventListener('focusin', ({ target }) => (writesInWebPage ||= isIn(target, WEB_PAGE)), options);
    return () => listening.abort();
  }, []);
}

function isIn(target: EventTarget | null, selector: string): boolean {
  return target instanceof Element && target.closest(selector) !== null;
}
