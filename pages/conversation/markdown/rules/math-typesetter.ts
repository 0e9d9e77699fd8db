import katex from 'katex';
// Adds "\ce" for chemical equations.
import 'katex/contrib/mhchem';
import 'katex/dist/katex.min.css';
import { escapeHtml } from '../../model/card-html.ts';
import { copyAsSource } from '../copy-as-source.ts';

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

/** The typesetter writes every formula twice, as MathML and as HTML, and both would be copied. */
export function copyFormulasAsSource(): void {
  copyAsSource(document.querySelectorAll('.katex'), (formula) => {
    const source = formula.querySelector('annotation')?.textContent;
    const sign = formula.parentElement?.classList.contains('katex-display') ? '$$' : '$';
    return source === undefined ? undefined : sign + source + sign;
  });
}

/** Adds the braces that models often leave out, and the backslash of a percent sign, which else begins a comment. */
function mendShorthand(tex: string): string {
  return tex
    .replace(/\\.|%/gs, (sign) => (sign === '%' ? '\\%' : sign))
    .replace(/\\boxed\s*\(([^)]*)\)/gi, '\\boxed{$1}')
    .replace(
      /\\boxed\s+([^\\${}\s][^\\$]*)(?=\\[a-z]|$)/gi,
      (_match, argument: string) => `\\boxed{${argument.trim()}}`,
    )
    .replace(/\\sqrt\s+(\w+)/g, '\\sqrt{$1}')
    .replace(/\\frac\s+(\w+)\s+(\w+)/g, '\\frac{$1}{$2}');
}
