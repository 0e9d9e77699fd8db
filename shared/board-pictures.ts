import type { CanvasElement, CanvasFile } from './board-document.ts';
import { fieldsOf } from './is-record.ts';

/** A board file may have 100 MB. What the pictures leave is for the drawing itself. */
const MAX_PICTURES_LENGTH = 90_000_000;

interface Pictures {
  elements: readonly CanvasElement[];
  files: Readonly<Record<string, CanvasFile>>;
}

/**
 * The files to store with the elements. Those of deleted pictures are stored too while there is room for them, because
 * the element may be restored.
 */
export function filesToStore({ elements, files }: Pictures): Record<string, CanvasFile> {
  return lengthOf(Object.values(files)) > MAX_PICTURES_LENGTH ? usedFiles({ elements, files }) : files;
}

export function usedFiles({ elements, files }: Pictures): Record<string, CanvasFile> {
  const used = new Set(elements.filter(({ isDeleted }) => !isDeleted).map(({ fileId }) => fileId));
  return Object.fromEntries(Object.entries(files).filter(([id]) => used.has(id)));
}

/** The used files that are not in `stored` and for which a board with the others has no room. */
export function filesWithoutRoom(scene: Pictures, stored: Pictures['files']): Set<unknown> {
  const files = Object.entries(filesToStore(scene));
  let length = lengthOf(files.filter(([id]) => id in stored).map(([, file]) => file));
  const refused = new Set<unknown>();
  for (const [id, file] of files) {
    if (id in stored) continue;
    const added = lengthOf([file]);
    if (length + added > MAX_PICTURES_LENGTH) refused.add(id);
    else length += added;
  }
  return refused;
}

/**
 * The files without the data of those that the other side has too. Page and host exchange boards in this form, because
 * their channel needs seconds for the pictures of a large board.
 */
export function withoutKnownData(files: Pictures['files'], known: Iterable<string>): Record<string, CanvasFile> {
  const ids = new Set(known);
  return mapFiles(files, (id, file) => (ids.has(id) ? { ...file, dataURL: '' } : file));
}

/** Undoes this with the files that are known here. One that is not known stays without data. */
export function withKnownData(files: Pictures['files'], known: Pictures['files']): Record<string, CanvasFile> {
  return mapFiles(files, (id, file) => (hasNoData(file) ? (known[id] ?? file) : file));
}

export function filesWithoutData(files: Pictures['files']): string[] {
  return Object.keys(files).filter((id) => hasNoData(files[id]));
}

function hasNoData(file: unknown): boolean {
  return fieldsOf(file).dataURL === '';
}

function mapFiles(files: Pictures['files'], map: (id: string, file: CanvasFile) => CanvasFile) {
  return Object.fromEntries(Object.entries(files).map(([id, file]) => [id, map(id, file)]));
}

/** In characters, each of which takes one byte in the file. */
function lengthOf(files: CanvasFile[]): number {
  return files.reduce((length, file) => length + String(fieldsOf(file).dataURL ?? '').length, 0);
}
