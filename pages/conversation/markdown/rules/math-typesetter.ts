import katex from 'katex';
import 'katex/dist/katex.min.css';
import { escapeHtml } from '../../model/card-html.ts';

/** A formula as HTML. One that cannot be parsed is shown as its source in the error colour. */
export function typeset(tex: string, displayMode: boolean): string {
  try {
    // Without `trust`, commands that make links, pictures, classes or styles are refused.
    return katex.renderToString(mendShorthand(tex), {
      displayMode,
      throwOnError: false,
      errorColor: 'var(--bad)',
      strict: 'ignore',
      trust: false,
    });
  } catch {
    return escapeHtml(tex);
  }
}

/**
 * Puts the sources of the selected formulas into the page until the clipboard has been written. The typesetter writes
 * every formula twice, as MathML and as HTML, and both would be copied. The browser itself still copies the rest, so
 * tables and links keep their formatting.
 */
export function copyFormulasAsSource(): void {
  const selection = window.getSelection();
  if (!selection || selection.isCollapsed) return;
  for (const formula of document.querySelectorAll('.katex')) {
    const source = formula.querySelector('annotation')?.textContent;
    if (source === undefined || !selection.containsNode(formula, true)) continue;
    selectWhole(formula, selection);
    const typeset = [...formula.childNodes];
    const sign = formula.parentElement?.classList.contains('katex-display') ? '$$' : '$';
    formula.replaceChildren(sign + source + sign);
    // The next frame is drawn after this, so the sources never show.
    requestAnimationFrame(() => formula.replaceChildren(...typeset));
  }
}

/** A selection that ends inside a formula would lose its end with the formula's content. */
function selectWhole(formula: Element, selection: Selection): void {
  const range = selection.getRangeAt(0);
  const [holdsStart, holdsEnd] = [range.startContainer, range.endContainer].map((node) => formula.contains(node));
  if (!holdsStart && !holdsEnd) return;
  if (holdsStart) range.setStartBefore(formula);
  if (holdsEnd) range.setEndAfter(formula);
  selection.removeAllRanges();
  selection.addRange(range);
}

/** Adds the braces that models often leave out. */
function mendShorthand(tex: string): string {
  return tex
    .replace(/\\boxed\s*\(([^)]*)\)/gi, '\\boxed{$1}')
    .replace(
      /\\boxed\s+([^\\${}\s][^\\$]*)(?=\\[a-z]|$)/gi,
      (_match, argument: string) => `\\boxed{${argument.trim()}}`,
    )
    .replace(/\\sqrt\s+(\w+)/g, '\\sqrt{$1}')
    .replace(/\\frac\s+(\w+)\s+(\w+)/g, '\\frac{$1}{$2}');
}
