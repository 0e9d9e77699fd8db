import { CARET_STOP, replaceNoBreakSpaces, storableContent } from './field-content.ts';

/**
 * What was last copied from a field with its chips, and the text that the clipboard got for it. The chips stay in this
 * page: if they were read from the clipboard, any web page could attach the user's files to a prompt.
 */
let copied: { text: string; content: (string | DOMStringMap)[] } | null = null;

/** Gives the text for the clipboard. */
export function copyWithChips(selected: DocumentFragment): string {
  const content = storableContent(selected).map((leaf) => {
    if (typeof leaf === 'string') return leaf.replaceAll(CARET_STOP, '');
    // Two chips may now stand for one temporary file, so removing one of them must not delete it.
    const { mentionTemp: _, ...chip } = leaf;
    return chip;
  });
  const text = replaceNoBreakSpaces(content.map((leaf) => (typeof leaf === 'string' ? leaf : textOf(leaf))).join(''));
  if (content.some((leaf) => typeof leaf !== 'string')) copied = { text, content };
  return text;
}

/** The content for which the clipboard has this text. */
export function copiedContent(text: string): (string | DOMStringMap)[] | null {
  return copied?.text === text ? copied.content : null;
}

function textOf({ mentionKind, mentionValue = '', mentionLabel = mentionValue }: DOMStringMap): string {
  return mentionKind === 'slash' ? `/${mentionValue}` : `@${mentionLabel}`;
}
