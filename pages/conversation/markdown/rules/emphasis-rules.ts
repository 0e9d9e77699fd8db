import type { MarkdownIt as Parser } from 'markdown-it';

/** Letters and punctuation of Chinese, Japanese and Korean. */
const WRITTEN_WITHOUT_SPACES =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\u3001-\u303f\uff01-\uff60“”‘’…]/u;
const ASTERISK = 0x2a;
/** Asterisks with a meaning of their own. */
const LITERAL_ASTERISK = anyOf(
  // "单价*数量*(1-折扣)"
  /(?<=[\p{L}\p{N})）%])\*(?=\p{Script=Han}+\*(?:\d|[(（][^()（）*]*[-+*/%][^()（）]*[)）]))/u,
  // "***、**、*分别表示", "*** p<0.01"
  /\*{1,3}(?=(?:[、,] ?\*{1,3}){1,2} ?分别)|(?<=\*[、,] ?)\*{1,3}(?= ?分别)/u,
  /\*{1,3}(?= ?[pP] ?[<＜≤] ?0?\.\d+(?![\d*]))/u,
  // "*ST华仪" is a share with a warning.
  /\*(?=ST\p{Script=Han})/u,
  // "带*号的"
  /\*(?=号)/u,
  // "COUNT(*)", "“*”为必填项"
  /(?<=[(（“"'‘「])\*{1,3}(?=[)）”"'’」])/u,
  // "192.168.*.*"
  /(?<=\d\.)\*(?=\.\*)|(?<=\d\.(?:\*\.)+)\*/u,
  // "*.jpg、*.png"
  /\*(?=\.[a-z\d])/u,
);
/** "I had __1__ friends" */
const NUMBERED_BLANK = /_{2,}[(（]?\d{1,2}[)）]?_{2,}/uy;
/** "__init__.py", "src/__tests__/", but not "- __width__ - in pixels" */
const NAME_IN_CODE =
  /(?:__(?:init|main|name|file|pycache|dirname|proto)__|__[a-z\d_]+?__(?=\.[a-z]|[/("'])|(?<=[./"'])__[a-z\d_]+?__)(?!_)/y;
/** Behind one of these, a single asterisk mostly multiplies or hides a part of a name, as in "长*宽*高" and "王*明、李*华". */
const END_OF_WORD = /[\p{L}\p{N}\p{So}°)）\]】}%％`]/u;
/** Also within italics: "0.5g*3次", "不含税价*1.13" */
const PRODUCT = /(?:\d[a-z]{0,2}|[\p{Script=Han}%）)])\*[\d¥$]$/iu;
const ITALICS_WITHIN_WORD = anyOf(
  // "2*n* = 46", "Δ*G*"
  /(?<=[\d\p{Script=Greek}])\*\p{L}{1,2}\*(?![\p{L}\d(])/u,
  // "样本*t*检验", "和*Science*杂志", but not "本金*r*t"
  /(?<=\p{Script=Han})\*[\p{Script=Latin}\p{Script=Greek}][\p{Script=Latin}\d .'’-]*\*(?![\p{Script=Latin}\d])/u,
  // "点击*文件*（File）", but not "（单价*数量）*（1+税率）"
  /(?<=\p{Script=Han})\*(?=\p{Script=Han}(?:[^*、，。；和与及()（）]|[(（][^*()（）]*[)）])*\*(?![\p{L}\p{N}]))/u,
  // "传统的*分屏*模式", but not "期中*30% + 期末*40%"
  /(?<=[的地这那中是为在把将请要])\*(?=[^*+/=(（]+\*(?![\d(（]))/u,
);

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
        // "尾号****1234", but not "**获奖者：张****"
        const hidesText = run.length > 3 && (/\d\d/.test(before + after) || !this.isInBold());
        // "**Result:** p < 0.05"
        const endsBold = run.length === 2 && /\S/.test(before) && this.isInBold();
        const isSign = hidesText || (!endsBold && isAt(LITERAL_ASTERISK, this.src, start));
        if (isSign) return { ...run, can_open: false, can_close: false };
        if (!beginsMarkup(this.src, start, run.length)) run.can_open = false;
        if (run.length === 1) return this.singleAsterisk(run, start);
      }
      if (this.src.charAt(start) === '_') {
        if (run.length === 2 && isInName(this.src, start)) return { ...run, can_open: false, can_close: false };
        return isAt(NUMBERED_BLANK, this.src, start) ? { ...run, can_open: false } : withoutBlanks(run, before, after);
      }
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

    private singleAsterisk<Run extends { can_open: boolean; can_close: boolean }>(run: Run, start: number): Run {
      // One that can only close must not close half of a bold text's "**".
      const hasOpener = this.delimiters.some(({ marker, length, open }) => marker === ASTERISK && length !== 2 && open);
      const multiplies = PRODUCT.test(this.src.slice(Math.max(start - 3, 0), start + 2));
      return { ...run, can_close: run.can_close && (run.can_open || hasOpener) && !multiplies };
    }
  };
}

/** Whether asterisks can begin italics or bold type, and are no sign for a product, a power or all folders of a path. */
export function beginsMarkup(text: string, position: number, length: number): boolean {
  const before = text.charAt(position - 1);
  // As in "2**3" and a folder between slashes
  if (length > 1) return !/\d\d|\/\//.test(before + text.charAt(position + length));
  return !END_OF_WORD.test(before) || isAt(ITALICS_WITHIN_WORD, text, position);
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
  const isBlank = run.length > 3 || (run.length === 3 && !/[\p{L}\p{N}]/u.test(before + after));
  return {
    ...run,
    can_open: run.can_open && !isBlank && !/[/，、。；：,;:]/.test(after),
    can_close: run.can_close && !isBlank && !/[/，、]/.test(before),
  };
}

function anyOf(...patterns: RegExp[]): RegExp {
  return new RegExp(patterns.map(({ source }) => source).join('|'), 'uy');
}

/** Whether the underscores at this position begin or end a name such as "__init__". */
function isInName(text: string, position: number): boolean {
  return [position, text.lastIndexOf('__', position - 1)].some((start) => {
    NAME_IN_CODE.lastIndex = Math.max(start, 0);
    return NAME_IN_CODE.test(text) && position < NAME_IN_CODE.lastIndex;
  });
}

function isAt(pattern: RegExp, text: string, position: number): boolean {
  pattern.lastIndex = position;
  return pattern.test(text);
}
