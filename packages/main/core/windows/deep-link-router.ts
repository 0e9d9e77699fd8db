import type { DeepLink } from '@velmor/shared/actions/window';
import type { PageAddressing } from '../channel/page-addressing.ts';
import type { MainWindow } from './main-window.ts';

const SCHEME = 'velmor:';

/** Takes the links with which other programs open this one, and keeps them until the main window can show them. */
export class DeepLinkRouter {
  private ready = false;
  private queue: DeepLink[] = [];

  constructor(private readonly deliver: (link: DeepLink) => void) {}

  /** Returns whether the text was a link for this program. */
  handleUrl(text: string): boolean {
    const link = parseDeepLink(text);
    if (!link) return false;
    if (this.ready) this.deliver(link);
    else this.queue.push(link);
    return true;
  }

  /** Takes the first link among the arguments of a start of the program. */
  handleArgv(argv: readonly string[]): boolean {
    const text = argv.find((argument) => argument.startsWith(`${SCHEME}//`));
    return text !== undefined && this.handleUrl(text);
  }

  /** Start-up is complete: delivers the queued links in order, and later ones at once. */
  setReady(): void {
    this.ready = true;
    const waiting = this.queue;
    this.queue = [];
    for (const link of waiting) this.deliver(link);
  }
}

export function parseDeepLink(text: string): DeepLink | null {
  if (!URL.canParse(text)) return null;
  const url = new URL(text);
  if (url.protocol !== SCHEME) return null;
  // "velmor://open" has its word in the host's place, "velmor:///open" in the path's.
  const path = url.pathname === '' || url.pathname === '/' ? `/${url.host}` : url.pathname;
  if (path.replace(/\/+$/, '') !== '/open') return null;
  return { url: url.href, path: '/open', query: Object.fromEntries(url.searchParams) };
}

/** Shows the main window and passes the link to its page, which may have to load first. */
export function showDeepLink(link: DeepLink, mainWindow: MainWindow, pages: PageAddressing): void {
  const { page } = mainWindow.bringForward();
  const send = () => pages.sendToMainWindow('deep-link', link);
  if (page.isLive() && !page.isLoading()) {
    send();
    return;
  }
  const stopWaiting = page.on('load-finished', () => {
    stopWaiting();
    send();
  });
}
