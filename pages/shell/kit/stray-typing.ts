import { useEffect, useEffectEvent, useRef } from 'react';
import { isComposing } from '../base/composition.ts';
import { isPageCovered, KIT_LAYER } from './escape.ts';

/** Fields, and what has keys of its own: boards, web pages with their toolbar, players and open popups. */
const OWN_KEYS = `:read-write, select, audio, video, [data-board-status], page-view,
  [data-view-controls] :not([role="separator"]), ${KIT_LAYER}`;
/** Here a blank answers. */
const REQUEST = '[data-request-card]';

/**
 * Text that is typed while nothing takes it goes to the page's composer, or to the field of a question. Many controls go away with a click or keep the
 * focus, and the first words after it would be lost.
 */
export function useStrayTyping(hasDraft: boolean, focusField: () => unknown): void {
  const movesByKeyboard = useRef(false);
  /** What is typed after a press in a web page is meant for that, such as a password, even if the page has gone since. */
  const writesInWebPage = useRef(false);
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    const { key, altKey, ctrlKey, metaKey } = event;
    if (key === 'Tab' || key.startsWith('Arrow')) movesByKeyboard.current = true;
    const { activeElement } = document;
    // A blank also presses buttons and scrolls, but after a click it continues a draft.
    const continuesDraft = hasDraft && !movesByKeyboard.current && !activeElement?.closest(REQUEST);
    const entersText = key === ' ' ? continuesDraft : [...key].length === 1;
    if (!entersText || altKey || ctrlKey || metaKey || isComposing({ nativeEvent: event }) || isPageCovered()) return;
    if (writesInWebPage.current || !activeElement || activeElement.closest(OWN_KEYS)) return;
    focusField();
    // The field may be hidden or disabled, or leave the text to another one.
    if (document.activeElement === activeElement) return;
    event.stopPropagation();
    // The letter itself goes to whatever has the focus after this event, but never from one frame to another.
    if (activeElement instanceof HTMLIFrameElement) {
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
      writesInWebPage.current = target instanceof Element && target.closest('page-view') !== null;
    };
    window.addEventListener('pointerdown', press, options);
    return () => listening.abort();
  }, []);
}
