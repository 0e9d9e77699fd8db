/** What the protocol's snapshot of the drawn page contains. Numbers stand for the texts in `strings`. */
export interface DrawnPage {
  documents: {
    documentURL: number;
    nodes: {
      backendNodeId: number[];
      nodeName: number[];
      attributes: number[][];
      isClickable: { index: number[] };
      contentDocumentIndex: { index: number[]; value: number[] };
    };
    layout: { nodeIndex: number[]; styles: number[][]; bounds: number[][] };
  }[];
  strings: string[];
}

/** The styles that the snapshot has to contain, in this order. */
export const DRAWN_STYLES = ['cursor', '-webkit-user-modify'];

/** In pixels. Thinner boxes are handles to resize something, such as each column of a table. */
const MIN_TARGET_SIZE = 8;

interface PageFrame {
  address: string;
  /** It holds the text of an editor. */
  isEditor: boolean;
}

/** What the accessibility tree does not tell about elements, by their ids. */
export interface DrawnElements {
  /** The mouse pointer is a hand over them. */
  underPointer: ReadonlySet<number>;
  /** They have listeners of their own for clicks. */
  listening: ReadonlySet<number>;
  frames: ReadonlyMap<number, PageFrame>;
  /** The value of the "class" attribute. */
  classes: ReadonlyMap<number, string>;
}

export const NOTHING_DRAWN: DrawnElements = {
  underPointer: new Set(),
  listening: new Set(),
  frames: new Map(),
  classes: new Map(),
};

export function drawnElementsOf({ documents, strings }: DrawnPage): DrawnElements {
  const underPointer = new Set<number>();
  const listening = new Set<number>();
  const frames = new Map<number, PageFrame>();
  const classes = new Map<number, string>();
  for (const { nodes, layout, documentURL } of documents) {
    const idOf = (node: number) => nodes.backendNodeId[node] ?? -1;
    const attributeOf = (node: number, wanted: string) => {
      const texts = (nodes.attributes[node] ?? []).map((text) => strings[text] ?? '');
      return texts.find((_, at) => at % 2 === 1 && texts[at - 1] === wanted) ?? '';
    };
    const clickable = new Set(nodes.isClickable.index);
    layout.nodeIndex.forEach((node, at) => {
      classes.set(idOf(node), attributeOf(node, 'class'));
      const [cursor = '', modify = ''] = (layout.styles[at] ?? []).map((style) => strings[style]);
      if (cursor === 'pointer') underPointer.add(idOf(node));
      const [, , width = 0, height = 0] = layout.bounds[at] ?? [];
      // All that an editor contains counts as clickable.
      const isTarget = clickable.has(node) && !modify.startsWith('read-write');
      if (isTarget && Math.min(width, height) >= MIN_TARGET_SIZE) listening.add(idOf(node));
    });
    nodes.nodeName.forEach((name, node) => {
      if (!/^I?FRAME$/.test(strings[name] ?? '')) return;
      // A frame of another site has its own process, and is not in the snapshot.
      const inside = documents[nodes.contentDocumentIndex.value[nodes.contentDocumentIndex.index.indexOf(node)] ?? -1];
      const source = () => URL.parse(attributeOf(node, 'src'), strings[documentURL])?.href;
      const address = inside ? strings[inside.documentURL] : source();
      frames.set(idOf(node), { address: address ?? '', isEditor: inside !== undefined && isEditable(inside, strings) });
    });
  }
  return { underPointer, listening, frames, classes };
}

function isEditable({ nodes, layout }: DrawnPage['documents'][number], strings: string[]): boolean {
  const body = nodes.nodeName.findIndex((name) => strings[name] === 'BODY');
  const styles = layout.styles[layout.nodeIndex.indexOf(body)];
  return strings[styles?.[1] ?? -1]?.startsWith('read-write') ?? false;
}
