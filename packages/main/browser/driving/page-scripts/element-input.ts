/* How the agent gives a value, a text or files to an element. */

type Field = HTMLElement & Partial<Pick<HTMLInputElement, 'type' | 'value' | 'select'>> & { editContext?: unknown };

/**
 * Chooses an option of a drop-down list, whose pop-up is no part of the page and takes no clicks. Gives the centre of
 * the list, "disabled", or null for any other element.
 */
export function chooseOption(option: HTMLOptionElement): { x: number; y: number } | 'disabled' | null {
  const list = option.localName === 'option' && option.isConnected && option.closest('select');
  if (!list || list.multiple || list.size > 1) return null;
  if (option.matches(':disabled') || list.matches(':disabled')) return 'disabled';
  // Losing the focus closes a pop-up that a click on the list has opened.
  if (list.matches(':focus')) list.blur();
  list.focus();
  if (!option.selected) {
    option.selected = true;
    tellChange(list, 'input', 'change');
  }
  const { x, y, width, height } = list.getBoundingClientRect();
  return { x: x + width / 2, y: y + height / 2 };
}

/** Gives null for an element that takes no files. */
export function fileField(element: HTMLInputElement): { disabled: boolean; multiple: boolean } | null {
  if (element.localName !== 'input' || element.type !== 'file') return null;
  return { disabled: element.matches(':disabled'), multiple: element.multiple };
}

/**
 * Focuses the element and selects its content. Gives how it takes text: "insert", "keys" for a part of a date or time,
 * "value" for a whole one, "editor" where the page itself has to select what it shows, or null when the text would be
 * lost or land in the field that had the focus before.
 */
export function focusAndSelect(element: HTMLElement, clear: boolean): 'insert' | 'keys' | 'value' | 'editor' | null {
  // The engine gives the keys to the frame whose text has the focus.
  const text = element.localName === 'iframe' && (element as HTMLIFrameElement).contentDocument?.body;
  if (text) {
    element.focus();
    text.focus();
    return text.matches(':read-write') ? 'editor' : null;
  }
  const before = focusedIn(document);
  element.focus();
  const field: Field | null = element.matches(':focus') ? element : focusedIn(document);
  if (!field || (field === before && !element.contains(field))) return null;
  if (!field.matches(':read-write') && !field.editContext) return field.role === 'spinbutton' ? 'keys' : null;
  if (/^(date|time|datetime-local|month|week)$/.test(field.type ?? '')) return 'value';
  // List items and the elements of some editors have a value too. Many editors read the keys from a text area that nobody
  // sees, and keep the text elsewhere. In others, the document holds only the lines in view.
  if (!field.matches('input, textarea') || (field.localName === 'textarea' && !isSeen(field))) return 'editor';
  if (clear) {
    setValue(field, '');
    tellChange(field, 'input');
  }
  field.select?.();
  return 'insert';
}

/**
 * Gives the focused date or time field a value, which the engine would not insert as text. Gives null, or an example when
 * the field does not take the value and keeps its own.
 */
export function setDate(_element: Element, text: string): string | null {
  const field = focusedIn(document);
  if (!field) return null;
  const before = field.value;
  setValue(field, text);
  if (text !== '' && field.value === '') {
    setValue(field, before);
    const examples = new Map([
      ['date', '2026-03-07'],
      ['time', '14:30'],
      ['month', '2026-03'],
      ['week', '2026-W10'],
    ]);
    return examples.get(field.type ?? '') ?? '2026-03-07T14:30';
  }
  tellChange(field, 'input', 'change');
  return null;
}

export function hasSelectedText(): boolean {
  const root = focusedIn(document)?.getRootNode() as Document | undefined;
  return String(root?.getSelection() ?? '').trim() !== '';
}

/**
 * Pastes a text into the focused editor: code editors would indent and complete what is typed, and some others lose the
 * line breaks in it. Gives false when nothing was pasted, as for a single line outside code editors.
 */
export function paste(_element: Element, text: string): boolean {
  const field = focusedIn(document);
  const isCodeEditor = field?.localName === 'textarea' || field?.editContext;
  if (!field || (!isCodeEditor && !text.includes('\n'))) return false;
  const dataTransfer = new DataTransfer();
  dataTransfer.setData('text/plain', text);
  const options = { bubbles: true, cancelable: true, composed: true };
  if (!field.dispatchEvent(new ClipboardEvent('paste', { clipboardData: dataTransfer, ...options }))) return true;
  // The rest is the browser's part. It can't wait: some editors now have the focus in an element of their own, from which
  // they take the text when this script has ended.
  const target = focusedIn(document) ?? field;
  const input = new InputEvent('beforeinput', { inputType: 'insertFromPaste', dataTransfer, ...options });
  return !target.dispatchEvent(input) || target.ownerDocument.execCommand('insertText', false, text);
}

/** Looks for the focused element also in shadow trees and in the site's own frames. */
function focusedIn({ activeElement }: DocumentOrShadowRoot): Field | null {
  const element = activeElement as (Field & Partial<Pick<HTMLIFrameElement, 'contentDocument'>>) | null;
  const inner = element?.shadowRoot ?? element?.contentDocument;
  return (inner && focusedIn(inner)) || element;
}

function isSeen(field: Field): boolean {
  const { x, y, width, height } = field.getBoundingClientRect();
  if (Math.min(width, height) <= 10 || !field.checkVisibility({ opacityProperty: true })) return false;
  const root = field.getRootNode() as Document | ShadowRoot;
  return root.elementsFromPoint(x + width / 2, y + height / 2).includes(field);
}

/** Calls the prototype's setter: frameworks replace the element's own setter to recognise the user's changes. */
function setValue(field: Field, value: string | undefined): void {
  Reflect.set(Object.getPrototypeOf(field), 'value', value, field);
}

function tellChange(field: Element, ...types: string[]): void {
  for (const type of types) field.dispatchEvent(new Event(type, { bubbles: true }));
}
