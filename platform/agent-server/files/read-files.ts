import { readFile, stat } from 'node:fs/promises';
import { realPathInside } from './confinement.ts';

const MAX_FILE_BYTES = 5 * 1024 * 1024;

/** The answer is one text that holds every file twice. */
const MAX_BATCH_BYTES = 10 * MAX_FILE_BYTES;

type ReadFile =
  { path: string; ok: true; content: string; contentBase64: string } | { path: string; ok: false; message: string };

/** Reads files of a workspace, in the order asked. One that cannot be read does not spoil the others. */
export async function readFiles(workspace: string, paths: readonly string[]): Promise<ReadFile[]> {
  const files: ReadFile[] = [];
  let remainingBytes = MAX_BATCH_BYTES;
  for (const path of paths) {
    try {
      const bytes = await readInside(workspace, path, remainingBytes);
      remainingBytes -= bytes.length;
      files.push({ path, ok: true, content: bytes.toString(), contentBase64: bytes.toString('base64') });
    } catch (error) {
      files.push({ path, ok: false, message: error instanceof Error ? error.message : String(error) });
    }
  }
  return files;
}

async function readInside(workspace: string, path: string, remainingBytes: number): Promise<Buffer> {
  const real = realPathInside(workspace, path);
  if (!real) throw new Error('The file lies outside the workspace');
  const entry = await stat(real);
  // Reading a pipe would never end.
  if (!entry.isFile()) throw new Error('Not a file');
  if (entry.size > MAX_FILE_BYTES) throw new Error('The file is larger than 5 MiB');
  if (entry.size > remainingBytes) throw new Error('Too much for one call; ask for this file again');
  return readFile(real);
}
