/* Highlights the text under the pointer, and turns a clicked one into an inline editor. */
import {
  captureText,
  endInlineEditing,
  HOVER_CLASS,
  isInlineEdited,
  markInlineEdit,
  noteChange,
  PICKER_HINT,
  PICKER_STYLE,
  page,
  removeHover,
} from './edit-marks.ts';
import { NOT_CERTAIN, NOT_IN_FILE, storeContent, storedElement, whyNotStored } from './edited-document.ts';
import { snapshotOf } from './element-snapshot.ts';
import { noteTyping, undoStyle } from './style-undo.ts';

const NEVER_PICKED = new Set(
  'script style template meta link title noscript input textarea select option a img video audio canvas svg'.split(' '),
);
const STYLE = `* { cursor: crosshair !important; }
.${HOVER_CLASS} { outline: 2px solid #1677ff !important; outline-offset: 2px !important; }`;
const HINT_STYLE = `all: initial; position: fixed; top: 18px; left: 50%; translate: -50%; z-index: 2147483647;
  box-sizing: border-box; width: max-content; max-width: calc(100vw - 32px); padding: 6px 14px; border-radius: 16px;
  background: rgb(26 29 35 / 88%); color: #fff; font: 13px/20px system-ui, sans-serif; pointer-events: none;`;
const KEY_EVENTS = ['keydown', 'keypress', 'keyup'];
const TEXT_EVENTS = ['beforeinput', 'compositionstart', 'compositionupdate', 'compositionend', 'input'];

/** Resolves to the next selection, or to null when the picker is removed first. One picker serves a whole session. */
export function pick(hint: string): Promise<unknown> {
  page.__velmorBrowserPickerController ??= new Picker(hint);
  return page.__velmorBrowserPickerController.next();
}

export function cancelPicker(): void {
  try {
    page.__velmorBrowserPickerCancel?.();
  } finally {
    // Also what is left when the page has copied or replaced these nodes.
    for (const node of document.querySelectorAll(`[${PICKER_HINT}], [${PICKER_STYLE}]`)) node.remove();
    for (const hovered of document.querySelectorAll(`.${HOVER_CLASS}`)) removeHover(hovered);
  }
}

class Picker {
  private readonly listening = new AbortController();
  private readonly style = document.createElement('style');
  private readonly hint = document.createElement('div');
  private readonly waiting: ((selection: unknown) => void)[] = [];
  private hovered: Element | null = null;
  private editing: HTMLElement | null = null;

  constructor(hint: string) {
    this.style.setAttribute(PICKER_STYLE, 'true');
    this.style.textContent = STYLE;
    (document.head ?? document.documentElement).append(this.style);
    this.hint.setAttribute(PICKER_HINT, 'true');
    this.hint.style.cssText = HINT_STYLE;
    this.hint.textContent = hint;
    (document.body ?? document.documentElement).append(this.hint);

    const options = { capture: true, signal: this.listening.signal };
    document.addEventListener('pointermove', ({ target }) => this.hover(textElementOf(target)), options);
    document.addEventListener('click', (event) => this.click(event), options);
    document.addEventListener('beforeinput', (event) => this.followUndo(event), options);
    document.addEventListener('input', (event) => isHistoryEvent(event) || noteTyping(), options);
    document.addEventListener('keydown', (event) => this.press(event), options);
    page.__velmorBrowserPickerCancel = () => this.cancel();
  }

  next(): Promise<unknown> {
    return new Promise((resolve) => this.waiting.push(resolve));
  }

  /** The element under inline editing stays editable. */
  cancel(): void {
    if (this.listening.signal.aborted) return;
    this.listening.abort();
    this.hover(null);
    this.style.remove();
    this.hint.remove();
    page.__velmorBrowserPickerCancel = undefined;
    if (page.__velmorBrowserPickerController === this) page.__velmorBrowserPickerController = undefined;
    this.answer(null);
  }

  private hover(element: Element | null): void {
    if (element === this.hovered) return;
    if (this.hovered) removeHover(this.hovered);
    element?.classList.add(HOVER_CLASS);
    this.hovered = element;
  }

  private click(event: MouseEvent): void {
    event.preventDefault();
    event.stopImmediatePropagation();
    const { editing } = this;
    // In the edited text the press has placed the caret, and nothing more is to happen.
    if (editing && isInlineEdited(editing) && event.target instanceof Node && editing.contains(event.target)) return;
    endInlineEditing();
    const text = textElementOf(event.target);
    if (text && storedElement(text)) {
      this.edit(text);
      placeCaret(text, event);
      return;
    }
    this.editing = null;
    const refusal = text && whyNotStored(text);
    this.answer({ kind: 'none', notInFile: refusal === NOT_IN_FILE, notCertain: refusal === NOT_CERTAIN });
  }

  private press(event: KeyboardEvent): void {
    if (event.isComposing) return;
    if (event.key === 'Escape') this.cancel();
    const isUndo = /^z$/i.test(event.key) && (event.ctrlKey || event.metaKey) && !event.shiftKey;
    const element = isUndo && undoStyle();
    if (!element) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    // The edit panel shows the former values.
    this.answer(snapshotOf(element));
  }

