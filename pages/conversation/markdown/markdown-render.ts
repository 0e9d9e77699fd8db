import { shallow } from 'zustand/vanilla/shallow';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { escapeHtml } from '../model/card-html.ts';
import { BlockPatcher } from './block-patcher.ts';
import { LazyLibrary } from './lazy-library.ts';
import { upgradeLocalFileLinks } from './local-file-links.ts';
import { loadLocalImage } from './local-pictures.ts';
import type { SettledText } from './rules/markdown-parser.ts';
import type { MarkdownRenderSettings } from './rules/render-settings.ts';

const parser = new LazyLibrary(() => import('./rules/markdown-parser.ts'));

/** The browser lays out this much text in a few frames. */
const LONG_TEXT_LENGTH = 20_000;

const patchers = new WeakMap<Element, BlockPatcher>();
const streams = new WeakMap<Element, { look: object; settled: SettledText }>();

/** Pictures whose file was asked for while their text was streaming. A missing one is not asked for with every token. */
const requestedPictures = new WeakSet<Element>();

/** Updates the root's content to the source, and starts the work that needs the host. */
export function renderMarkdownInto(root: Element, source: string, settings: MarkdownRenderSettings): void {
  const patcher = patchers.get(root) ?? new BlockPatcher(root);
  patchers.set(root, patcher);
  root.toggleAttribute('data-long-text', source.length > LONG_TEXT_LENGTH);
  patcher.write(blocksOf(source, settings, settledTextOf(root, source, settings)));

  if (settings.enableLocalFileLinks && !settings.streaming) void upgradeLocalFileLinks(root);
  for (const image of root.querySelectorAll<HTMLImageElement>('img[src^="file://" i]')) {
    if (settings.streaming && requestedPictures.has(image)) continue;
    requestedPictures.add(image);
    void loadLocalImage(image);
  }
}

/** None for the final render, which parses the whole text. */
function settledTextOf(root: Element, source: string, settings: MarkdownRenderSettings): SettledText | undefined {
  const { pendingLoads, ...look } = settings;
  if (!settings.streaming) return void streams.delete(root);
  const known = streams.get(root);
  if (known && shallow(known.look, look) && source.startsWith(known.settled.source)) return known.settled;
  const settled = { source: '', blocks: [] };
  streams.set(root, { look, settled });
  return settled;
}

function blocksOf(source: string, settings: MarkdownRenderSettings, settled?: SettledText): string[] {
  if (source === '') return [];
  try {
    const blocks = parser.get(settings.pendingLoads)?.renderBlocks(source, settings, settled);
    if (blocks) return blocks;
  } catch (error) {
    // An error here would unmount the whole page, each time the session is opened.
    rendererLogger.error('[markdown] render failed:', error);
  }
  return [`<span class="markdown-pending">${escapeHtml(source)}</span>`];
}
