import { childOf, createLike, settingOf } from './xml-elements.ts';

/** The accents of formulas as characters that stand alone. */
const ACCENTS: Record<string, string> = {
  '\u0302': '^',
  '\u0303': '~',
  '\u0304': '¯',
  '\u0305': '¯',
  '\u0307': '˙',
  '\u0308': '¨',
  '\u030C': 'ˇ',
  '\u20D7': '→',
};

/** Writes the parts of formulas that the library leaves out, such as a letter with an index and a power or an accent. */
export function rewriteFormulas(body: Document): void {
  // These may stand without properties, but the library fails then.
  for (const part of body.querySelectorAll('oMath :is(d, bar, groupChr)')) {
    const properties = `${part.localName}Pr`;
    if (part.firstElementChild?.localName !== properties) part.prepend(createLike(part, properties));
  }
  // The innermost come first, so that each is complete when the one around it is written.
  for (const part of [...body.querySelectorAll('sSubSup, acc, limUpp, borderBox')].reverse()) {
    part.replaceWith(similarPart(part));
  }
  // The library would write the parts of an index below each other.
  for (const small of body.querySelectorAll('oMath :is(sub, sup, deg)')) {
    if (small.childElementCount > 1) small.append(createLike(small, 'box', {}, ...small.children));
  }
}

function similarPart(part: Element): Element {
  const child = (name: string) => childOf(part, name);
  const create = (name: string, ...content: (Element | undefined)[]) => createLike(part, name, {}, ...content);
  const above = (symbol?: Element) => create('groupChrPr', createLike(part, 'vertJc', { val: 'bot' }), symbol);
  if (part.localName === 'sSubSup') {
    return create('sSup', create('e', create('sSub', child('e'), child('sub'))), child('sup'));
  }
  if (part.localName === 'acc') {
    const accent = settingOf(child('accPr'), 'chr') ?? '\u0302';
    return create('groupChr', above(createLike(part, 'chr', { val: ACCENTS[accent] ?? accent })), child('e'));
  }
  if (part.localName === 'limUpp') return create('groupChr', above(), child('e'), child('lim'));
  return create('box', child('e'));
}
