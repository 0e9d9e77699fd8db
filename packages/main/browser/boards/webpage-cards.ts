/*
 * Turns a request to put a web page on a board into two canvas elements, a rectangle and the label
 * bound to it. The request is first reduced to a target, either an http(s) address or a workspace
 * path to an HTML file. That target then decides the card's link and the title used when none is
 * given.
 */
import type { BoardOperation } from '@velmor/shared/actions/board';
import { type CanvasElement, HTML_CARD_LINK, type WebpageTarget } from '@velmor/shared/board-document';
import { trimmedText } from '../../core/base/json-texts.ts';
import { createBoardElement } from './board-document.ts';
import { bindLabel, type Size } from './text-layout.ts';

const LABEL_INSET = 24;

export function parseWebpageTarget(operation: BoardOperation): WebpageTarget {
  const [url, path] = [trimmedText(operation.url), trimmedText(operation.path)];
  // Equal booleans mean both or neither: two filled values give true === true, two empty ones
  // false === false.
  if (Boolean(url) === Boolean(path)) throw new Error('add_webpage requires exactly one of url or path');
  if (path) {
    assertWorkspaceHtml('webpage', path);
    return { type: 'html', path };
  }
  if (!/^https?:$/.test(URL.parse(url)?.protocol ?? '')) {
    throw new Error('webpage url must be a valid http or https URL');
  }
  return { type: 'url', url };
}

export function assertWorkspaceHtml(subject: 'webpage' | 'prototype', path: string): void {
  // Looks at the text of the path alone. `..` counts as a whole segment, so `a/../b.html` fails
  // while `a..b.html` passes.
  if (/^(?:\/|[a-z]:[\\/]|\\\\)/i.test(path) || path.split(/[\\/]/).includes('..')) {
    throw new Error(`${subject} path must stay relative to the workspace`);
  }
  if (!/\.html?$/i.test(path)) throw new Error(`${subject} path must point to an HTML file`);
}

export function createWebpageCard(
  id: string,
  target: WebpageTarget,
  title: string,
  { x, y, width, height }: Size & { x: number; y: number },
): [card: CanvasElement, label: CanvasElement] {
  const link = target.type === 'url' ? target.url : HTML_CARD_LINK + encodeURIComponent(id);
  const common = () => ({ link, customData: { velmorWebpageId: id }, roughness: 0 });
  const card = {
    ...createBoardElement(id, 'rectangle', x, y),
    ...common(),
    width,
    height,
    backgroundColor: '#e7f5ff',
    strokeColor: '#1971c2',
    roundness: { type: 3 },
  };
  // The card must exist by now, because `bindLabel` also enters the label in the card's
  // `boundElements`. The values after the spread replace its centred place and measured size.
  const label = {
    ...bindLabel(card, title || nameOf(target), 20),
    ...common(),
    x: x + LABEL_INSET,
    y: y + LABEL_INSET,
    width: width - 2 * LABEL_INSET,
    height: 48,
    strokeColor: '#1864ab',
  };
  return [card, label];
}

function nameOf(target: WebpageTarget): string {
  return target.type === 'url' ? new URL(target.url).hostname : target.path.split(/[\\/]/).at(-1) || target.path;
}
