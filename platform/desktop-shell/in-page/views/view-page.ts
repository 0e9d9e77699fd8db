/* The functions that the shell calls in the foreign page of a view. */

/** How long a frame in another process may take to pass the focus on. */
const FOCUS_WAIT_MS = 3000;
const FOCUS_LOOK_MS = 20;
/** A page can set a title of millions of characters, with which it would block the window that shows it. */
const MAX_TITLE_LENGTH = 1000;

export function cursorAt(x: number, y: number): string {
  const element = document.elementFromPoint(x, y);
  if (!element) return 'default';
  // Only the keyword at the end: a cursor's own picture would be loaded by the app's page.
  const cursor = /[a-z-]+$/.exec(getComputedStyle(element).cursor)?.[0] ?? 'auto';
  if (cursor !== 'auto') return cursor;
  return element.matches(':read-write') ? 'text' : 'default';
}

export function contentType(): string {
  return document.contentType;
}

/** After a Tab: whether it has moved the focus past the page's last or first element. */
export async function hasFocusLeft(): Promise<boolean> {
  const deadline = Date.now() + FOCUS_WAIT_MS;
  while (document.activeElement instanceof HTMLIFrameElement && Date.now() < deadline) {
    await new Promise((resolve) => setTimeout(resolve, FOCUS_LOOK_MS));
  }
  const focused = document.activeElement;
  return focused === null || (focused === document.body && !document.body.isContentEditable);
}

/** Waits until the beginning of the document's title is another than `known`. Without one, its address is the title. */
export function nextTitle(known: string): Promise<string> {
  return new Promise((resolve) => {
    const look = () => {
      const title = (document.title || titleFromAddress()).slice(0, MAX_TITLE_LENGTH);
      if (title === known) return;
      changes.disconnect();
      resolve(title);
    };
    const changes = new MutationObserver(look);
    changes.observe(document.head ?? document, { subtree: true, childList: true, characterData: true });
    look();
  });
}

/** As browsers name a picture, a PDF or the answer of an API. */
function titleFromAddress(): string {
  const { protocol, host, pathname } = location;
  if (protocol === 'about:') return '';
  if (protocol !== 'file:') return host + pathname;
  const name = pathname.slice(pathname.lastIndexOf('/') + 1);
  try {
    return decodeURIComponent(name);
  } catch {
    // The name is not in UTF-8.
    return name;
  }
}
