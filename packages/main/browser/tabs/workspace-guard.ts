import type { PageView, Preventable, Unsubscribe } from '@velmor/desktop-shell';
import type { Logger } from '../../core/base/host-logger.ts';
import type { BrowserTabRecord } from './browser-tab.ts';
import { fileOutside } from './local-file-check.ts';
import { loggedAddress } from './logged-address.ts';

interface GuardNeeds {
  directory: string | undefined;
  isUserActive(): boolean;
  /** Ends the agent's record of the console and the network, which it could read after it has left the page. */
  endRecords(): void;
  log: Logger;
}

/**
 * While the agent works in a tab, its page loads no local file from outside the workspace: a snapshot or a screenshot
 * would show it. The user may still lead the tab there; the agent's operations are then refused instead.
 */
export function confineToWorkspace(tab: BrowserTabRecord, page: PageView, needs: GuardNeeds): Unsubscribe[] {
  const isOutside = (url: string | null) => url !== null && fileOutside(needs.directory, url) !== null;
  // The page's own address changes a moment after a new document's first requests, so it cannot decide alone.
  let requestedUrl = page.url;
  const showsUsersFile = () => isOutside(requestedUrl) && (isOutside(page.url) || isOutside(tab.typedUrl));
  const check = (request: Preventable & { url: string }) => {
    if (!tab.confined || !isOutside(request.url) || showsUsersFile()) return;
    request.preventDefault();
    const facts = `tab=${tab.id} url=${loggedAddress(request.url)}`;
    needs.log.warn(`[BrowserViewManager] Refused a file outside the workspace ${facts}`);
  };
  return [
    page.on('will-navigate', (request) => {
      if (!needs.isUserActive() && !isOutside(tab.typedUrl)) check(request);
      if (!request.defaultPrevented) requestedUrl = request.url;
    }),
    page.on('will-load-file', check),
    page.on('did-navigate', ({ url }) => isOutside(url) && needs.endRecords()),
  ];
}
