import type { MarkdownIt as Parser } from 'markdown-it';

/** Letters and punctuation of Chinese, Japanese and Korean. */
const WRITTEN_WITHOUT_SPACES =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\u3001-\u303f\uff01-\uff60“”‘’…]/u;
const CLOSING_MARK = /[、，。；：！？）》」』】]/;
const SIGN_OF_TEXT = new RegExp(
  [
    // "长*宽*高", "B2*C2", "2**10", "138***5678", "王*明", but not "是*重点*。"
    /(?<=\p{Script=Han})\*(?=[\p{Script=Han}\d(（])(?![^*、，。；：！？]*\*[\p{Pe}、，。；：！？])/u,
    /(?<=[\d)）])\*(?=[\p{L}\d(（])|(?<=\d)\*{2,3}(?=\d)/u,
    // "COUNT(*)", "“*”为必填项"
    /(?<=[(（])\*(?=[)）])|(?<=["“])\*(?=["”])/u,
    // "*.jpg", "src/*.ts", "192.168.*.*"
    /(?<=^|[\s./、，；;(（])\*(?=\.(?:[a-z\d*]|$))/u,
  ]
    .map(({ source }) => source)
    .join('|'),
  'uy',
);

/** The standard is made for English: it expects spaces around marked text, and no asterisks in the text itself. */
export function emphasis(parser: Parser): void {
  parser.inline.State = class extends parser.inline.State {
    override scanDelims(start: number, canSplitWord: boolean) {
      const run = super.scanDelims(start, canSplitWord);
      const end = start + run.length;
      const [before, after] = [this.src.charAt(start - 1), end < this.posMax ? this.src.charAt(end) : ''];
      // "尾号****1234", "姓名：____"
      const isBlank = run.length > (this.src.charAt(start) === '_' ? 2 : 3);
      SIGN_OF_TEXT.lastIndex = start;
      if (isBlank || SIGN_OF_TEXT.test(this.src)) return { ...run, can_open: false, can_close: false };
      // "**注意：**请", but not "张**、李**"
      const isFree = canSplitWord && run.length > 1 && WRITTEN_WITHOUT_SPACES.test(before + after);
      // "20cm*30cm"
      const multiplies = run.length === 1 && /\p{LC}/u.test(before);
      return {
        ...run,
        can_open: (isFree ? /\S/.test(after) : run.can_open) && !CLOSING_MARK.test(after) && !multiplies,
        can_close: isFree ? /\S/.test(before) : run.can_close,
      };
    }
  };
}
