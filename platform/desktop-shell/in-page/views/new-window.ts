/* How a frame goes in its own tab to what it has asked for in a new window. */
import type { OpenerFrame } from '../../shell.ts';
import { FORM_EVENT } from '../../views/view-calls.ts';

interface SentForm {
  charset: string;
  fields: Iterable<readonly [name: string, value: FormDataEntryValue | null]>;
}

/** The form that is being sent now. Pages also read the data of forms for other reasons. */
let sending: EventTarget | null = null;
/** What the last form has sent. */
let sent: SentForm | undefined;

export function followForms(signal: AbortSignal): void {
  const options = { capture: true, signal };
  const follow = (place: EventTarget) => {
    for (const type of ['submit', FORM_EVENT, 'formdata']) place.addEventListener(type, noteForm, options);
  };
  follow(window);
  // The events of a form do not leave its component.
  const followPlace = (event: Event) => {
    const [place] = event.composedPath();
    if (place instanceof Node) follow(place.getRootNode());
  };
  addEventListener('click', followPlace, options);
}

function noteForm(event: Event): void {
  const { target: form } = event;
  if (event instanceof FormDataEvent) {
    if (form !== sending || !(form instanceof HTMLFormElement)) return;
    sent = { charset: form.getAttribute('accept-charset') || document.characterSet, fields: event.formData };
  } else {
    sending = form;
    setTimeout(() => (sending = null));
  }
}

/** Called by the host, which has another view load what this frame has asked for. */
export function opener(): Pick<OpenerFrame, 'address' | 'form'> {
  const address = origin === 'null' ? 'about:blank' : location.origin === origin ? location.href : `${origin}/`;
  const fields = Array.from(
    sent?.fields ?? [],
    ([name, value]) => [name, typeof value === 'string' ? value : null] as const,
  );
  return { address, form: sent && { charset: sent.charset, fields } };
}

/** Called by the host. Gives false when the browser does not let this frame replace the page. */
export function leadTo({ url, hasReferrer, enctype, form: data = sent }: Destination): boolean {
  // Without an address, this only tells whether the frame may.
  if (!open('', '_top')) return false;
  if (!enctype) {
    // The page neither hears a click outside its document nor keeps anything of it.
    const rel = hasReferrer ? '' : 'noreferrer';
    Object.assign(document.createElement('a'), { href: url, target: '_top', rel }).click();
    return true;
  }
  const root = document.documentElement;
  const meta = Object.assign(document.createElement('meta'), { name: 'referrer', content: 'no-referrer' });
  if (!hasReferrer) root.append(meta);
  const form = document.createElement('form');
  Object.assign(form, { method: 'post', action: url, target: '_top', enctype, acceptCharset: data?.charset });
  const fill = (event: FormDataEvent) => {
    event.stopImmediatePropagation();
    for (const [name, value] of data?.fields ?? []) event.formData.append(name, value ?? new File([], ''));
  };
  addEventListener('formdata', fill, { capture: true, once: true });
  root.append(form);
  form.submit();
  form.remove();
  return true;
}

interface Destination extends Omit<OpenerFrame, 'address' | 'form'> {
  url: string;
  form?: SentForm;
}
