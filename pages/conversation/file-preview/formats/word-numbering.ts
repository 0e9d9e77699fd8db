/*
 * The numbers of a Word file's paragraphs. The library counts every list by itself. In Word, lists with the same definition
 * count on together, as the clauses of a contract do.
 */

import { attributeOf, childOf, childrenOf, createLike, settingOf } from './xml-elements.ts';

const MARK = 'paragraph-numbers';
/** An invisible character in the text of levels that write all numbers with digits. */
const DIGITS_ONLY = '\u2060';

interface Level {
  start: number;
  /** Where the first paragraph of this list begins, even if another list has already used the definition. */
  ownStart: number | undefined;
  /** Paragraphs up to this level make it begin again. */
  restartsAfter: number;
  /** The style whose paragraphs have this level. */
  style: string | undefined;
}

interface List {
  id: string;
  definition: string;
  levels: Level[];
}

/** By their ids. */
type Styles = Map<string | undefined, Element>;

/** Where a paragraph's number may be stated: in its own properties, or in a style. */
interface Source {
  numbering: Element | undefined;
  style?: string | undefined;
}

/** Counts the numbered paragraphs, and marks them and some levels for `writeNumbers`. */
export function markNumbers(body: Document, numbering: Document, styles: Document | undefined): void {
  const styleById: Styles = new Map(
    childrenOf(styles?.documentElement, 'style').map((each) => [attributeOf(each, 'styleId'), each]),
  );
  const lists = listsOf(numbering, styleById);
  const countsOf = new Map<string, (number | undefined)[]>();
  const begunLevels = new Set<string>();
  for (const paragraph of body.querySelectorAll('p')) {
    const properties = childOf(paragraph, 'pPr');
    if (!properties) continue;
    const sources = [
      { numbering: numberingOf(paragraph) },
      ...styleSources(settingOf(properties, 'pStyle'), styleById),
    ];
    const [listId = ''] = sources.flatMap((source) => settingOf(source.numbering, 'numId') ?? []);
    const list = lists.get(listId);
    if (!list) continue;
    const [level = 0] = sources.flatMap((source) => levelOf(source, list) ?? []);
    const counts = countsOf.get(list.definition) ?? [];
    countsOf.set(list.definition, counts);
    const listLevel = `${list.id} ${level}`;
    count(counts, list.levels, level, !begunLevels.has(listLevel));
    begunLevels.add(listLevel);
    mark(properties, list.id, counts.slice(0, level + 1));
  }
  for (const text of numbering.querySelectorAll('lvl:has(> isLgl) > lvlText')) {
    text.setAttribute('w:val', `${attributeOf(text, 'val')}${DIGITS_ONLY}`);
  }
}

/** Writes the counted numbers into what the library has drawn. */
export function writeNumbers(content: Element): void {
  for (const paragraph of content.querySelectorAll<HTMLElement>('article p[class*="docx-num-"]')) {
    const found = paragraph.querySelector(`:scope > span[id^="${MARK}"]`);
    // The library divides a paragraph at a page break, and would number both parts.
    if (!found) paragraph.classList.add('continued-paragraph');
    const [, list, ...counts] = found?.id.split(' ') ?? [];
    // The paragraph's own number is counted up once more when it is drawn.
    const values = counts.map((value, level) => Number(value) - (level === counts.length - 1 ? 1 : 0));
    paragraph.style.counterSet = values.map((value, level) => `docx-num-${list}-${level} ${value}`).join(' ');
    found?.remove();
  }
  for (const style of content.querySelectorAll('style')) style.textContent = withOwnFormats(style.textContent);
}

