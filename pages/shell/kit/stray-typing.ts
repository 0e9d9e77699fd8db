import { useEffect, useEffectEvent, useRef } from 'react';
import { isComposing } from '../base/composition.ts';
import { isPageCovered, KIT_LAYER } from './escape.ts';

/** Fields, and what has keys of its own: boards, web pages with their toolbar, players and open popups. */
const OWN_KEYS = `:read-write, select, audio, video, [data-board-status], page-view,
  [data-view-controls] :not([role="separator"]), ${KIT_LAYER}`;
/** Here a blank answers. */
const REQUEST = '[data-request-card]';
const WEB_PAGE = 'page-view';
/** These only make room around a web page: pressed with the mouse, they leave it the keyboard. */
const LAYOUT_CONTROL = '[role="separator"], [data-sidebar-resize-handle], [data-layout-control]';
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
 * Text that is typed while nothing takes it goes to the page's composer, or to the field of a question. Many controls go
 * away with a click or keep the focus, and the first words after it would be lost.
 */
export function useStrayTyping(hasDraft: boolean, focusField: () => unknown): void {
  const movesByKeyboard = useRef(false);
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    const { key, altKey, ctrlKey, metaKey, target } = event;
    if (key === 'Tab' || key.startsWith('Arrow')) movesByKeyboard.current = true;
    // Only these show that the user has left the page: it can lose the focus by itself, between a name and a password.
    if ((key === 'Tab' && !isIn(target, WEB_PAGE) && target !== document.body) || isIn(target, TEXT_FIELD))
      writesInWebPage = false;
    const { activeElement } = document;
    // A blank also presses buttons and scrolls, but after a click it continues a draft.
    const continuesDraft = hasDraft && !movesByKeyboard.current && !activeElement?.closest(REQUEST);
    const hasCommand = ctrlKey || metaKey;
    const pastes = hasCommand && key.toLowerCase() === 'v';
    const entersText = pastes || (!hasCommand && (key === ' ' ? continuesDraft : [...key].length === 1));
    if (!entersText || altKey || isComposing({ nativeEvent: event }) || isPageCovered()) return;
    if (writesInWebPage || !activeElement || activeElement.closest(OWN_KEYS)) return;
    focusField();
    // The field may be hidden or disabled, or leave the text to another one.
    if (document.activeElement === activeElement) return;
    event.stopPropagation();
    // The letter itself goes to whatever has the focus after this event, but never from one frame to another.
    if (activeElement instanceof HTMLIFrameElement && !pastes) {
      event.preventDefault();
      document.execCommand('insertText', false, key);
    }
  });
  useEffect(() => {
    const listening = new AbortController();
    // While capturing, because a link opens its file with the blank.
    const options = { capture: true, signal: listening.signal };
    window.addEventListener('keydown', (event) => onKey(event), options);
    const press = ({ target }: PointerEvent) => {
      movesByKeyboard.current = false;
      if (!isIn(target, LAYOUT_CONTROL)) writesInWebPage = isIn(target, WEB_PAGE);
    };
    const keepFocus = (event: MouseEvent) => {
      if (isIn(event.target, LAYOUT_CONTROL) && isIn(document.activeElement, WEB_PAGE)) event.preventDefault();
    };
    window.addEventListener('pointerdown', press, options);
    window.addEventListener('mousedown', keepFocus, options);
    window.addEventListener('focusin', ({ target }) => (writesInWebPage ||= isIn(target, WEB_PAGE)), options);
    return () => listening.abort();
  }, []);
}

function isIn(target: EventTarget | null, selector: string): boolean {
  return target instanceof Element && target.closest(selector) !== null;
}
