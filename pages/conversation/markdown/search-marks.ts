const UNMARKED = 'code, pre, svg, .katex';

interface Search {
  query: string;
  source: string;
  /** Where the current hit begins in the source, or -1 when it is in another text. */
  activeOffset: number;
}

interface Hit {
  /** Position in the rendered text. */
  start: number;
  /** Hits in code and formulas are counted, but not marked. */
  mark: HTMLElement | undefined;
}

/** Wraps each hit of the query in a `mark`. The returned function removes the marks again. */
export function markSearchHits(root: Element, search: Search): () => void {
  const pattern = patternOf(search.query);
  const hits: Hit[] = [];
  const restorers: (() => void)[] = [];
  let offset = 0;
  for (const node of textNodesOf(root)) {
    const { data } = node;
    const matches = [...data.matchAll(pattern)];
    const marks = matches.length === 0 || node.parentElement?.closest(UNMARKED) ? [] : wrap(node, matches, restorers);
    for (const [index, match] of matches.entries()) hits.push({ start: offset + match.index, mark: marks[index] });
    offset += data.length;
  }
  activeHit(hits, search)?.mark?.setAttribute('data-search-active', '');
  return () => {
    for (const restore of restorers) restore();
  };
}

/**
 * The offset counts in the source, where markup moves every later position. So the n-th hit of the source is taken to be
 * the n-th of the rendered text; only when the two do not agree in number are the positions compared.
 */
function activeHit(hits: Hit[], { query, source, activeOffset }: Search): Hit | undefined {
  if (activeOffset < 0) return undefined;
  const starts = Array.from(source.matchAll(patternOf(query)), ({ index }) => index);
  const byOrder = hits[starts.indexOf(activeOffset)];
  if (byOrder && starts.length === hits.length) return byOrder;
  return hits.find(({ start }) => activeOffset >= start && activeOffset < start + query.length) ?? byOrder;
}

/** The node itself stays in place with the text before the first hit, because the block patcher holds on to it. */
function wrap(node: Text, matches: RegExpExecArray[], restorers: (() => void)[]): HTMLElement[] {
  const { data } = node;
  const marks: HTMLElement[] = [];
  const added = matches.flatMap(({ 0: text, index }, position) => {
    const mark = Object.assign(document.createElement('mark'), { textContent: text });
    marks.push(mark);
    return [mark, new Text(data.slice(index + text.length, matches[position + 1]?.index))];
  });
  node.data = data.slice(0, matches[0]?.index);
  node.after(...added);
  restorers.push(() => {
    for (const each of added) each.remove();
    node.data = data;
  });
  return marks;
}

function patternOf(query: string): RegExp {
  return new RegExp(query.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'), 'gi');
}

function textNodesOf(root: Element): Text[] {
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  const nodes: Text[] = [];
  for (let node = walker.nextNode(); node instanceof Text; node = walker.nextNode()) nodes.push(node);
  return nodes;
}