  private edit(element: HTMLElement): void {
    this.editing = element;
    beginInlineEdit(element);
    this.answer(snapshotOf(element));
  }

  /** The text may be one that was edited before, and has to be editable again for its change to be undone. */
  private followUndo(event: InputEvent): void {
    const { target } = event;
    if (!isHistoryEvent(event) || !isKnownText(target) || isInlineEdited(target)) return;
    endInlineEditing();
    if (storedElement(target)) this.edit(target);
  }

  private answer(selection: unknown): void {
    for (const resolve of this.waiting.splice(0)) resolve(selection);
  }
}

function textElementOf(target: EventTarget | null): HTMLElement | null {
  for (
    let element = target instanceof Element ? target : null;
    element?.parentElement;
    element = element.parentElement
  ) {
    // The parts of an SVG drawing are not HTML elements, but the content of its foreign objects is.
    if (!(element instanceof HTMLElement) || NEVER_PICKED.has(element.localName)) continue;
    // Text stays editable after the user has broken it into lines.
    const isLeaf = [...element.children].every(({ localName }) => localName === 'br');
    if (!(isLeaf || element.localName === 'button') || !element.textContent?.trim()) continue;
    const { width, height } = element.getBoundingClientRect();
    if (width > 0 && height > 0) return element;
  }
  return null;
}

interface KnownText extends HTMLElement {
  __velmorBrowserEditInputBound?: true;
}

function isKnownText(target: EventTarget | null): target is KnownText {
  return target instanceof HTMLElement && '__velmorBrowserEditInputBound' in target;
}

/** Of undo and redo. Its target is the text that will change, wherever the caret is. */
function isHistoryEvent(event: Event): boolean {
  return event instanceof InputEvent && event.inputType.startsWith('history');
}

function beginInlineEdit(element: KnownText): void {
  captureText(element);
  markInlineEdit(element);
  if (!isKnownText(element)) keepTypingFromPage(element);
  element.__velmorBrowserEditInputBound = true;
}

/** What the user has selected in the text stays selected. */
function placeCaret(element: HTMLElement, { clientX, clientY }: MouseEvent): void {
  const selection = getSelection();
  const isSelected =
    selection?.type === 'Range' && element.contains(selection.anchorNode) && element.contains(selection.focusNode);
  const focus = () => element.focus({ preventScroll: true });
  focus();
  if (!isSelected) {
    // A press on a button, or on a text that can't be selected, has placed no caret.
    const place = document.caretRangeFromPoint(clientX, clientY);
    if (place && element.contains(place.startContainer)) selection?.collapse(place.startContainer, place.startOffset);
    else selection?.collapse(element, element.childNodes.length);
  }
  // Again when the click is over.
  requestAnimationFrame(() => isInlineEdited(element) && focus());
}

/** The browser edits the text as usual, but the page's own shortcuts do not get the event. */
function keepTypingFromPage(element: HTMLElement): void {
  const intercept = (event: Event) => {
    if (!isInlineEdited(element)) {
      // Edit mode is off. The browser would drop the undo step without effect, and so keeps it for the next time.
      if (isHistoryEvent(event) && event.target === element && !element.isContentEditable) event.preventDefault();
      return;
    }
    if (KEY_EVENTS.includes(event.type)) event.stopImmediatePropagation();
    else event.stopPropagation();
    if (event instanceof InputEvent && event.type === 'beforeinput') {
      // A save has made the saved text the new base for undo.
      captureText(element);
      typePlainText(event);
    }
    if (event.type === 'input') {
      storeContent(element);
      noteChange();
    }
    if (event instanceof KeyboardEvent && event.key === ' ' && element.closest('button, summary')) typeSpace(event);
  };
  for (const type of [...KEY_EVENTS, ...TEXT_EVENTS]) element.addEventListener(type, intercept, true);
}

/**
 * The browser would put each new line into a `div`, which ends a `p` around it when the file is read again. It would also
 * keep bold type and the look of a pasted text as elements, and a text with elements can't be picked again.
 */
function typePlainText(event: InputEvent): void {
  const { inputType, data, dataTransfer } = event;
  const isPaste = inputType === 'insertFromPaste';
  const text = isPaste ? dataTransfer?.getData('text/plain') : data;
  const lines = inputType === 'insertParagraph' ? ['', ''] : (text ?? '').split(/\r?\n/);
  if (lines.length === 1 && !isPaste && !inputType.startsWith('format')) return;
  event.preventDefault();
  // Not `entries`, which some libraries of old pages replace.
  lines.forEach((line, index) => {
    if (index > 0) document.execCommand('insertLineBreak');
    if (line) document.execCommand('insertText', false, line);
  });
}

/** In a button, the space bar would click the button. */
function typeSpace(event: KeyboardEvent): void {
  if (event.isComposing) return;
  event.preventDefault();
  if (event.type === 'keydown') document.execCommand('insertText', false, ' ');
}
