/* Runs in every document of a view, in a script context that the document's own scripts cannot reach. */
import { isReloadKey } from '@velmor/shared/reload-key';
import {
  CLIPBOARD_EVENT,
  type ClipboardContent,
  type FieldChoice,
  type FieldPopup,
  FRAME_BINDING,
  type FrameReport,
} from '../../views/view-calls.ts';
import { afterPage } from '../no-browser.ts';
import { followForms } from './new-window.ts';

export { leadTo, opener } from './new-window.ts';

type Field = HTMLInputElement | HTMLSelectElement;

const OPEN_FIELD = 'select:open, input:open';
/** The same number that the browser itself would list. */
const MAX_SUGGESTIONS = 512;
/** Longer texts would block the app's window, which draws the lists. The browser itself cuts suggestions here, too. */
const MAX_ENTRY_LENGTH = 1024;

/** Without the keyboard, a text field shows neither its caret nor the browser's ring. Shadow roots inherit the first. */
const NO_CARET = `:root, :read-write { caret-color: transparent !important }
  :read-write:focus { outline: none !important }`;

let reportedField: Field | null = null;
let lastKey: KeyboardEvent | null = null;
let listening = new AbortController();
let caretStyle: CSSStyleSheet | null = null;

export function start(): void {
  listen();
  // Many editors fill their frame with `document.open()`, which removes all listeners but no observers.
  new MutationObserver(listen).observe(document, { childList: true });
  showCaret(false);
}

function listen(): void {
  listening.abort();
  listening = new AbortController();
  reportPopups();
  reportSuggestions();
  reportCopies();
  reportVideos();
  followForms(listening.signal);
  on('beforeprint', () => report({ printing: true }));
  on('keydown', leaveFullScreen);
  on('keydown', (event) => {
    if (event.key === 'Tab' || isReloadKey(event)) lastKey = event;
  });
}

function on<Type extends keyof WindowEventMap>(type: Type, listener: (event: WindowEventMap[Type]) => unknown): void {
  addEventListener(type, listener, { capture: true, signal: listening.signal });
}

/** A browser's window does this, and the page does not hear the key. These pages have no window that is seen. */
function leaveFullScreen(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || !event.isTrusted || !document.fullscreenElement) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  void document.exitFullscreen();
}

/** Called by the host when the view gets or loses the keyboard. */
export function showCaret(shown: boolean): void {
  caretStyle ??= new CSSStyleSheet();
  caretStyle.replaceSync(shown ? '' : NO_CARET);
  // The page may have replaced the list.
  if (!document.adoptedStyleSheets.includes(caretStyle)) document.adoptedStyleSheets.push(caretStyle);
}

/**
 * Called by the host after each Tab and each key for a reload. Tells whether the page has used it for something of its own, as
 * tables and terminals do.
 */
export function takeHandledKey(): boolean {
  const isHandled = lastKey?.defaultPrevented === true;
  lastKey = null;
  return isHandled;
}

/**
 * Called by the host. Asks the document what the browser asks it before it is left: whether to warn its user. As there, a
 * document without any press since it has loaded is not asked.
 */
export function asksToStay(): boolean {
  if (!navigator.userActivation.hasBeenActive) return false;
  const event = document.createEvent('BeforeUnloadEvent') as BeforeUnloadEvent;
  event.initEvent('beforeunload', false, true);
  dispatchEvent(event);
  return event.defaultPrevented || event.returnValue !== '';
}

/** Called by the host. Returns the field of the last report. */
export function field(): Field | null {
  return reportedField;
}

/** Called by the host when the user has made a choice for that field. */
export function choose({ value, final }: FieldChoice): void {
  if (!reportedField) return;
  if (reportedField instanceof HTMLSelectElement) reportedField.selectedIndex = Number(value);
  else reportedField.value = value;
  reportedField.dispatchEvent(new Event('input', { bubbles: true, composed: true }));
  if (final) reportedField.dispatchEvent(new Event('change', { bubbles: true }));
}

/** Called by the host. The event is stopped first of all, so that it is neither reported nor heard by the page. */
export function fillClipboard({ text, html }: ClipboardContent): void {
  const fill = (event: ClipboardEvent) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    event.clipboardData?.clearData();
    event.clipboardData?.setData('text/plain', text);
    if (html) event.clipboardData?.setData('text/html', html);
  };
  addEventListener('copy', fill, true);
  document.execCommand('copy');
  removeEventListener('copy', fill, true);
}

