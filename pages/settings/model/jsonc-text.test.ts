/*
 * Checks how configuration text is formatted for the editor and which texts count as faulty.
 */
import { expect, it } from 'vitest';
import { jsonErrorOf, toPrettyJson } from './jsonc-text.ts';

// A reply may be the text itself, an object with the text in `content`, or any other object, which
// is printed whole.
it.each([
  ['a bare text', '{"a":/* one\ntwo */"x//y/*z*/"} // end', '{\n  "a": "x//y/*z*/"\n}'],
  ['a text that ends in a backslash', { content: '["C:\\\\" /* " */]' }, '[\n  "C:\\\\"\n]'],
  ['a trailing comma, unchanged', { content: '{"a": 1, // why\n}' }, '{"a": 1, // why\n}'],
  ['a key that stands twice, unchanged', '{"a": 1, "a": 2}', '{"a": 1, "a": 2}'],
  ['a missing file', { content: '' }, ''],
  ['another object', { a: 1 }, '{\n  "a": 1\n}'],
  ['no reply', null, ''],
])('shows %s', (_name, reply, text) => expect(toPrettyJson(reply)).toBe(text));

it('takes a blank text for valid, but not a comment', () => {
  expect(jsonErrorOf(' \n')).toBeNull();
  expect(jsonErrorOf('{} // note')).toContain('JSON');
});

it('names a key that stands twice in an object, whose first value would be lost', () => {
  // Only the outer "mcp" repeats. The one inside the string value is no key.
  expect(jsonErrorOf('{"mcp": {"a": {"b:": "\\"mcp\\": 1"}}, "a": 1, "mcp": {}}')).toContain('mcp');
  // Equal names in different objects are no repetition.
  expect(jsonErrorOf('[{"a": {"a": "a"}, "b": ["a", "a"]}, {"a": 1, "\\"a": 2}]')).toBeNull();
});
