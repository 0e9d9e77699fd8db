/*
 * Runs the unsent-text store against `localStorage`, which is emptied before each test because the
 * owner and the texts persist there.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { claimUnsentTexts, readUnsentText, readUnsentTexts, writeUnsentText } from './unsent-texts.ts';

beforeEach(() => localStorage.clear());

test('unsent texts belong to one user, until another one signs in', () => {
  // Without an owner key the write returns early, so nothing is stored.
  writeUnsentText('chat', 'Before the sign-in');
  expect(readUnsentText('chat')).toBeUndefined();
  expect(claimUnsentTexts('Ann')).toBe(true);
  writeUnsentText('chat', 'Hello');
  expect([claimUnsentTexts('Ann'), readUnsentText('chat')]).toEqual([true, 'Hello']);
  expect([claimUnsentTexts('Bob'), readUnsentText('chat')]).toEqual([false, undefined]);
});

test('the oldest texts go when there are too many, and a damaged one reads as none', () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  claimUnsentTexts('Ann');
  for (let age = 0; age < 201; age += 1) {
    // A higher number means an older text: `draft.0` is stamped 1,000,000 and `draft.200` is
    // stamped 999,800.
    vi.setSystemTime(1_000_000 - age);
    writeUnsentText(`draft.${age}`, age);
  }
  vi.useRealTimers();
  // Writing does not enforce the limit; claiming does. Of 201 texts it keeps the 200 newest, so
  // `draft.200` goes.
  claimUnsentTexts('Ann');
  const texts = readUnsentTexts('draft.');
  expect([texts.size, texts.get('0'), texts.get('199'), texts.has('200')]).toEqual([200, 0, 199, false]);
  // `{` does not parse, so `read` returns an empty record, whose `value` is undefined.
  localStorage.setItem('velmor.unsent.draft.0', '{');
  expect(readUnsentText('draft.0')).toBeUndefined();
});
