/*
 * Draws a message box or a file chooser from the content that the window was started with. Escape
 * is handled here for both kinds, and each kind then has its own drawing. A message box only
 * reports to the host, over the link, which button was pressed and how high it is; the host
 * resizes or closes the window.
 */
import type { ChooserContent, MessageContent } from '../dialogs/dialog-calls.ts';
import dialogStyle from './dialog.css?raw';
import { draw, styleSheet } from './draw.ts';
import { FileChooser } from './file-chooser.ts';
import { HostLink } from './host-link.ts';
import { icon } from './icons.ts';
import look from './look.css?raw';
import { hideBrowser } from './no-browser.ts';

/** Draws a dialog into the empty document of its window. */
export function start(settings: {
  pageId: number;
  title: string;
  content: MessageContent | ChooserContent;
}): HostLink | null {
  const link = HostLink.take(settings.pageId);
  if (!link) return null;
  const { title, content } = settings;
  hideBrowser();
  addEventListener('keydown', ({ key, isComposing }) => {
    // During composition, Escape belongs to the input method and must not cancel the dialog.
    if (key === 'Escape' && !isComposing) link.tell('cancelDialog', null);
  });
  // Drawing needs the document's body, which is there once the document has been parsed.
  addEventListener('DOMContentLoaded', () => {
    document.title = title;
    document.adoptedStyleSheets = [styleSheet(look, dialogStyle)];
    if (content.type === 'message') drawMessageBox(content, link);
    else void new FileChooser(content, link).show();
  });
  return link;
}

function drawMessageBox(content: MessageContent, link: HostLink): void {
  const { kind, message, detail, input, buttons, defaultButton, cancelButton } = content;
  // Made for every box but added only when a text is asked for. Otherwise its empty value is what
  // goes along with the pressed button.
  const field = draw('input', { className: 'field', ariaLabel: detail || message, value: input ?? '' });
  field.addEventListener('keydown', ({ key, isComposing }) => key === 'Enter' && !isComposing && main?.click());
  const drawn = buttons.map((label, index) => {
    const className = index === defaultButton ? 'button main' : 'button';
    // The index is the position in the caller's list, so it stays right when the buttons are
    // reordered below.
    return draw('button', { className, onclick: () => link.tell('pressButton', { index, input: field.value }) }, label);
  });
  // Taken before the reordering, after which the same index could point to another button.
  const main = drawn[defaultButton];
  // An offered action comes last. A default that cancels keeps its place.
  if (defaultButton !== cancelButton) drawn.push(...drawn.splice(defaultButton, 1));
  const box = draw(
    'div',
    { className: 'message-box', role: 'alertdialog', ariaLabel: message },
    icon(kind),
    draw('div', { className: 'text' }, draw('h1', {}, message), detail !== '' && draw('p', {}, detail)),
    input !== null && field,
    draw('div', { className: 'actions' }, ...drawn),
  );
  document.body.append(box);
  if (input === null) main?.focus();
  else field.select();
  // Observed and not measured once: the window may not have its width yet.
  new ResizeObserver(() => link.tell('fitDialog', box.offsetHeight)).observe(box);
}