function report(message: FrameReport): void {
  Reflect.get(globalThis, FRAME_BINDING)(JSON.stringify(message));
}

/**
 * There is no event for an opened pop-up of a field, so the document is checked after every input that can open one.
 */
function reportPopups(): void {
  let known: Field | null = null;
  const check = () => {
    const open = openField(document);
    if (!open || open === known) return;
    known = open;
    // The page draws this kind of list itself.
    if (getComputedStyle(open).appearance === 'base-select') return;
    reportedField = open;
    report({ popup: popupOf(open) });
  };
  const checkLater = () => {
    if (!known?.matches(':open')) known = null;
    setTimeout(check);
  };
  for (const type of ['mousedown', 'click', 'keydown', 'keypress'] as const) on(type, checkLater);
}

function openField(root: Document | ShadowRoot): Field | null {
  const inner = root.activeElement?.shadowRoot;
  return root.querySelector<Field>(OPEN_FIELD) ?? (inner ? openField(inner) : null);
}

function popupOf(open: Field): FieldPopup {
  if (open instanceof HTMLInputElement) {
    const { type, value, min, max, step } = open;
    return { kind: 'picker', type, value, min: cut(min), max: cut(max), step: cut(step) };
  }
  const entries = [...open.options].map((option) => ({
    label: cut(option.label),
    group: cut(option.closest('optgroup')?.label ?? ''),
    disabled: option.matches(':disabled'),
    hidden: getComputedStyle(option).display === 'none',
  }));
  return { kind: 'list', entries, selectedIndex: open.selectedIndex };
}

function cut(text: string): string {
  return text.slice(0, MAX_ENTRY_LENGTH);
}

function reportSuggestions(): void {
  const offer = (event: Event) => {
    const [input] = event.composedPath();
    if (!event.isTrusted || !(input instanceof HTMLInputElement) || !input.list || input.readOnly) return;
    if (!/^(text|search|url|tel|email|number)$/.test(input.type)) return;
    // Later, since many pages fill the list in their own listener.
    setTimeout(() => {
      const typed = input.value.toLowerCase();
      const suggestions = [...(input.list?.options ?? [])]
        .filter(
          ({ value, label, disabled }) => value && !disabled && `${value}\n${label}`.toLowerCase().includes(typed),
        )
        .slice(0, MAX_SUGGESTIONS)
        .map(({ value, label }) => ({ value: cut(value), label: cut(label) }));
      reportedField = input;
      report({ popup: { kind: 'suggestions', suggestions } });
    });
  };
  on('click', offer);
  on('input', offer);
  on('keydown', (event) => event.key === 'ArrowDown' && offer(event));
}

/** The views' browser has a separate clipboard, which is not the user's. */
function reportCopies(): void {
  const copied = (text: string, html = '', picture = '') =>
    (text || html || picture) && report({ copied: { text, html, picture } });
  const afterCopy = ({ isTrusted, defaultPrevented, clipboardData }: ClipboardEvent) => {
    if (!isTrusted) return;
    if (!defaultPrevented) copied(String(getSelection()), selectedHtml());
    else copied(clipboardData?.getData('text/plain') ?? '', clipboardData?.getData('text/html'));
  };
  for (const type of ['copy', 'cut'] as const) afterPage(type, afterCopy, listening.signal);
  const announced = (event: Event) => {
    // Any script of the page can send this event, also that of an advertisement beside which the user works.
    if (!navigator.userActivation.isActive) return;
    const { text = '', html = '', picture = '' } = Object(event instanceof CustomEvent && event.detail);
    copied(String(text), String(html), String(picture));
  };
  addEventListener(CLIPBOARD_EVENT, announced, { capture: true, signal: listening.signal });
}

function selectedHtml(): string {
  const selection = getSelection();
  if (!selection?.rangeCount) return '';
  const copy = document.createElement('div');
  copy.append(selection.getRangeAt(0).cloneContents());
  return copy.innerHTML;
}

/** A video that the user watches needs every frame. A silent video without controls is decoration. */
function reportVideos(): void {
  const onProgress = ({ target }: Event) => {
    if (target instanceof HTMLVideoElement && (target.controls || !target.muted)) report({ playing: true });
  };
  on('timeupdate', onProgress);
}
