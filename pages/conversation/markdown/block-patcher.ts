import { EMPTY_PIECE_SELECTOR, withoutSharedPieces } from '../model/html-pieces.ts';

interface Block {
  html: string;
  nodes: ChildNode[];
}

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
    for (const { nodes } of this.blocks.slice(htmls.length)) for (const node of nodes) node.remove();
    this.blocks = htmls.map((html, index) => {
      const old = this.blocks[index];
      if (old?.html === html) return old;
      // Only an inline render can be without nodes, and that is the only block.
      const successor = old?.nodes.at(-1)?.nextSibling ?? null;
      const live = { parent: this.root, nodes: old?.nodes ?? [], successor };
      const [before, after] = withoutSharedPieces(old?.html ?? '', html);
      const nodes = patchNodes(live, parse(before), parse(after));
      // Where an element around the pieces was replaced, they have come in empty.
      if (!nodes.some((node) => node instanceof Element && node.querySelector(EMPTY_PIECE_SELECTOR)))
        return { html, nodes };
      for (const node of nodes) node.remove();
      return { html, nodes: patchNodes({ ...live, nodes: [] }, [], parse(html)) };
    });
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
