/*
 * Styles of a drawing. Once the drawing is in the page, its rules, ids, classes and animation names would be the page's
 * too, so the rules are confined to the drawing and the names get a prefix.
 */

const NAME = String.raw`[\p{L}\p{N}_.:-]+`;
/** White space is spelled out: with any other blank before "#", the browser reads an address and requests it. */
const FRAGMENT_REFERENCE = new RegExp(String.raw`url\([ \t\n]*(['"]?)#(${NAME})\1[ \t\n]*\)`, 'giu');
const CSS_ESCAPE = /\\(?:([0-9a-f]{1,6})(?:\r\n|[ \t\n\r\f])?|([\s\S]))/gi;
const LOADING_FUNCTION = /(?:url|src|image|image-set)\s*\(/i;
const ADDRESS_START = /^(?:javascript:|data:|https?:|\/\/)/i;
const REFUSED_SHEET = /@import|expression\s*\(|(?:javascript|data|https?)\s*:|\/\//i;
/** Text that could open or close a block when the rules are read again. */
const BLOCK_SYNTAX = /[{}@]|\/\*/;
/** The sign before a class or an id, and the pieces in which the same characters mean something else. */
const SELECTOR_PIECE = /\\.|\[[^\]]*\]|[#.]/g;
const SCOPE = /^@scope \(.*\) \{\n([\s\S]*)\n\}$/;

/** The attribute of the element around a drawing. Its value is the drawing's id. */
export const SCOPE_ATTRIBUTE = 'data-drawing';

/** Whether an attribute value or a CSS value could make the browser load something. */
export function holdsAddress(value: string): boolean {
  if (ADDRESS_START.test(value.replace(/\s/g, ''))) return true;
  return LOADING_FUNCTION.test(decodeEscapes(value.replace(FRAGMENT_REFERENCE, ' ')));
}

/** The rules of a scoped style element, for an SVG file that contains only this drawing. */
export function unscopedRules(css: string): string {
  return css.replace(SCOPE, '$1');
}

export class DrawingStyles {
  private readonly animationNames: ReadonlySet<string>;

  /** @param sheets The texts of all style elements of the drawing. */
  constructor(
    private readonly drawingId: string,
    sheets: string[],
  ) {
    const definitions = sheets.join('\n').matchAll(/@(?:-webkit-)?keyframes\s+([\w-]+)/gi);
    this.animationNames = new Set(Array.from(definitions, ([, name = '']) => name));
  }

  attributeValue(name: string, value: string): string {
    if (name === 'id' || name === 'class') return value.replace(/\S+/g, (word) => this.prefixed(word));
    return this.withPrefixedNames(value);
  }

  private prefixed(name: string): string {
    return `${this.drawingId}-${name}`;
  }

  /** Prefixes the references to the drawing's own ids and animations. */
  private withPrefixedNames(value: string): string {
    return value
      .replace(FRAGMENT_REFERENCE, (_reference, _quote, id: string) => `url(#${this.prefixed(id)})`)
      .replace(
        /(animation(?:-name)?\s*:)([^;]*)/gi,
        (_declaration, property: string, rest: string) =>
          property + rest.replace(/[\w-]+/g, (word) => (this.animationNames.has(word) ? this.prefixed(word) : word)),
      );
  }

  /** The safe rules of a style element inside `@scope`, or "" when there are none. */
  scoped(css: string): string {
    if (REFUSED_SHEET.test(css)) return '';
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(css);
    const rules = this.writeRules(sheet.cssRules);
    return rules && block(`@scope ([${SCOPE_ATTRIBUTE}="${this.drawingId}"])`, rules);
  }

  private writeRules(rules: CSSRuleList): string {
    return Array.from(rules, (rule) => this.writeRule(rule))
      .filter(Boolean)
      .join('\n');
  }

  /** Other at-rules are dropped: `@font-face`, `@property` and their like apply to the page even inside `@scope`. */
  private writeRule(rule: CSSRule): string {
    if (rule instanceof CSSStyleRule) {
      const selector = rule.selectorText
        .replaceAll(':root', 'svg')
        .replace(SELECTOR_PIECE, (piece) => (piece.length === 1 ? piece + this.prefixed('') : piece));
      return safeBlock(selector, this.writeDeclarations(rule.style));
    }
    // One level only: endless nesting would overflow the stack.
    if (rule instanceof CSSMediaRule && !rule.parentRule) {
      return safeBlock(rule.media.mediaText, this.writeRules(rule.cssRules), '@media ');
    }
    if (rule instanceof CSSKeyframesRule && this.animationNames.has(rule.name)) {
      return safeBlock(this.prefixed(rule.name), this.writeRules(rule.cssRules), '@keyframes ');
    }
    if (rule instanceof CSSKeyframeRule) return safeBlock(rule.keyText, this.writeDeclarations(rule.style));
    return '';
  }

  private writeDeclarations({ cssText }: CSSStyleDeclaration): string {
    return BLOCK_SYNTAX.test(cssText) || holdsAddress(cssText) ? '' : this.withPrefixedNames(cssText);
  }
}

function safeBlock(head: string, body: string, keyword = ''): string {
  // The line break ends a string that the head leaves open.
  return body === '' || BLOCK_SYNTAX.test(head) ? '' : block(`${keyword}${head}\n`, body);
}

const block = (head: string, body: string) => `${head} {\n${body}\n}`;

function decodeEscapes(css: string): string {
  return css.replace(CSS_ESCAPE, (_escape, hex?: string, character?: string) =>
    hex === undefined ? (character ?? '') : String.fromCharCode(Number.parseInt(hex, 16)),
  );
}
