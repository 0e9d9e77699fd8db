import type { MarkdownIt as Parser, StateBlock } from 'markdown-it';
import { isOpenableAddress } from '../local-address.ts';
import { lineText, readParagraph } from './block-line.ts';
import { settingsOf } from './render-settings.ts';

const FILE_SCHEME = /^\s*file:/i;
/**
 * An address may have Chinese letters, but right behind a domain, a port or the name of a file they go on with the sentence.
 * Two asterisks end a bold text.
 */
const END_OF_ADDRESS = /(?<=\.[a-z][a-z\d]{1,5}|:\d+)(?=\p{Script=Han})|\*\*(?![a-z\d/])|\s|$/iu;
/** Up to the closing parenthesis. The name may have some itself, as in "report (1).pdf". */
const TEXT_WITH_SPACES =
  /^(?!(?!file:)[a-z][a-z\d+.-]+:)(?:[^\s()<>]|\([^\n()<>]*\))+(?: +(?!["'])(?:[^\s()<>]|\([^\n()<>]*\))+)+(?= *\))/i;
const END_OF_PATH = /(?:\/|\.[a-z][a-z\d]{0,9}(?:[#:][^/]*)?)$/i;
const MAX_PATH_LENGTH = 1000;
const SOURCE = /^\[\^?\d{1,3}\]: *https?:/;
const CODE = /```.*?```|`[^`\n]*`/gs;
/** "[text][1]", but not "[1][2]" */
const LINK_TO_NUMBER = /\[(?!\d+\])[^[\]\n]+\]\[\d{1,3}\]/;

/**
 * Only addresses with a scheme become links, and "file:" addresses are kept as written. Links that cannot be opened are
 * plain text, with the address as their title.
 */
export function links(parser: Parser): void {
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
  parser.block.ruler.before('reference', 'source_list', sourceList);
  const normalize = parser.normalizeLink.bind(parser);
  const validate = parser.validateLink.bind(parser);
  const shown = parser.normalizeLinkText.bind(parser);
  // A copied address would end at the first blank.
  parser.normalizeLinkText = (url) => shown(url).replaceAll(' ', '%20');
  parser.normalizeLink = (url) => (FILE_SCHEME.test(url) ? url : normalize(url));
  parser.validateLink = (url) => FILE_SCHEME.test(url) || validate(url);
  parser.renderer.rules.link_open = (tokens, index, options, env, renderer) => {
    const link = tokens[index];
    const end = tokens.find(({ type }, place) => place > index && type === 'link_close');
    const address = String(link?.attrGet('href') ?? '');
    // Old pages leave the scheme out, so that it is their own.
    if (address.startsWith('//')) link?.attrSet('href', `https:${address}`);
    else if (/^www\.[a-z\d-]+\.[a-z]/i.test(address)) link?.attrSet('href', `https://${address}`);
    else if (link && end && !isOpenableAddress(address, settingsOf(env).workingDir)) {
      link.attrs = [['title', address]];
      link.tag = end.tag = 'span';
      // As in "std::vector<std::string>"
      const text = tokens[index + 1];
      if (link.markup === 'autolink' && text) text.content = `<${text.content}>`;
    }
    return renderer.renderToken(tokens, index, options);
  };
}

/** The standard shows no definition of a link, but lines such as "[1]: https://a.com" are mostly a list of sources. */
function sourceList(state: StateBlock, startLine: number, endLine: number): boolean {
  const isSource = SOURCE.test(lineText(state, startLine)) && !LINK_TO_NUMBER.test(state.src.replace(CODE, ''));
  return isSource && readParagraph(state, startLine, endLine);
}

/**
 * The standard requires "%20" or "<…>" for a file name with spaces, and would show the source of the link. Models often
 * write the name as it is. A quotation mark may begin the link's title.
 */
export function pathWithSpaces(parser: Parser): Parser['helpers']['parseLinkDestination'] {
  const { parseLinkDestination } = parser.helpers;
  return (text, start, max) => {
    const [path = ''] = TEXT_WITH_SPACES.exec(text.slice(start, Math.min(max, start + MAX_PATH_LENGTH))) ?? [];
    if (!END_OF_PATH.test(path)) return parseLinkDestination(text, start, max);
    return { ok: true, pos: start + path.length, str: path };
  };
}
