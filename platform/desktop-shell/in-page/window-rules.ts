import type { HostLink } from './host-link.ts';
import { afterPage } from './no-browser.ts';

const MODIFIER_KEYS = ['Control', 'Meta', 'Shift', 'Alt'];
/** Where a view has failed, only its controls are left. */
const SHOWN_VIEW = 'page-view:not([inert]), [data-view-controls]';
/** A press that moves less than this is a click. */
const DRAG_THRESHOLD_PX = 4;

/** The window stays on its document, and closes only when the host allows it. */
export function stayOnDocument(): void {
  let reloading = false;
  navigation.addEventListener('navigate', (event) => {
    if (event.destination.sameDocument || event.downloadRequest !== null) return;
    if (event.navigationType === 'reload') reloading = true;
    else event.preventDefault();
  });
  // The host answers the browser's question, and so learns of the close button.
  addEventListener('beforeunload', (event) => reloading || event.preventDefault());
}

/** Requests for a new window are sent to the host, which opens the address in the system's browser. */
export function openLinksOutside(link: HostLink): void {
  window.open = (url) => {
    if (url) link.tell('openLink', String(url));
    return null;
  };
  const follow = (event: MouseEvent) => {
    const anchor = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
    if (event.defaultPrevented || event.button > 1 || !anchor?.href || anchor.hasAttribute('download')) return;
    if (anchor.target !== '_blank' && event.button === 0 && !event.ctrlKey && !event.metaKey && !event.shiftKey) return;
    event.preventDefault();
    if (anchor.origin !== location.origin) link.tell('openLink', anchor.href);
  };
  afterPage('click', follow);
  afterPage('auxclick', follow);
}

/** The host sees shortcuts before the page does. Plain typing never waits for it. */
export function offerKeysToHost(link: HostLink): void {
  const offer = (event: KeyboardEvent) => {
    const { key, ctrlKey: control, metaKey: meta, altKey: alt, shiftKey: shift } = event;
    if (!event.isTrusted || !(control || meta) || MODIFIER_KEYS.includes(key)) return;
    const target = event.target instanceof Element ? event.target : null;
    const ownShortcuts = target?.closest('[data-own-shortcuts]')?.getAttribute('data-own-shortcuts');
    if (ownShortcuts?.split(' ').includes(key.toLowerCase())) return;
    const inView = Boolean(target?.closest(SHOWN_VIEW));
    const viewShown = [...document.querySelectorAll(SHOWN_VIEW)].some((element) => element.checkVisibility());
    if (!link.askBlocking('offerKey', { key, control, meta, alt, shift, inView, viewShown })) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  addEventListener('keydown', offer, true);
}

/** The browser would show its own box, with the page's address as the title. */
export function showBoxesInShell(link: HostLink): void {
  window.confirm = (text = '') => link.askBlocking('showBox', { kind: 'confirm', text: String(text) });
  window.alert = (text = '') => void link.askBlocking('showBox', { kind: 'alert', text: String(text) });
}

/** The shell's dialogs use the language of the page. */
export function reportLanguage(link: HostLink): void {
  const report = () => link.tell('noteLanguage', document.documentElement.lang);
  addEventListener('DOMContentLoaded', () => {
    new MutationObserver(report).observe(document.documentElement, { attributeFilter: ['lang'] });
    report();
  });
}

/** Lets the shell restore the chosen theme when something else has changed it. */
export function reportColourScheme(link: HostLink): void {
  matchMedia('(prefers-color-scheme: dark)').addEventListener('change', () => link.tell('noteColourScheme', null));
}

/** Parts of the page with the style "app-region: drag" move the window, as a title bar does. */
export function dragByRegions(link: HostLink): void {
  addEventListener('pointerdown', (press) => {
    if (press.button !== 0 || regionOf(press.target) !== 'drag') return;
    const origin = { x: screenX, y: screenY };
    const released = new AbortController();
    let dragging = false;
    const move = (event: PointerEvent) => {
      const x = event.screenX - press.screenX;
      const y = event.screenY - press.screenY;
      dragging ||= Math.hypot(x, y) > DRAG_THRESHOLD_PX;
      if (dragging) link.tell('moveWindow', { x: Math.round(origin.x + x), y: Math.round(origin.y + y) });
    };
    const { signal } = released;
    addEventListener('pointermove', move, { signal });
    addEventListener('selectstart', (event) => event.preventDefault(), { signal });
    for (const type of ['pointerup', 'pointercancel']) addEventListener(type, () => released.abort(), { signal });
  });
}

function regionOf(target: EventTarget | null): string {
  if (!(target instanceof Element)) return 'none';
  const region = getComputedStyle(target).getPropertyValue('app-region');
  return region === 'none' ? regionOf(target.parentElement) : region;
}
