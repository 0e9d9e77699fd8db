import DOMPurify from 'dompurify';

const EMBEDDED = /^data:/i;
const SETTINGS = {
  RETURN_DOM_FRAGMENT: true,
  // The text boxes of a Word document are HTML inside an SVG.
  ADD_TAGS: ['foreignObject'],
  HTML_INTEGRATION_POINTS: { foreignobject: true },
  FORBID_TAGS: ['form', 'input', 'button', 'select', 'textarea', 'audio', 'video', 'source', 'track', 'area'],
  FORBID_ATTR: ['srcset', 'background', 'data-link'],
} satisfies Parameters<typeof DOMPurify.sanitize>[1];

/** The body of a page, with the styles of its head. Its document is inert: nothing in it loads or runs. */
export function parseForeignHtml(html: string): HTMLElement {
  const { head, body } = new DOMParser().parseFromString(html, 'text/html');
  body.prepend(...head.querySelectorAll('style'));
  return body;
}

/**
 * A copy without scripts and forms, and without pictures that would have to be fetched. A link keeps its address in
 * "data-link", where the browser does not act on it. Styles stay, so the copy belongs in a `DocumentFrame`.
 */
export function sanitizedCopy(root: Element): DocumentFragment {
  const copy = DOMPurify.sanitize(root, SETTINGS) ?? new DocumentFragment();
  for (const link of copy.querySelectorAll('a')) {
    const address = takeAddress(link);
    if (!address) continue;
    link.dataset.link = address;
    link.role = 'link';
    link.tabIndex = 0;
  }
  for (const picture of copy.querySelectorAll('img, image')) {
    const address = takeAddress(picture);
    if (EMBEDDED.test(address)) picture.setAttribute(picture.localName === 'img' ? 'src' : 'href', address);
  }
  return copy;
}

/** Removes the address of a link or picture, in HTML or SVG, and returns it. */
export function takeAddress(element: Element): string {
  const names = ['src', 'href', 'xlink:href'];
  const address = names.map((name) => element.getAttribute(name)).find(Boolean) ?? '';
  for (const name of names) element.removeAttribute(name);
  return address;
}
