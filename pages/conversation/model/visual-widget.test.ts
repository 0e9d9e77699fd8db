/*
 * Checks which drawings the sanitiser accepts and what it writes, and how widgets are parsed and
 * found in messages. Most cases wrap their content with `svgOf`, so that only the content decides
 * the result.
 */
import { expect, test } from 'vitest';
import { sanitizeSvg } from './svg-sanitizer.ts';
import { classifyVisualWidgetMessage, parseVisualWidget } from './visual-widget.ts';

const svgOf = (content: string) => `<svg viewBox="0 0 9 9" width="9" height="9">${content}</svg>`;
/**
 * Fills up with spaces to exactly `length` characters, frame included.
 */
const paddedTo = (length: number) => svgOf(' '.repeat(length - svgOf('').length));

test('a drawing keeps its shapes and its references, under new ids', () => {
  const svg = sanitizeSvg(
    svgOf(`<linearGradient id="g"/><rect class="a b" fill="url('#g')" stroke="url(b.svg#g)" onclick="x()"/>
      <a><text>link</text></a><text>A & <![CDATA[<B>]]><!-- & --></text>`),
  );
  // The id is a hash of the markup, so it is replaced by a fixed word before comparing.
  const id = /data-drawing-id="(\w+)"/.exec(svg ?? '')?.[1] ?? '';
  // The link goes together with its text, and so do the handler and the stroke that points to
  // another file. The bare "&" makes the first parse fail, so this also runs the repair, which
  // must leave the CDATA section and the comment alone.
  expect(svg?.replaceAll(id, 'ID').replace(/\n\s*/, '')).toBe(
    '<svg xmlns="http://www.w3.org/2000/svg" data-drawing-id="ID" viewBox="0 0 9 9" width="100%">' +
      '<linearGradient id="ID-g"/><rect class="ID-a ID-b" fill="url(#ID-g)"/><text>A &amp; &lt;B&gt;</text></svg>',
  );
});

test('a label may hold the names of HTML', () => {
  const label = (text: string) =>
    new DOMParser().parseFromString(sanitizeSvg(svgOf(`<text>${text}</text>`)) ?? '', 'text/xml').documentElement
      .textContent;
  // `&LT;` is a name in HTML but not in XML, so the repair decodes it. An unknown name stays as
  // plain text.
  expect(label('a&nbsp;&rarr; b &times; &lt;c&gt; &LT;d&gt; & &unknown; &#169;')).toBe(
    'a\u00a0→ b × <c> <d> & &unknown; ©',
  );
});

// The limit itself is still accepted. A text with a DOCTYPE is never repaired, so there a bare "&"
// is fatal.
test.each([
  ['the largest size', paddedTo(240_000), true],
  ['one character more', paddedTo(240_001), false],
  ['no view box', '<svg/>', false],
  ['another root', '<html viewBox="0 0 1 1"/>', false],
  ['an unclosed element', svgOf('<g>'), false],
  ['a bare ampersand after a DOCTYPE', `<!DOCTYPE svg>${svgOf('&')}`, false],
])('a drawing with %s', (_name, text, accepted) => {
  expect(sanitizeSvg(text) !== null).toBe(accepted);
});

test('a widget is read despite raw line breaks, and its texts are cleaned and cut', () => {
  const record = {
    title: `a\tb${'c'.repeat(100)}`,
    content: svgOf('\n'),
    loadingMessages: [' ', 7, ...'abcdefg'],
    status: 'done',
  };
  // `JSON.stringify` escapes the line break, and the replacement makes it a raw one, which strict
  // JSON forbids. The title is cut to 80 characters: "a b" and 77 times "c".
  expect(parseVisualWidget(JSON.stringify(record).replace('\\n', '\n'))).toMatchObject({
    title: `a b${'c'.repeat(77)}`,
    loadingMessages: [...'abcde'],
    status: 'ready',
  });
  expect(parseVisualWidget(svgOf(''))).toMatchObject({ title: '可视化说明', loadingMessages: [] });
  // A bare drawing is accepted, but the same drawing as a JSON string is not.
  for (const refused of [{ ...record, format: 'png' }, '7', JSON.stringify(svgOf('')), '{"content', null]) {
    expect(parseVisualWidget(refused)).toBeNull();
  }
});

// A fence inside a longer fence is only text, and one unfinished widget makes the message invalid
// despite a valid one before it.
test.each([
  ['no fence', 'absent'],
  ['```widgets\nx\n```', 'absent'],
  ['````md\n```widget\nx\n```\n````', 'absent'],
  [`- item\n  ~~~ Visual_Widget\n  ${svgOf('')}\n  ~~~`, 'valid'],
  [`\`\`\`widget\n${svgOf('')}\n\`\`\`\n\`\`\`widget\n{"content": "<svg`, 'invalid'],
])('the message %j is %s', async (text, kind) => {
  expect(await classifyVisualWidgetMessage(text)).toBe(kind);
});
