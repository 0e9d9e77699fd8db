import { fenceLanguage, isVisualWidgetFence } from '../model/visual-widget.ts';
import { DIAGRAM_WORDS } from './rules/code-fence.ts';

/** A fence in three pieces, inline code, or markup whose text is not shown. */
const PIECES =
  /^([^\S\n]*(`{3,}|~{3,})(.*)\n)([\s\S]*?)(^[^\S\n]*\2.*|(?![\s\S]))|`[^`\n]+`|<!--[\s\S]*?-->|\$\$[\s\S]+?\$\$|\]\((?:[^()\n]|\([^()\n]*\))*\)/gm;

/**
 * The source with blanks for what its reader does not see: addresses, comments, formulas, and the source of drawings.
 * Positions stay the same.
 */
export function withoutHiddenMarkup(source: string): string {
  return source.replace(PIECES, (piece: string, opener?: string, _mark?: string, info = '', text = '', closer = '') => {
    if (opener === undefined) return piece.startsWith('`') ? piece : blank(piece);
    const word = fenceLanguage(info);
    const isDrawing = word === 'svg' || isVisualWidgetFence(word) || DIAGRAM_WORDS.includes(word);
    return blank(opener) + (isDrawing ? blank(text) : text) + blank(closer);
  });
}

function blank(text: string): string {
  return '\0'.repeat(text.length);
}
