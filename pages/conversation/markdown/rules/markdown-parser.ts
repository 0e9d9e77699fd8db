import { percentDecoded } from '@velmor/shared/percent-decoding';
import MarkdownIt, { type Env, type MarkdownIt as Parser, type Token } from 'markdown-it';
import { isOpenableAddress } from '../local-address.ts';
import { admonitions } from './admonition-rule.ts';
import { citations } from './citation-rule.ts';
import { renderFence } from './code-fence.ts';
import { renderInlineCode } from './inline-code-rule.ts';
import { listNumbers } from './list-numbers.ts';
import { math } from './math-rules.ts';
import { pictures } from './picture-rule.ts';
import { pipeTables } from './pipe-table-rule.ts';
import { type MarkdownRenderSettings, settingsOf } from './render-settings.ts';
import { isProduct, unfinishedText } from './unfinished-text.ts';

const FILE_SCHEME = /^\s*file:/i;
/**
 * The standard accepts any word as the address of a link definition, and shows no definition. So "[小明]: 你好！" or
 * "[^1]: 见附录" would be missing from the text.
 */
const DEFINED_ADDRESS = /^(?:[a-z][a-z\d+.-]+:|#)|\/|\.[a-z][a-z\d]{0,9}(?:[?#:].*)?$|^license$/i;
/** Up to the closing parenthesis. The name may have some itself, as in "report (1).pdf". */
const TEXT_WITH_SPACES =
  /^(?!(?!file:)[a-z][a-z\d+.-]+:)(?:[^\s()<>]|\([^\n()<>]*\))+(?: +(?!["'])(?:[^\s()<>]|\([^\n()<>]*\))+)+(?= *\))/i;
const END_OF_PATH = /(?:\/|\.[a-z][a-z\d]{0,9}(?:[#:][^/]*)?)$/i;
const MAX_PATH_LENGTH = 1000;
const FORMULA_OPENER = /^(\$\$|\\\[)/m;
const LINE_START = /(?<=\n|\r(?!\n))/;
/** Letters and punctuation of Chinese, Japanese and Korean. */
const WRITTEN_WITHOUT_SPACES =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\u3001-\u303f\uff01-\uff60“”‘’…]/u;
const ASTERISK = 0x2a;
const CHINESE_LETTER = /\p{Script=Han}/u;
/** Words with which a Chinese sentence goes on behind an address. Within a name, a single one is too common. */
const VERBS = '即可|就能|就可|可以|查看|访问|打开|进入|看到|下载';
const PARTICLES = '后|里|中|上|的|来|并|和|或';
/** Up to the next mark, the rest is no part of an address either. */
const REST = '[^\\s/.?=&%#]*(?:[\\s，。；：、！？）]|$)';
/**
 * Chinese goes on right behind an address. As an address may have Chinese letters too, it ends only where that is clear:
 * behind a domain, a port or the name of a file, and before words that go on with the sentence, except in the names of
 * encyclopedias and sections. Two asterisks end a bold text.
 */
const END_OF_ADDRESS = new RegExp(
  [
    '(?<=\\.[a-z][a-z\\d]{1,5}|:\\d+)(?=\\p{Script=Han})',
    `(?<=^//[^/\\s]+/)(?=(?:${VERBS})${REST})`,
    `(?<!(?:[?#]|/wiki/|/item/)\\S*)(?<=[a-z])(?=(?:${VERBS}|${PARTICLES})${REST})`,
    '\\*\\*(?![a-z\\d/])',
    '\\s|$',
  ].join('|'),
  'iu',
);
/** An asterisk with a meaning of its own: "单价*数量*(1-折扣)", "*ST华仪" (a share with a warning) and "COUNT(*)". */
const LITERAL_ASTERISK =
  /(?<=[\p{L}\p{N})）%])\*(?=\p{Script=Han}+\*(?:\d|[(（][^()（）*]*[-+*/%][^()（）]*[)）]))|\*(?=ST\p{Script=Han})|(?<=\()\*(?=\))/uy;
/** A variable in italics behind its factor, as in "2*n* = 46". */
const ITALIC_VARIABLE = /(?<=\d)\*\p{L}{1,2}\*(?![\p{L}\d(])/uy;
/** The growing block can still merge with the previous one: "2" does when it becomes the list item "2.". */
const UNSETTLED_BLOCKS = 2;

/** Finds the blocks of a text, and all link definitions. */
const blockParser = createParser();
blockParser.core.ruler.enableOnly(['normalize', 'block', 'unfinished_text']);
const isValidLink = blockParser.validateLink.bind(blockParser);
blockParser.validateLink = (url) => isValidLink(url) && DEFINED_ADDRESS.test(percentDecoded(url) ?? url);
/** Parses the text in them, which takes most of the time. So it is done block by block. */
const textParser = createParser();
textParser.core.ruler.disable(['normalize', 'block', 'unfinished_text']);
textParser.helpers = { ...textParser.helpers, parseLinkDestination: pathWithSpaces(textParser) };

/**
 * Raw HTML is off, and every rule must escape what it takes from the source, because the result is inserted into the
 * page.
 */
function createParser(): Parser {
  const parser = new MarkdownIt({ html: false, linkify: true, breaks: true })
    .use(links)
    .use(boldInChinese)
    .use(pipeTables)
    .use(math)
    .use(citations)
    .use(pictures)
    .use(admonitions)
    .use(englishPunctuation)
    .use(listNumbers)
    .use(unfinishedText);
  parser.renderer.rules.code_inline = renderInlineCode;
  parser.renderer.rules.fence = renderFence;
  return parser;
}

/**
 * The start of a streaming text whose blocks further tokens cannot change. It is not parsed again, so a link whose
 * address is defined in another block may stay plain text until the final render.
 */
export interface SettledText {
  source: string;
  blocks: string[];
}

/**
 * The HTML of each top-level block of the source. An inline render is one block.
 * @param settled From an earlier render with the same settings. This render extends it.
 */
export function renderBlocks(source: string, settings: MarkdownRenderSettings, settled?: SettledText): string[] {
  const env = { settings };
  if (settings.inline) return [htmlOf(blockParser.parseInline(source, env), env)];

  const rest = source.slice(settled?.source.length);
  const blocks = topLevelBlocks(blockParser.parse(rest, env));
  const htmls = blocks.map((tokens) => htmlOf(tokens, env));
  const all = [...(settled?.blocks ?? []), ...htmls];
  // What was rendered without a library will look different once that has loaded.
  if (settled && settings.pendingLoads.size === 0) settle(settled, rest, blocks, htmls);
  return all;
}

/** The top-level blocks of a long text. Each has its source's text, and is rendered when it is needed. */
export function unrenderedBlocks(source: string, settings: MarkdownRenderSettings) {
  const env = { settings };
  return topLevelBlocks(blockParser.parse(source, env)).map((tokens) => ({
    text: tokens.map(({ content }) => content).join('\n'),
    isHeading: tokens[0]?.type === 'heading_open',
    render: () => htmlOf(tokens, env),
  }));
}

function htmlOf(tokens: Token[], env: Env): string {
  const state = new textParser.core.State('', textParser, env);
  state.tokens = tokens;
  textParser.core.process(state);
  return textParser.renderer.render(state.tokens, textParser.options, env);
}

function topLevelBlocks(tokens: Token[]): Token[][] {
  const blocks: Token[][] = [];
  let start = 0;
  let depth = 0;
  for (const [index, { nesting }] of tokens.entries()) {
    depth += nesting;
    if (depth > 0) continue;
    blocks.push(tokens.slice(start, index + 1));
    start = index + 1;
  }
  return blocks;
}

function settle(settled: SettledText, source: string, blocks: Token[][], htmls: string[]): void {
  // A formula that is not closed yet stands as paragraphs, which its closer joins however many they are.
  const openFormula = blocks.findIndex(
    ([first, text]) => first?.type === 'paragraph_open' && FORMULA_OPENER.test(text?.content ?? ''),
  );
  const count = Math.min(blocks.length - UNSETTLED_BLOCKS, openFormula < 0 ? blocks.length : openFormula);
  const line = blocks[count]?.[0]?.map?.[0];
  if (count <= 0 || line === undefined) return;
  settled.source += source.split(LINE_START, line).join('');
  settled.blocks.push(...htmls.slice(0, count));
}

/**
 * Only addresses with a scheme become links, and "file:" addresses are kept as written. Links that cannot be opened are
 * plain text, with the address as their title.
 */
function links(parser: Parser): void {
  parser.linkify.set({ fuzzyLink: false, fuzzyEmail: false, fuzzyIP: false });
  parser.linkify.add('file:', {
    validate: (text, position) => /^\/\/[^\s<>'"]+/.exec(text.slice(position))?.[0].length ?? 0,
  });
  for (const scheme of ['http:', 'https:']) {
    parser.linkify.add(scheme, {
      validate(text, position, { re }) {
        const address = re.get_http_validator();
        address.lastIndex = position;
        const end = position + text.slice(position).search(END_OF_ADDRESS);
        return address.exec(text.slice(0, end))?.[0].length ?? 0;
      },
    });
  }
  const normalize = parser.normalizeLink.bind(parser);
  const validate = parser.validateLink.bind(parser);
  parser.normalizeLink = (url) => (FILE_SCHEME.test(url) ? url : normalize(url));
  parser.validateLink = (url) => FILE_SCHEME.test(url) || validate(url);
  parser.renderer.rules.link_open = (tokens, index, options, env, renderer) => {
    const link = tokens[index];
    const end = tokens.find(({ type }, place) => place > index && type === 'link_close');
    const address = String(link?.attrGet('href') ?? '');
    // Old pages leave the scheme out, so that it is their own.
    if (address.startsWith('//')) link?.attrSet('href', `https:${address}`);
    else if (link && end && !isOpenableAddress(address, settingsOf(env).workingDir)) {
      link.attrs = [['title', address]];
      link.tag = end.tag = 'span';
    }
    return renderer.renderToken(tokens, index, options);
  };
}

/**
 * The standard requires "%20" or "<…>" for a file name with spaces, and would show the source of the link. Models often
 * write the name as it is. A quotation mark may begin the link's title.
 */
function pathWithSpaces(parser: Parser): Parser['helpers']['parseLinkDestination'] {
  const { parseLinkDestination } = parser.helpers;
  return (text, start, max) => {
    const [path = ''] = TEXT_WITH_SPACES.exec(text.slice(start, Math.min(max, start + MAX_PATH_LENGTH))) ?? [];
    if (!END_OF_PATH.test(path)) return parseLinkDestination(text, start, max);
    return { ok: true, pos: start + path.length, str: path };
  };
}

/**
 * The standard ends a bold text after punctuation only before a space or more punctuation. Chinese has no spaces there,
 * so "**注意：**请" and "**100%**的" would show their asterisks. A beginning before punctuation is the same case.
 */
function boldInChinese(parser: Parser): void {
  parser.inline.State = class extends parser.inline.State {
    override scanDelims(start: number, canSplitWord: boolean) {
      const run = super.scanDelims(start, canSplitWord);
      const end = start + run.length;
      const [before, after] = [this.src.charAt(start - 1), end < this.posMax ? this.src.charAt(end) : ''];
      if (this.src.charAt(start) === '*') {
        const isTimes = isProduct(this.src.slice(start, end), before, after) && !isAt(ITALIC_VARIABLE, this.src, start);
        if (run.length === 1) return this.singleAsterisk({ ...run, can_open: run.can_open && !isTimes }, start);
        if (isTimes) return { ...run, can_open: false };
      }
      // A single asterisk may be a footnote's sign, and underscores may be part of a name.
      if (!canSplitWord || run.length < 2) return run;
      if (!WRITTEN_WITHOUT_SPACES.test(before + after)) return run;
      return { ...run, can_open: /\S/.test(after), can_close: /\S/.test(before) };
    }

    private singleAsterisk<Run extends { can_open: boolean; can_close: boolean }>(run: Run, start: number): Run {
      if (isAt(LITERAL_ASTERISK, this.src, start)) return { ...run, can_open: false, can_close: false };
      // One that can only close must not close half of a bold text's "**".
      const hasOpener = this.delimiters.some(({ marker, length, open }) => marker === ASTERISK && length !== 2 && open);
      return { ...run, can_close: run.can_close && (run.can_open || hasOpener) };
    }
  };
}

function isAt(pattern: RegExp, text: string, position: number): boolean {
  pattern.lastIndex = position;
  return pattern.test(text);
}

/** A paragraph, heading, list item or cell without Chinese has the quotes and dashes of the Latin font. */
function englishPunctuation(parser: Parser): void {
  parser.core.ruler.push('english_punctuation', ({ tokens }) => {
    for (const [index, { type, content }] of tokens.entries()) {
      if (type !== 'inline' || !/[“”–—…]/.test(content) || CHINESE_LETTER.test(content)) continue;
      const paragraph = tokens[index - 1];
      // The paragraphs of a list without blank lines have no element.
      const element = paragraph?.hidden ? tokens[index - 2] : paragraph;
      if (element?.nesting === 1) element.attrJoin('class', 'markdown-english');
    }
  });
}
