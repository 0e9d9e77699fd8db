import MarkdownIt, { type MarkdownIt as Parser } from 'markdown-it';
import { admonitions } from './admonition-rule.ts';
import { citations } from './citation-rule.ts';
import { renderFence } from './code-fence.ts';
import { renderInlineCode } from './inline-code-rule.ts';
import { math } from './math-rules.ts';
import { pictures } from './picture-rule.ts';
import { pipeTables } from './pipe-table-rule.ts';
import type { MarkdownRenderSettings } from './render-settings.ts';
import { unfinishedText } from './unfinished-text.ts';

const FILE_SCHEME = /^\s*file:/i;

/** Raw HTML stays off, and every rule escapes what it takes from the source: the result goes into the page as it is. */
const markdownParser = new MarkdownIt({ html: false, linkify: true, breaks: true })
  .use(links)
  .use(pipeTables)
  .use(math)
  .use(citations)
  .use(pictures)
  .use(admonitions)
  .use(unfinishedText);
markdownParser.renderer.rules.code_inline = renderInlineCode;
markdownParser.renderer.rules.fence = renderFence;

/** The HTML of each top-level block of the source. An inline render is one block. */
export function renderBlocks(source: string, settings: MarkdownRenderSettings): string[] {
  const env = { settings };
  if (settings.inline) return [markdownParser.renderInline(source, env)];

  const tokens = markdownParser.parse(source, env);
  const blocks: string[] = [];
  let start = 0;
  let depth = 0;
  for (const [index, { nesting }] of tokens.entries()) {
    depth += nesting;
    if (depth > 0) continue;
    blocks.push(markdownParser.renderer.render(tokens.slice(start, index + 1), markdownParser.options, env));
    start = index + 1;
  }
  return blocks;
}

/** Only addresses with a scheme become links, and "file:" addresses are kept as written. */
function links(parser: Parser): void {
  parser.linkify.set({ fuzzyLink: false, fuzzyEmail: false, fuzzyIP: false });
  parser.linkify.add('file:', {
    validate: (text, position) => /^\/\/[^\s<>'"]+/.exec(text.slice(position))?.[0].length ?? 0,
  });
  const normalize = parser.normalizeLink.bind(parser);
  const validate = parser.validateLink.bind(parser);
  parser.normalizeLink = (url) => (FILE_SCHEME.test(url) ? url : normalize(url));
  parser.validateLink = (url) => FILE_SCHEME.test(url) || validate(url);
}
