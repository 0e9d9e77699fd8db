import { EMPTY_PIECE_SELECTOR, withoutSharedPieces } from '../model/html-pieces.ts';

interface Block {
  html: string;
  nodes: ChildNode[];
}

/** Stands for a block that will be written later. */
const MISSING_BLOCK = '<div class="markdown-missing"></div>';

/**
 * When an element gets a new sibling, the browser computes the styles of everything in their parent again. So the blocks
 * that are written later lie in small groups.
 */
const SECTION_SIZE = 12;

/**
 * Writes the blocks of a text into an element and touches only what differs from the last write. So a selection, a
 * scroll position, and whatever the view has added (diagrams, chips, pictures, file links) survive the next token.
 */
export class BlockPatcher {
  private blocks: Block[] = [];

  constructor(private readonly root: Element) {
    root.replaceChildren();
  }

  write(htmls: string[]): void {
    this.removeFrom(htmls.length);
    for (const [index, html] of htmls.entries()) this.writeBlock(index, html);
  }

  /**
   * Makes room for blocks that `writeBlock` then writes in any order. Blocks that are there already stay until then.
   * @param isHeading By index. A heading stays with what follows it.
   */
  reserve(isHeading: readonly boolean[]): void {
    this.removeFrom(isHeading.length);
    const sections: Element[] = [];
    for (let index = this.blocks.length; index < isHeading.length; index += 1) {
      let section = sections.at(-1);
      if (!section || (section.childElementCount >= SECTION_SIZE && !isHeading[index - 1])) {
        section = Object.assign(document.createElement('div'), { className: 'markdown-section' });
        sections.push(section);
      }
      const node = section.appendChild(document.createElement('div'));
      node.className = 'markdown-missing';
      this.blocks.push({ html: MISSING_BLOCK, nodes: [node] });
    }
    this.root.append(...sections);
  }

  writeBlock(index: number, html: string): void {
    const old = this.blocks[index];
    if (old?.html === html) return;
    // Only an inline render can be without nodes, and that is the only block.
    const successor = old?.nodes.at(-1)?.nextSibling ?? null;
    const live = { parent: old?.nodes[0]?.parentNode ?? this.root, nodes: old?.nodes ?? [], successor };
    const [before, after] = withoutSharedPieces(old?.html ?? '', html);
    let nodes = patchNodes(live, parse(before), parse(after));
    // Where an element around the pieces was replaced, they have come in empty.
    if (nodes.some((node) => node instanceof Element && node.querySelector(EMPTY_PIECE_SELECTOR))) {
      for (const node of nodes) node.remove();
      nodes = patchNodes({ ...live, nodes: [] }, [], parse(html));
    }
    this.blocks[index] = { html, nodes };
  }

  /** The index of the block at this height of the window, or of the nearest one. */
  blockAt(y: number): number {
    // The position of a text that the browser skips is not worth its layout.
    if (!this.root.checkVisibility({ contentVisibilityAuto: true })) return this.blocks.length - 1;
    let [low, high] = [0, this.blocks.length - 1];
    while (low < high) {
      const middle = Math.floor((low + high) / 2);
      const element = this.blocks[middle]?.nodes.find((node) => node instanceof Element);
      if (element && element.getBoundingClientRect().bottom < y) low = middle + 1;
      else high = middle;
    }
    return low;
  }

  private removeFrom(count: number): void {
    for (const { nodes } of this.blocks.splice(count)) for (const node of nodes) node.remove();
  }
}

/** A template's content is inert: it loads no picture. */
function parse(html: string): ChildNode[] {
  const template = document.createElement('template');
  template.innerHTML = html;
  return [...template.content.childNodes];
}

/**
 * Compares the new nodes with the old ones as they were written, not with the live ones, which the view has changed.
 * @returns The live nodes afterwards.
 */
function patchNodes(
  live: { parent: Node; nodes: ChildNode[]; successor: Node | null },
  before: ChildNode[],
  after: ChildNode[],
): ChildNode[] {
  for (const node of live.nodes.slice(after.length)) node.remove();
  return after.map((wanted, index) => {
    const [node, written] = [live.nodes[index], before[index]];
    if (!node || !written) return live.parent.insertBefore(wanted, live.successor);
    if (written.isEqualNode(wanted) || patchInPlace(node, written, wanted)) return node;
    node.replaceWith(wanted);
    return wanted;
  });
}

function patchInPlace(node: ChildNode, written: ChildNode, wanted: ChildNode): boolean {
  if (node instanceof Text && wanted instanceof Text) {
    replaceChangedEnd(node, wanted.data);
    return true;
  }
  const hasSameTag = written.cloneNode().isEqualNode(wanted.cloneNode());
  if (!hasSameTag || node.childNodes.length !== written.childNodes.length) return false;
  const live = { parent: node, nodes: [...node.childNodes], successor: null };
  patchNodes(live, [...written.childNodes], [...wanted.childNodes]);
  return true;
}

/** Assigning the whole text would collapse a selection inside it. */
function replaceChangedEnd(node: Text, text: string): void {
  const { data } = node;
  let same = 0;
  while (same < data.length && data[same] === text[same]) same += 1;
  node.replaceData(same, data.length - same, text.slice(same));
}
