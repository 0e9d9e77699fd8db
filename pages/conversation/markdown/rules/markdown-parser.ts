import { percentDecoded } from '@velmor/shared/percent-decoding';
import MarkdownIt, { type Env, type MarkdownIt as Parser, type Token } from 'markdown-it';
import { admonitions } from './admonition-rule.ts';
import { citations } from './citation-rule.ts';
import { renderFence } from './code-fence.ts';
import { codeBlocks } from './code-rules.ts';
import { comparisons } from './comparison-rule.ts';
import { emphasis } from './emphasis-rules.ts';
import { growingText } from './growing-text.ts';
import { renderInlineCode } from './inline-code-rule.ts';
import { links, pathWithSpaces } from './link-rules.ts';
import { listNumbers } from './list-numbers.ts';
import { math } from './math-rules.ts';
import { pictures } from './picture-rule.ts';
import { pipeTables } from './pipe-table-rule.ts';
import type { MarkdownRenderSettings } from './render-settings.ts';

/**
 * The standard accepts any word as the address of a link definition, and shows no definition. So "[小明]: 你好！" or
 * "[^1]: 见附录" would be missing from the text.
 */
const DEFINED_ADDRESS = /^(?:[a-z][a-z\d+.-]+:|#)|\/|\.[a-z][a-z\d]{0,9}(?:[?#:].*)?$|^license$/i;
/** "[现金](不超过5000元)" and "[Cu(NH₃)₄](OH)₂" are no links, either. */
const TEXT_IN_PARENTHESES = /\p{Script=Han}|^(?:[A-Z][a-z]?[\d₀-₉]*){1,2}$/u;
const FORMULA_OPENER = /^(\$\$|\\\[)/m;
const LINE_START = /(?<=\n|\r(?!\n))/;
const CHINESE_LETTER = /\p{Script=Han}/u;
/** The growing block can still merge with the previous one: "2" does when it becomes the list item "2.". */
const UNSETTLED_BLOCKS = 2;

const BLOCK_RULES = ['waiting_signs', 'normalize', 'block', 'unclosed_text'];

/** Finds the blocks of a text, and all link definitions. */
const blockParser = createParser();
blockParser.core.ruler.enableOnly(BLOCK_RULES);
const isValidLink = blockParser.validateLink.bind(blockParser);
blockParser.validateLink = (url) => isValidLink(url) && DEFINED_ADDRESS.test(percentDecoded(url) ?? url);
/** Parses the text in them, which takes most of the time. So it is done block by block. */
const textParser = createParser();
textParser.core.ruler.disable(BLOCK_RULES);
textParser.validateLink = (url) => {
  const address = percentDecoded(url) ?? url;
  return isValidLink(url) && (DEFINED_ADDRESS.test(address) || !TEXT_IN_PARENTHESES.test(address));
};
textParser.helpers = { ...textParser.helpers, parseLinkDestination: pathWithSpaces(textParser) };

/**
 * Raw HTML is off, and every rule must escape what it takes from the source, because the result is inserted into the
 * page.
 */
function createParser(): Parser {
  const parser = new MarkdownIt({ html: false, linkify: true, breaks: true })
    .use(links)
    .use(emphasis)
    .use(comparisons)
    .use(codeBlocks)
    .use(pipeTables)
    .use(math)
    .use(citations)
    .use(pictures)
    .use(admonitions)
    .use(englishPunctuation)
    .use(listNumbers)
    .use(growingText);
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
  const unclosedFormula = blocks.findIndex(
    ([first, text]) => first?.type === 'paragraph_open' && FORMULA_OPENER.test(text?.content ?? ''),
  );
  const count = Math.min(blocks.length - UNSETTLED_BLOCKS, unclosedFormula < 0 ? blocks.length : unclosedFormula);
  const line = blocks[count]?.[0]?.map?.[0];
  if (count <= 0 || line === undefined) return;
  settled.source += source.split(LINE_START, line).join('');
  settled.blocks.push(...htmls.slice(0, count));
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
