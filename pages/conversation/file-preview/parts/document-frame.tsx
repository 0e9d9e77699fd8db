import { useEffect, useEffectEvent, useLayoutEffect, useState } from 'react';
import { colorOf } from '../../../shell/base/theme-tokens.ts';
import { openForeignLink } from '../../../shell/kit/external-link.tsx';
import { sanitizedCopy } from '../formats/foreign-html.ts';
import { MARGIN_PX } from './zoom-area.tsx';

const POLICY = "default-src 'none'; style-src 'unsafe-inline'; img-src data:; font-src data:";

/** The scroll bars look like those of `page.css`, which does not apply in a frame. */
const BASE_STYLES = `
  html { color: ${colorOf('paper-ink', false)}; }
  ::-webkit-scrollbar { width: 8px; height: 8px; }
  ::-webkit-scrollbar-corner { background: transparent; }
  ::-webkit-scrollbar-thumb { border: 2px solid transparent; border-radius: 4px; background-clip: padding-box; }
  :hover::-webkit-scrollbar-thumb { background-color: ${colorOf('control', false)}; }
  body { margin: 0; }
  [data-link] { cursor: pointer; }`;

/** Sheets of paper, one below the other, on the ground of a `ZoomArea`. */
export const PAGED_STYLES = `
  html { padding: ${MARGIN_PX}px 0; }
  body { width: fit-content; margin: 0 auto; }`;

/** Running text that takes the pane's width. */
export const FLOWING_STYLES = `
  html { background: ${colorOf('paper', false)}; }
  body { max-width: 52em; margin: 0 auto; padding: 16px 20px; overflow-wrap: anywhere;
    font: 14px / 1.75 "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif; }
  h1, h2, h3 { line-height: 1.4; }
  img, svg { max-width: 100%; height: auto; }
  pre { white-space: pre-wrap; }
  [data-link] { color: ${colorOf('accent-ink', false)}; }`;

interface DocumentFrameProps {
  title: string;
  /** Foreign content; the frame shows a sanitised copy. */
  content: Element;
  styles: string;
  scale?: number;
  /** New content is a new version of the same text, and the reader stays at its place. */
  keepsPlace?: boolean;
  /** For a link that is neither a web or mail address nor a place in this content. */
  onRelativeLink?(address: string): void;
}

/**
 * Shows foreign HTML. The page around it holds the bridge to the host, so besides the sanitiser the frame's sandbox
 * forbids scripts and its policy forbids requests.
 */
export function DocumentFrame(props: DocumentFrameProps) {
  const { title, content, styles, scale = 1, keepsPlace = false, onRelativeLink } = props;
  const [frame, setFrame] = useState<HTMLIFrameElement>();
  const inner = frame?.contentDocument;

  useLayoutEffect(() => {
    inner?.body.replaceChildren(sanitizedCopy(content));
    if (!keepsPlace) inner?.documentElement.scrollTo(0, 0);
  }, [inner, content, keepsPlace]);

  useLayoutEffect(() => {
    inner?.body.style.setProperty('zoom', String(scale));
  }, [inner, scale]);

  const follow = useEffectEvent((event: Event) => {
    // Events of a frame's document have elements of that frame as their targets.
    const address = (event.target as Element).closest('[data-link]')?.getAttribute('data-link');
    if (!address) return;
    if (address.startsWith('#')) inner?.getElementById(address.slice(1))?.scrollIntoView();
    else if (/^(?:https?|mailto):/i.test(address)) openForeignLink(address);
    else onRelativeLink?.(address);
  });

  useEffect(() => {
    if (!frame || !inner) return;
    const listening = new AbortController();
    const { signal } = listening;
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key === 'Enter') follow(event);
      // The page's shortcuts, and its guard against the browser's own, do not see the frame's events.
      if (!frame.dispatchEvent(new KeyboardEvent('keydown', event))) event.preventDefault();
    };
    inner.addEventListener('click', (event) => follow(event), { signal });
    // Open menus close at a press anywhere in the page.
    inner.addEventListener('pointerdown', (event) => frame.dispatchEvent(new PointerEvent(event.type, event)), {
      signal,
    });
    inner.addEventListener('keydown', onKeyDown, { signal });
    // The browser would show its own menu, and open a file that is dropped here.
    for (const type of ['contextmenu', 'dragover', 'drop']) {
      inner.addEventListener(type, (event) => event.preventDefault(), { signal });
    }
    return () => listening.abort();
  }, [frame, inner]);

  return (
    <iframe
      title={title}
      sandbox="allow-same-origin"
      srcDoc={`<!doctype html><meta http-equiv="Content-Security-Policy" content="${POLICY}"><style>${BASE_STYLES}${styles}</style>`}
      onLoad={(event) => setFrame(event.currentTarget)}
      // A frame whose colour scheme differs from its document's would not be transparent.
      className="scheme-light block size-full"
    />
  );
}
