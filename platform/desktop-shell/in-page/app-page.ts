/*
 * Takes the page's link to the host and hands it to one installer after another, for keys, links,
 * boxes, dragging, menu bar and views. At the end the link is wrapped in a port for the bridge.
 * Without a link, nothing is installed.
 */
import type { PagePort } from '../page-contract.ts';
import { HostLink } from './host-link.ts';
import { installMenuBar } from './menu-bar.ts';
import { hideBrowser } from './no-browser.ts';
import { createPagePort } from './page-port.ts';
import { installSchemes } from './schemes.ts';
import { installViews } from './views/view-elements.ts';
import {
  dragByRegions,
  offerKeysToHost,
  openLinksOutside,
  reportColourScheme,
  reportLanguage,
  showBoxesInShell,
  stayOnDocument,
} from './window-rules.ts';

/** Runs in every app page, at every load, before the page's own scripts. */
export function start(
  settings: { pageId: number; embeddedViews: boolean },
  bridge: (port: PagePort) => void,
): HostLink | null {
  const link = HostLink.take(settings.pageId);
  if (!link) return null;
  offerKeysToHost(link);
  hideBrowser();
  stayOnDocument();
  openLinksOutside(link);
  showBoxesInShell(link);
  dragByRegions(link);
  reportLanguage(link);
  reportColourScheme(link);
  installSchemes(link);
  installMenuBar(link);
  installViews(link, settings.embeddedViews);
  // Comes last, so the bridge starts in a page whose installers have all run.
  bridge(createPagePort(link));
  return link;
}
