import { shallow } from 'zustand/vanilla/shallow';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { escapeHtml } from '../model/card-html.ts';
import { BlockPatcher } from './block-patcher.ts';
import { cancelInsertion, continueWhenIdle, GradualInsertion, type UnrenderedBlock } from './gradual-insertion.ts';
import { LazyLibrary } from './lazy-library.ts';
import { upgradeLocalFileLinks } from './local-file-links.ts';
import { loadLocalImage } from './local-pictures.ts';
import type { SettledText } from './rules/markdown-parser.ts';
import type { MarkdownRenderSettings } from './rules/render-settings.ts';

const parser = new LazyLibrary(() => import('./rules/markdown-parser.ts'));

/** The browser lays out this much text in a few frames. */
const LONG_TEXT_LENGTH = 20_000;

/** The typesetter's numbers and their counters: those on the screen, and those for screen readers. */
const EQUATION_NUMBERS = [
  ['.eqn-num', 'katexEqnNo'],
  ['.mml-eqn-num', 'mmlEqnNo'],
] as const;

const patchers = new WeakMap<Element, BlockPatcher>();
const streams = new WeakMap<Element, { look: object; settled: SettledText }>();

/** Pictures whose file was asked for while their text was streaming. A missing one is not asked for with every token. */
const requestedPictures = new WeakSet<Element>();

/**
 * Updates the root's content to the source, and starts the work that needs the host.
 *
 * A long text that doesn't stream is written in slices: what needs all of it must call `finishInsertion` first.
 * @param onCompleted Called when the rest of such a text has been written.
 */
export function renderMarkdownInto(
  root: Element,
  source: string,
  settings: MarkdownRenderSettings,
  onCompleted: () => void,
): void {
  const patcher = patchers.get(root) ?? new BlockPatcher(root);
  patchers.set(root, patcher);
  const isLong = source.length > LONG_TEXT_LENGTH;
  root.toggleAttribute('data-long-text', isLong);
  cancelInsertion(root);

  const blocks = isLong && !settings.streaming ? unrenderedBlocksOf(source, settings) : undefined;
  if (blocks) {
    const insertion = new GradualInsertion(patcher, blocks);
    const complete = () => {
      numberEquations(root);
      askHost(root, settings, true);
      onCompleted();
    };
    if (!insertion.isFinished) continueWhenIdle(root, insertion, complete);
  } else {
    patcher.write(blocksOf(source, settings, settledTextOf(root, source, settings)));
  }
  numberEquations(root);
  askHost(root, settings, settings.streaming);
}

/**
 * The typesetter numbers equations with CSS counters of the whole page. These begin again in every element with
 * containment, such as the message list and each block of a long text. So every equation gets its own start.
 *
 * A chat answer with tool calls is one text in several views, which are numbered together.
 */
function numberEquations(root: Element): void {
  const text = root.closest('[data-divided-text]') ?? root;
  for (const [selector, counter] of EQUATION_NUMBERS) {
    for (const [index, number] of text.querySelectorAll(selector).entries()) {
      number.setAttribute('style', `counter-reset: ${counter} ${index}`);
    }
  }
}

/** Finds local files and loads local pictures. */
function askHost(root: Element, settings: MarkdownRenderSettings, onlyNewPictures: boolean): void {
  if (settings.enableLocalFileLinks && !settings.streaming) void upgradeLocalFileLinks(root);
  for (const image of root.querySelectorAll<HTMLImageElement>('img[src^="file://" i]')) {
    if (onlyNewPictures && requestedPictures.has(image)) continue;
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
    reportFailure(error);
  }
  return [plainText(source)];
}

/** Undefined while the parser loads, and when it fails. */
function unrenderedBlocksOf(source: string, settings: MarkdownRenderSettings): UnrenderedBlock[] | undefined {
  try {
    const blocks = parser.get(settings.pendingLoads)?.unrenderedBlocks(source, settings);
    return blocks?.map(({ text, isHeading, render }) => ({
      isHeading,
      render: () => {
        try {
          return render();
        } catch (error) {
          reportFailure(error);
          return plainText(text);
        }
      },
    }));
  } catch (error) {
    reportFailure(error);
    return undefined;
  }
}

/** An error that is thrown on would unmount the whole page, each time the session is opened. */
function reportFailure(error: unknown): void {
  rendererLogger.error('[markdown] render failed:', error);
}

function plainText(source: string): string {
  return `<span class="markdown-pending">${escapeHtml(source)}</span>`;
}
