import { expect, test } from 'vitest';
import { stripJsonComments } from './strip-json-comments.ts';

test.each([
  ['a line comment, up to the line break', '{ // it\'s "one"\r\n"a": 1}', '{ \r\n"a": 1}'],
  ['a block comment over lines', '[1,/* 2,\n// */3]', '[1,3]'],
  ['a block comment that never ends', '[1] /* "x', '[1] '],
  ['a byte order mark in front', '\uFEFF// a\n{}', '\n{}'],
  ['trailing commas, also before a comment', '{"a": [1, ], /* b */\n}', '{"a": [1 ] \n}'],
])('drops %s', (_, text, plain) => {
  expect(stripJsonComments(text)).toBe(plain);
});

test.each([
  '{"url": "https://host/*/x*/"}',
  "{'url': 'https://host/*'}",
  '{"a": "say \\"//\\"", "b": "c:\\\\", "c": "//"}',
  '{"a": "1, ]", "b": ",}"}',
])('does not change the strings of %s', (text) => {
  expect(stripJsonComments(text)).toBe(text);
});
