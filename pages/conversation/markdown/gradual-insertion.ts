import type { BlockPatcher } from './block-patcher.ts';

/** The browser needs as long again for the layout. Together, the page answers the user within 50 ms. */
const SLICE_MS = 15;
/** A page that is never idle still writes a slice this often. */
const IDLE_TIMEOUT_MS = 100;
/** So much HTML fills more than one window from each end of the text, and is laid out in one frame. */
const FIRST_CHARACTERS = 60_000;

/** The insertions under way. One at a time gets the slices, so that several long texts don't add up to a long task. */
const unfinished = new Map<Element, { insertion: GradualInsertion; onFinished: () => void }>();
let isScheduled = false;

export interface UnrenderedBlock {
  isHeading: boolean;
  /** Makes the HTML. It is called once. */
  render(): string;
}

/**
 * Writes a long text in slices while the page is idle. Both ends come at once, because a conversation opens at its end
 * and a document at its beginning, and then whatever is nearest to the visible part.
 */
export class GradualInsertion {
  private readonly missing: Set<number>;

  /** Blocks of an earlier version of the text stay until their turn comes, and with them the reader's place. */
  constructor(
    private readonly patcher: BlockPatcher,
    private readonly blocks: readonly UnrenderedBlock[],
  ) {
    this.missing = new Set(blocks.keys());
    patcher.reserve(blocks.map(({ isHeading }) => isHeading));
    let characters = 0;
    for (let index = 0; characters < FIRST_CHARACTERS && this.missing.size > 0; index += 1) {
      characters += this.write(blocks.length - 1 - index) + this.write(index);
    }
  }

  get isFinished(): boolean {
    return this.missing.size === 0;
  }

  writeSlice(): void {
    const end = performance.now() + SLICE_MS;
    const nearest = this.patcher.blockAt(window.innerHeight / 2);
    for (let distance = 0; this.missing.size > 0; distance += 1) {
      this.write(nearest + distance);
      this.write(nearest - distance);
      if (performance.now() > end) break;
    }
  }

  finish(): void {
    for (const index of this.missing) this.write(index);
  }

  /** @returns The length of the written HTML. */
  private write(index: number): number {
    const html = this.missing.delete(index) ? this.blocks[index]?.render() : undefined;
    if (html !== undefined) this.patcher.writeBlock(index, html);
    return html?.length ?? 0;
  }
}

/** Goes on with the insertion while the page is idle. */
export function continueWhenIdle(root: Element, insertion: GradualInsertion, onFinished: () => void): void {
  unfinished.set(root, { insertion, onFinished });
  // Adding the same listener again does nothing.
  window.addEventListener('copy', finishSelected, { capture: true });
  window.addEventListener('beforeprint', finishAll);
  schedule();
}

export function cancelInsertion(root: Element): void {
  unfinished.delete(root);
}

/** Call this before anything that needs the whole text of the element. */
export function finishInsertion(root: Element): void {
  const found = unfinished.get(root);
  if (!found) return;
  unfinished.delete(root);
  found.insertion.finish();
  found.onFinished();
}

function schedule(): void {
  if (isScheduled) return;
  isScheduled = true;
  requestIdleCallback(writeNextSlice, { timeout: IDLE_TIMEOUT_MS });
}

function writeNextSlice(): void {
  isScheduled = false;
  for (const [root, { insertion }] of unfinished) {
    if (!root.isConnected) {
      unfinished.delete(root);
      continue;
    }
    insertion.writeSlice();
    if (insertion.isFinished) finishInsertion(root);
    break;
  }
  if (unfinished.size > 0) schedule();
}

function finishSelected(): void {
  const selection = window.getSelection();
  for (const root of [...unfinished.keys()]) if (selection?.containsNode(root, true)) finishInsertion(root);
}

function finishAll(): void {
  for (const root of [...unfinished.keys()]) finishInsertion(root);
}
