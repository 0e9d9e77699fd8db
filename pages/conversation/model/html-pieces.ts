/* A long block that grows at its end is written in pieces, so that a token costs the work of one piece only. */

const PIECE = /(?<=<span class="html-piece">)(.*?)(?=<\/span><!--piece-->)/s;

export const EMPTY_PIECE_SELECTOR = '.html-piece:empty';

export function pieceHtml(content: string): string {
  return `<span class="html-piece">${content}</span><!--piece-->`;
}

/** Both texts, with the pieces emptied that are the same in both. */
export function withoutSharedPieces(before: string, after: string): [string, string] {
  // The contents of the pieces have odd indexes.
  const [old, next] = [before.split(PIECE), after.split(PIECE)];
  const differs = (_text: string, place: number) => place % 2 === 0 || old[place] !== next[place];
  return [old.filter(differs).join(''), next.filter(differs).join('')];
}
