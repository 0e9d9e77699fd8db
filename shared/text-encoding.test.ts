import { expect, test } from 'vitest';
import { decodeText } from './text-encoding.ts';

test.each([
  ['UTF-8', 'c2a3312c323030', '£1,200'],
  ['UTF-16', 'fffea3003100', '£1'],
  ['GBK', 'c8d5c6da2cd6ecc946bbf9', '日期,朱蒄基'],
  ['Windows-1252', '52e9756e696f6e2ca3312c323030', 'Réunion,£1,200'],
])('text in %s is read as it was written', (_, hex, text) => {
  expect(decodeText(Uint8Array.from(Buffer.from(hex, 'hex')))).toBe(text);
});
