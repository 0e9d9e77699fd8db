import { withoutHiddenMarkup } from './hidden-markup.ts';

const UNMARKED = 'svg, .katex, .card-header, .remote-picture';

interface Search {
  query: string;
  source: string;
  /** Where the current hit begins in the source, or -1 when it is in another text. */
  activeOffset: number;
}

interface Range {
  start: number;
  end: number;
  /** The marks of the hit that the range belongs to. */
  marks: HTMLElement[];
}

/** Wraps each hit of the query in a `mark`. The returned function removes the marks again. */
export function markSearchHits(root: Element, search: Search): () => void {
  const hits: HTMLElement[][] = [];
  const restorers: (() => void)[] = [];
  for (const nodes of textRunsOf(root)) {
    const text = nodes.map(({ data }) => data).join('');
    const ranges = Array.from(text.matchAll(searchPattern(search.query)), ({ 0: hit, index }): Range => {
      return { start: index, end: index + hit.length, marks: [] };
    });
    if (ranges.length === 0) continue;
    hits.push(...ranges.map(({ marks }) => marks));
    let offset = 0;
    for (const node of nodes) {
      const { length } = node;
      const own = ranges.filter(({ start, end }) => start < offset + length && end > offset);
      if (own.length > 0) restorers.push(wrap(node, own, offset));
      offset += length;
    }
  }
  for (const mark of activeHit(hits, search) ?? []) mark.setAttribute('data-search-active', '');
  return () => {
    for (const restore of restorers) restore();
  };
}

export function searchPattern(query: string): RegExp {
  return new RegExp(query.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'), 'gi');
}

/**
 * The offset counts in the source, where markup moves every later position. So the n-th hit of the source is taken to be
 * the n-th of the rendered text, or the last one when markup has divided some.
 */
function activeHit(hits: HTMLElement[][], { query, source, activeOffset }: Search): HTMLElement[] | undefined {
  if (activeOffset < 0) return undefined;
  const starts = Array.from(withoutHiddenMarkup(source).matchAll(searchPattern(query)), ({ index }) => index);
  return hits[starts.findLastIndex((start) => start <= activeOffset)] ?? hits.at(-1);
}

/** The node itself stays in place with the text before the first hit, because the block patcher holds on to it. */
function wrap(node: Text, ranges: Range[], offset: number): () => void {
  const { data } = node;
  const places = ranges.map(({ start, end, marks }) => ({
    start: Math.max(0, start - offset),
    end: end - offset,
    marks,
  }));
  const added = places.flatMap(({ start, end, marks }, index) => {
    const mark = Object.assign(document.createElement('mark'), { textContent: data.slice(start, end) });
    marks.push(mark);
    return [mark, new Text(data.slice(end, places[index + 1]?.start))];
  });
  node.data = data.slice(0, places[0]?.start);
  node.after(...added);
  return () => {
    for (const each of added) each.remove();
    node.data = data;
  };
}

/** Text nodes that are searched together: those of a code block, which its colours divide, and every other one alone. */
function textRunsOf(root: Element): Text[][] {
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  const runs: Text[][] = [];
  let lastCode: Element | null | undefined;
  for (let node = walker.nextNode(); node instanceof Text; node = walker.nextNode()) {
    if (node.parentElement?.closest(UNMARKED)) continue;
    const code = node.parentElement?.closest('pre');
    if (code && code === lastCode) runs.at(-1)?.push(node);
    else runs.push([node]);
    lastCode = code;
  }
  return runs;
}
