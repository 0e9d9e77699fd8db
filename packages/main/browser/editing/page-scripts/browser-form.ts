const COMMENTS = /<!--[\s\S]*?-->|<[!?][^>]*>/g;
/** Their content is text in every form. */
const TEXT_ELEMENTS = /<(script|style|textarea|title)\b[\s\S]*?<\/\1\s*>/gi;
const TAGS = /<(\/?)([a-z][^\s/>]*)(?:"[^"]*"|'[^']*'|[^"'>])*>/gi;
/** Of a page's template, such as "{% for %}", "{{ name }}" or "<% if %>". Scripts and styles have braces, too. */
const TEMPLATE_SIGNS = /\{[^{}<]*\}|<[%#][^>]*>/g;
/** Such as the front matter of a page from which a site is built. */
const TEXT_BEFORE_TAGS = /^\s*[^<\s]/;
const START_OF_PAGE = /<(?:!doctype|html|head|body)\b/i;

/**
 * Whether the browser's form of a text has all that its author has written, in the same order. The browser moves a text
 * that stands directly in a table in front of it, and the tags of a head behind a text in it. It also writes "&gt;" in a
 * template's condition, and `=""` behind its words within a tag. Without a template, moved tags look the same.
 *
 * The browser's form always has a root, a head and a body. In a template, these must neither get around a part of a
 * page nor take up a text that stands in none of the file's elements.
 */
export function hasAuthorsOrder(text: string, browserForm: string): boolean {
  const [written, given] = [text, browserForm].map((html) => html.replace(/\r\n?/g, '\n').replace(COMMENTS, ''));
  if (signsOf(written) !== signsOf(given)) return false;
  const isTemplate = TEXT_BEFORE_TAGS.test(written ?? '') || signsOf(written?.replace(TEXT_ELEMENTS, '')) !== '';
  if (isTemplate && !START_OF_PAGE.test(text)) return false;
  const wanted = unitsOf(written, isTemplate);
  let found = 0;
  let isInAddedTag = false;
  for (const unit of unitsOf(given, isTemplate)) {
    const isTag = unit.startsWith('\uE000');
    // The browser's form may have more tags.
    if (unit !== wanted[found]) isInAddedTag = isTag;
    else if (isInAddedTag && !isTag) return false;
    else {
      isInAddedTag = false;
      found += 1;
    }
  }
  return found === wanted.length;
}

function signsOf(html = ''): string {
  return (html.replaceAll('&quot;', '"').match(TEMPLATE_SIGNS) ?? []).join('\n');
}

/** The characters of the texts, and the names of the opening tags if these are wanted. */
function unitsOf(html = '', withTags: boolean): string[] {
  const marked = html
    .replace(TEXT_ELEMENTS, '')
    .replace(TAGS, (_, slash, name) => (slash || !withTags ? '' : `\uE000${name.toLowerCase()}\uE001`))
    .replaceAll('<', '&lt;');
  // The author may have written any character as a reference.
  const text = new DOMParser().parseFromString(`<textarea>${marked}</textarea>`, 'text/html').body.textContent;
  return text?.match(/\uE000[^\uE001]*\uE001|\S/gu) ?? [];
}
