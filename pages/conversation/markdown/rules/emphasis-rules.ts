import type { MarkdownIt as Parser } from 'markdown-it';

/** Letters and punctuation of Chinese, Japanese and Korean. */
const WRITTEN_WITHOUT_SPACES =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\u3001-\u303f\uff01-\uff60“”‘’…]/u;
const ASTERISK = 0x2a;
/** Asterisks with a meaning of their own. */
const LITERAL_ASTERISK = anyOf(
  // "单价*数量*(1-折扣)"
  /(?<=[\p{L}\p{N})）%])\*(?=\p{Script=Han}+\*(?:\d|[(（][^()（）*]*[-+*/%][^()（）]*[)）]))/u,
  // "毛利=(单价-成本)*销量"
  /(?<=[=＝](?!\*)[\p{L}\p{N}()（）+\-/*%.]{0,60}[\p{L}\p{N})）%])\*(?=[\p{L}\p{N}(（])/u,
  // "***、**、*分别表示", "*** p<0.01"
  /\*{1,3}(?=(?:[、,] ?\*{1,3}){1,2} ?分别)|(?<=\*[、,] ?)\*{1,3}(?= ?分别)/u,
  /\*{1,3}(?= ?[pP] ?[<＜≤] ?0?\.\d+(?![\d*]))/u,
  // "*ST华仪" is a share with a warning.
  /\*(?=ST\p{Script=Han})/u,
  // "COUNT(*)"
  /(?<=\()\*(?=\))/u,
  // "*.jpg、*.png"
  /\*(?=\.[a-z\d])/u,
);
/**
 * Begins no italics within a Chinese word, as in "长*宽*高" and "王*明、李*华", unlike in "点击*文件*（File）" and behind words such as
 * those of "传统的*分屏*模式" and "其中*线上*占".
 */
const WITHIN_WORD =
  /(?<=(?![的地这那中是为在把将请要])[\p{Script=Han})）])\*(?=\p{Script=Han}[^*]*(?:[、，。；和与及]|\*[\p{L}\p{N}]))/uy;
/** A variable in italics behind its factor, as in "2*n* = 46". */
const ITALIC_VARIABLE = /(?<=\d)\*\p{L}{1,2}\*(?![\p{L}\d(])/uy;

/**
 * Asterisks are often no markup: they multiply, or are part of a name.
 *
 * The standard ends a bold text after punctuation only before a space or more punctuation. Chinese has no spaces there,
 * so "**注意：**请" and "**100%**的" would show their asterisks. A beginning before punctuation is the same case.
 */
export function emphasis(parser: Parser): void {
  parser.inline.State = class extends parser.inline.State {
    override scanDelims(start: number, canSplitWord: boolean) {
      const run = super.scanDelims(start, canSplitWord);
      const end = start + run.length;
      const [before, after] = [this.src.charAt(start - 1), end < this.posMax ? this.src.charAt(end) : ''];
      if (this.src.charAt(start) === '*') {
        if (isAt(LITERAL_ASTERISK, this.src, start)) return { ...run, can_open: false, can_close: false };
        const isTimes = isProduct(this.src.slice(start, end), before, after) && !isAt(ITALIC_VARIABLE, this.src, start);
        if (run.length === 1) {
          const canOpen = run.can_open && !isTimes && !isAt(WITHIN_WORD, this.src, start);
          return this.singleAsterisk({ ...run, can_open: canOpen });
        }
        if (isTimes) return { ...run, can_open: false };
      }
      if (this.src.charAt(start) === '_') return withoutBlanks(run, before, after);
      // A single asterisk may be a footnote's sign.
      if (!canSplitWord || run.length < 2) return run;
      if (!WRITTEN_WITHOUT_SPACES.test(before + after)) return run;
      // Two asterisks that can both open and close never pair with a single one, such as that of a product.
      return this.isInBold()
        ? { ...run, can_open: /\S/.test(after), can_close: canClose(before, after) }
        : { ...run, can_open: canOpen(after), can_close: /[^\s、]/.test(before) };
    }

    private isInBold(): boolean {
      let isBold = false;
      let next = 0;
      for (const [index, { marker, length = 0, open, close }] of this.delimiters.entries()) {
        // Each asterisk of a run has an entry.
        if (marker !== ASTERISK || length < 2 || index < next) continue;
        isBold = isBold ? !close : Boolean(open);
        next = index + length;
      }
      return isBold;
    }

    private singleAsterisk<Run extends { can_open: boolean; can_close: boolean }>(run: Run): Run {
      // One that can only close must not close half of a bold text's "**".
      const hasOpener = this.delimiters.some(({ marker, length, open }) => marker === ASTERISK && length !== 2 && open);
      return { ...run, can_close: run.can_close && (run.can_open || hasOpener) };
    }
  };
}

/** Not in "注：*、**、***分别表示" and "张**、李**". */
export function canOpen(after: string): boolean {
  return /[^\s、，。；：！？）》」』】”’]/.test(after);
}

/** Not in "*p<0.05，**p<0.01". */
export function canClose(before: string, after: string): boolean {
  return /[^\s、]/.test(before) && !(/[，；]/.test(before) && /[a-z\d]/i.test(after));
}

/** Underscores are also blanks to fill in, as in "姓名：____，日期：____/__/__". */
function withoutBlanks<Run extends { length: number; can_open: boolean; can_close: boolean }>(
  run: Run,
  before: string,
  after: string,
): Run {
  const isBlank = run.length > 3;
  return {
    ...run,
    can_open: run.can_open && !isBlank && !/[/，、。；：,;:]/.test(after),
    can_close: run.can_close && !isBlank && !/[/，、]/.test(before),
  };
}

function anyOf(...patterns: RegExp[]): RegExp {
  return new RegExp(patterns.map(({ source }) => source).join('|'), 'uy');
}

function isAt(pattern: RegExp, text: string, position: number): boolean {
  pattern.lastIndex = position;
  return pattern.test(text);
}

/**
 * Whether asterisks between these characters mean a product or a power, as in "280*3,5*1,19", "=B2*C2*D2" and "2**3", or all
 * folders of a path. Within a Latin word, only bold type is usual.
 */
export function isProduct(asterisks: string, before: string, after: string): boolean {
  if (asterisks.length > 1) return /\d\d|\/\//.test(before + after);
  // As in "净利润/收入*100%"
  if (/\d/.test(after)) return /[\p{L}\p{N})）\]%]/u.test(before);
  return /[a-z\d)\]%]/i.test(before) && /[a-z(]/i.test(after);
}
