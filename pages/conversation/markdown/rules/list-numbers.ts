import type { MarkdownIt, StateCore, Token } from 'markdown-it';

interface List {
  opening: Token;
  /** Each item with the token after which its number stands. */
  items: { item: Token; place: Token }[];
}

/**
 * The standard takes only the first number of a list and counts on from there, so "14. Januar" and "4. Februar" would be
 * the 14th and the 15th. Numbers that don't count from 1 are written as text, which is also copied.
 */
export function listNumbers(parser: MarkdownIt): void {
  parser.core.ruler.push('list_numbers', writeNumbers);
  parser.renderer.rules.list_number = (tokens, index) => `<span class="list-number">${tokens[index]?.content} </span>`;
}

function writeNumbers(state: StateCore): void {
  const openLists: List[] = [];
  const numbers = new Map<Token, Token>();
  for (const [index, token] of state.tokens.entries()) {
    if (/_list_open$/.test(token.type)) openLists.push({ opening: token, items: [] });
    else if (token.type === 'list_item_open') {
      const next = state.tokens[index + 1];
      // Within the item's first paragraph, so that both are on one line.
      openLists.at(-1)?.items.push({ item: token, place: next?.type === 'paragraph_open' ? next : token });
    } else if (/_list_close$/.test(token.type)) {
      const list = openLists.pop();
      if (!list || token.type === 'bullet_list_close' || countsFromOne(list)) continue;
      list.opening.attrJoin('class', 'numbered-by-text');
      for (const { item, place } of list.items) {
        const number = new state.Token('list_number', 'span', 0);
        number.content = item.info + item.markup;
        numbers.set(place, number);
      }
    }
  }
  if (numbers.size > 0) state.tokens = state.tokens.flatMap((token) => [token, numbers.get(token) ?? []].flat());
}

/** Many authors write the same number before every item and leave the counting to the program. */
function countsFromOne({ items }: List): boolean {
  const numbers = items.map(({ item }) => Number(item.info));
  const isRepeated = numbers.length > 1 && numbers.every((number) => number === numbers[0]);
  return isRepeated || numbers.every((number, index) => number === index + 1);
}