/** The library writes the numbers of all levels in the format of the last one, so that "A.1" would be "1.1". */
function withOwnFormats(styles: string): string {
  const own = [...styles.matchAll(/p\.(docx-num-\S+):before \{[^}]*?counter\(\1, ([\w-]+)\)/g)];
  const formats = new Map(own.map(([, counter = '', format = '']) => [counter, format]));
  return styles.replace(/content: .*counter\(docx-num-.*/g, (line) =>
    line.includes(DIGITS_ONLY)
      ? line
      : line.replace(/(?<=counter\((docx-num-\S+), )[\w-]+/g, (format, counter) => formats.get(counter) ?? format),
  );
}

function listsOf(numbering: Document, styleById: Styles): Map<string, List> {
  const root = numbering.documentElement;
  const definitions = new Map(
    childrenOf(root, 'abstractNum').map((each) => [attributeOf(each, 'abstractNumId'), each]),
  );
  const lists = new Map<string, List>();
  for (const element of childrenOf(root, 'num')) {
    const id = attributeOf(element, 'numId') ?? '';
    const definition = settingOf(element, 'abstractNumId') ?? '';
    const levels = Array.from({ length: 9 }, (_, level) => readLevel(level, element, definitions.get(definition)));
    lists.set(id, { id, definition, levels });
  }
  // The definition of a list can be the one that a style names.
  for (const [id, { definition }] of lists) {
    const style = styleById.get(settingOf(definitions.get(definition), 'numStyleLink') ?? '');
    const target = lists.get(settingOf(numberingOf(style), 'numId') ?? '');
    if (target) lists.set(id, target);
  }
  return lists;
}

function readLevel(level: number, list: Element, definition: Element | undefined): Level {
  const isLevel = (element: Element) => attributeOf(element, 'ilvl') === String(level);
  const defined = childrenOf(definition, 'lvl').find(isLevel);
  const changed = childrenOf(list, 'lvlOverride').find(isLevel);
  const ownStart = numberOf(changed, 'startOverride');
  const restart = numberOf(defined, 'lvlRestart');
  return {
    start: ownStart ?? numberOf(defined, 'start') ?? 1,
    ownStart,
    restartsAfter: (restart ?? level) - 1,
    style: settingOf(defined, 'pStyle'),
  };
}

/** The style with those that it is based on. */
function styleSources(id: string | undefined, styleById: Styles): Source[] {
  const sources: Source[] = [];
  for (let next = id; next && sources.every(({ style }) => style !== next); ) {
    const style = styleById.get(next);
    sources.push({ numbering: numberingOf(style), style: next });
    next = settingOf(style, 'basedOn');
  }
  return sources;
}

function levelOf({ numbering, style }: Source, { levels }: List): number | undefined {
  const level = style === undefined ? -1 : levels.findIndex((each) => each.style === style);
  return level < 0 ? numberOf(numbering, 'ilvl') : level;
}

function count(counts: (number | undefined)[], levels: Level[], level: number, isFirst: boolean): void {
  for (const [index, { start, ownStart, restartsAfter }] of levels.entries()) {
    const last = counts[index];
    if (index < level) counts[index] = last ?? start;
    else if (index === level)
      counts[index] = (isFirst ? ownStart : undefined) ?? (last === undefined ? start : last + 1);
    else if (level <= restartsAfter) counts[index] = undefined;
  }
}

/** States the paragraph's list where the library looks for it. A bookmark is the only mark that it passes on. */
function mark(properties: Element, list: string, counts: (number | undefined)[]): void {
  childOf(properties, 'numPr')?.remove();
  const level = createLike(properties, 'ilvl', { val: String(counts.length - 1) });
  properties.append(createLike(properties, 'numPr', {}, level, createLike(properties, 'numId', { val: list })));
  properties.after(createLike(properties, 'bookmarkStart', { name: [MARK, list, ...counts].join(' ') }));
}

function numberingOf(element: Element | undefined): Element | undefined {
  return childOf(childOf(element, 'pPr'), 'numPr');
}

function numberOf(element: Element | undefined, name: string): number | undefined {
  const value = settingOf(element, name);
  return value === undefined ? undefined : Number(value);
}
