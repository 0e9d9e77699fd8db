import { expect, test } from 'vitest';
import { en } from './en.ts';
import { zh } from './zh.ts';

/** The types hold the keys of the two together, but not what stands inside a text. */
function placeholdersOf(texts: object, path = ''): string[] {
  const entries = Object.entries(texts).filter(([key]) => !key.endsWith('_one'));
  return entries.flatMap(([key, value]) =>
    typeof value === 'string'
      ? `${path}${key}: ${[...new Set(value.match(/\{\{.*?\}\}/g))].sort()}`
      : placeholdersOf(value, `${path}${key}.`),
  );
}

test('every English text takes the values that its Chinese one takes', () => {
  expect(placeholdersOf(en).sort()).toEqual(placeholdersOf(zh).sort());
});
