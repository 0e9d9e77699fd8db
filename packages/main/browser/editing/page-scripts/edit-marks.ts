/*
The state of edit mode in the edited page. Each script is sent separately, so lasting state is stored on the window or
in the document.
*/

export const PICKER_STYLE = 'data-velmor-browser-picker-style';
export const PICKER_HINT = 'data-velmor-browser-picker-hint';
export const HOVER_CLASS = '__velmor_browser_pick_hover__';
const INLINE_EDIT = 'data-velmor-inline-edit';
/** Holds the "contenteditable" that the page's author gave an element, while edit mode needs the attribute. */
const OWN_EDITABLE = 'data-velmor-own-contenteditable';
export const FOREIGN_NODES = `[${PICKER_STYLE}], [${PICKER_HINT}], [data-velmor-host-node], #__ghost_cursor, #__velmor_floating_readonly__`;

/** An element's state before its first unsaved change of each kind. */
export interface EditUndoRecord {
  element: Element;
  textCaptured?: true;
  originalInnerHTML?: string;
  attributesCaptured?: true;
  /** Null for an attribute that was absent. */
  originalAttributes?: Map<string, string | null>;
  styleCaptured?: true;
  originalStyle?: string | null;
  replacementCaptured?: true;
  removalCaptured?: true;
  originalParent?: ParentNode | null;
  originalNextSibling?: ChildNode | null;
  replacementElement?: Element;
}

/** The file of the shown page. */
export interface EditedFile {
  /** In Base64, as it was read. */
  source: string;
  /** As the browser reads it, with the user's changes. */
  content: Document;
  /** The elements without the user's changes, in the file's order, and those of the content that were made of them. */
  copies: Map<Element, Element>;
  /** Of the file as it was last read or saved. */
  hash: string;
  /** Its counterparts of shown elements. */
  stored: WeakMap<Element, Element>;
  /**
   * Edited elements of the content that show no spaces and line breaks at their edges. The browser drops these when it
   * edits the text.
   */
  blocks: WeakSet<Element>;
}

/** The "style" attributes before the user chose a value for one property, in the page and in the file. */
export interface StyleStep {
  element: Element;
  property: string;
  shown: string | null;
  stored: string | null;
}

interface EditState {
  /** The user's steps in their order. Successive typing is one step here, and one or more in the browser's own undo. */
  __velmorBrowserEditSteps?: (StyleStep | 'typing')[];
  __velmorBrowserEditFile?: EditedFile;
  /** The number of changes that are not saved. */
  __velmorBrowserEditDirty?: number;
  __velmorBrowserEditUndo?: EditUndoRecord[];
  __velmorBrowserPickerController?: { next(): Promise<unknown>; cancel(): void };
  __velmorBrowserPickerCancel?: () => void;
}

export const page: Window & EditState = window;

/** Until the change is saved, the browser asks before the page is left, as for any text that would be lost. */
export function noteChange(): void {
  if (page.__velmorBrowserEditDirty === undefined) {
    page.addEventListener('beforeunload', (event) => page.__velmorBrowserEditDirty && event.preventDefault());
  }
  page.__velmorBrowserEditDirty = (page.__velmorBrowserEditDirty ?? 0) + 1;
}

export function undoRecordOf(element: Element): EditUndoRecord {
  page.__velmorBrowserEditUndo ??= [];
  const known = page.__velmorBrowserEditUndo.find((record) => record.element === element);
  if (known) return known;
  const record = { element };
  page.__velmorBrowserEditUndo.push(record);
  return record;
}

export function captureText(element: Element): void {
  const record = undoRecordOf(element);
  record.textCaptured = true;
  record.originalInnerHTML ??= element.innerHTML;
}

export function isInlineEdited(element: Element): boolean {
  return element.hasAttribute(INLINE_EDIT);
}

export function markInlineEdit(element: Element): void {
  setOrRemove(element, OWN_EDITABLE, element.getAttribute('contenteditable'));
  element.setAttribute('contenteditable', 'true');
  element.setAttribute(INLINE_EDIT, 'true');
}

export function unmarkInlineEdit(element: Element): void {
  if (!isInlineEdited(element)) return;
  setOrRemove(element, 'contenteditable', element.getAttribute(OWN_EDITABLE));
  element.removeAttribute(OWN_EDITABLE);
  element.removeAttribute(INLINE_EDIT);
}

export function endInlineEditing(root: ParentNode = document): void {
  for (const element of root.querySelectorAll(`[${INLINE_EDIT}]`)) unmarkInlineEdit(element);
}

export function removeHover(element: Element): void {
  if (!element.classList.contains(HOVER_CLASS)) return;
  element.classList.remove(HOVER_CLASS);
  // An empty attribute would end up in the file.
  if (element.classList.length === 0) element.removeAttribute('class');
}

/** A copy without the picker's and the host's own nodes. */
export function cleanClone(element: Element): Element {
  // A copy is of the same kind as its original.
  const clone = element.cloneNode(true) as Element;
  // One with "autoplay" would play although it is in no document, once more for every save.
  for (const media of clone.querySelectorAll('[autoplay]')) if (media instanceof HTMLMediaElement) media.pause();
  for (const node of clone.querySelectorAll(FOREIGN_NODES)) node.remove();
  for (const hovered of [clone, ...clone.querySelectorAll(`.${HOVER_CLASS}`)]) removeHover(hovered);
  return clone;
}

export function setOrRemove(element: Element, name: string, value: string | null): void {
  if (value === null) element.removeAttribute(name);
  else element.setAttribute(name, value);
}

export function restoreStyle(element: Element, value: string | null): void {
  // The browser writes changed styles to the attribute only when it is read, and would leave an empty one behind.
  element.getAttribute('style');
  setOrRemove(element, 'style', value);
}
