/*
 * Follows one board across the 90,000,000 character limit for pictures: below it, at the switch to
 * used files only, and after an undo.
 */
import { expect, test } from 'vitest';
import type { CanvasFile } from './board-document.ts';
import { filesToStore, filesWithoutRoom } from './board-pictures.ts';

/**
 * The limit counts characters of `dataURL`, so a repeated letter is enough.
 */
const file = (id: string, megabytes: number): CanvasFile => ({
  id,
  mimeType: 'image/png',
  dataURL: 'x'.repeat(megabytes * 1_000_000),
  created: 0,
});
const picture = (fileId: string, isDeleted = false) => ({
  ...{ id: fileId, type: 'image', x: 0, y: 0, width: 9, height: 9 },
  fileId,
  isDeleted,
});

test('a deleted picture keeps its file until the board needs the room', () => {
  const files = { old: file('old', 60), next: file('next', 20), last: file('last', 20) };
  const { last, ...stored } = files;
  const elements = [picture('old', true), picture('next')];
  // 60 + 20 = 80 million fits, so the deleted picture's file stays.
  expect(Object.keys(filesToStore({ elements, files: stored }))).toEqual(['old', 'next']);

  const added = [...elements, picture('last')];
  // All three make 100 million, so "old" is dropped and 40 remain.
  expect(Object.keys(filesToStore({ elements: added, files }))).toEqual(['next', 'last']);
  expect(filesWithoutRoom({ elements: added, files }, stored).size).toBe(0);
  // Undoing the deletion leaves no room for the picture that is not stored yet.
  const restored = added.map((element) => ({ ...element, isDeleted: false }));
  // Stored files are counted first: 60 + 20 = 80, and another 20 would exceed 90.
  expect([...filesWithoutRoom({ elements: restored, files }, stored)]).toEqual([last.id]);
});
