import { expect, test } from 'vitest';
import { decodeAs, decodeText } from './text-encoding.ts';

test.each([
  ['UTF-8', 'c2a3312c323030', '£1,200'],
  ['UTF-8 with lost letters', '4d75efbfbd6f7a', 'Mu\uFFFDoz'],
  ['UTF-16', 'fffea3003100', '£1'],
  ['GBK', 'c8d5c6da2cd6ecc946bbf9', '日期,朱蒄基'],
  ['Windows-1252', '52e9756e696f6e2ca3312c323030', 'Réunion,£1,200'],
  ['Windows-1252 with signs', '84c96c616e93209620313820802c', '„Élan“ – 18 €,'],
])('text in %s is read as it was written', (_, hex, text) => {
  expect(decodeText(Uint8Array.from(Buffer.from(hex, 'hex')))).toBe(text);
});

test.each([
  ['XML in Shift_JIS', '<?xml version="1.0" encoding="Shift_JIS"?><a>', '93fa967b', '日本'],
  ['HTML in Big5', '<!doctype html>\n<html><head><meta charset=big5><p>', 'a4a4a4e5', '中文'],
  ['older HTML in EUC-KR', '<meta http-equiv="Content-Type" content="text/html; charset=euc-kr">', 'c7d1b1db', '한글'],
  ['XML in Windows-1251', "<?xml version='1.0' encoding='windows-1251'?>", 'cfd0c8c2c5d2', 'ПРИВЕТ'],
  ['GBK that claims to be UTF-8', '<meta charset="utf-8">', 'd6d0cec4', '中文'],
  ['GBK that names no known encoding', '<?xml version="1.0" encoding="unknown"?>', 'd6d0cec4', '中文'],
])('%s is read by its declaration if that can be true', (_, start, hex, text) => {
  const bytes = Buffer.concat([Buffer.from(start), Buffer.from(hex, 'hex')]);
  expect(decodeText(Uint8Array.from(bytes))).toBe(start + text);
});

test.each([
  ['iso-8859-1', '3138208020968184', '18 € –\x81„'],
  ['GB2312', 'd6d081308432ceca80', '中\xA0问€'],
])('an encoding with the name %s is read as browsers read it', (name, hex, text) => {
  expect(decodeAs(name, Uint8Array.from(Buffer.from(hex, 'hex')))).toBe(text);
});
