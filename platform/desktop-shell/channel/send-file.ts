import { open, stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { extname } from 'node:path';
import { pipeline } from 'node:stream/promises';
import mime from 'mime';

/** Where the library knows no type, or one that is wrong for a workspace: it takes ".ts" for a video. */
const OWN_TYPES: Record<string, string> = {
  '.ts': 'text/plain',
  '.tsx': 'text/plain',
  '.jsonl': 'application/jsonl',
  '.vboard': 'application/vnd.velmor.board+json',
};
/** Large enough that a script of the pages goes out in one piece. */
const PIECE_BYTES = 1024 * 1024;

/** Answers with a file, or with the range of it that was asked for. Rejects before it answers when there is none. */
export async function sendFile(
  request: IncomingMessage,
  response: ServerResponse,
  path: string,
  headers: Record<string, string>,
): Promise<void> {
  const stats = await stat(path);
  // Opening a pipe or a device could block for ever.
  if (!stats.isFile()) throw new Error(`"${path}" is no file.`);
  const range = rangeOf(request.headers.range, stats.size);
  const { start, end } = range ?? { start: 0, end: stats.size - 1 };
  if (range && start > end) {
    response.writeHead(416, { 'Content-Range': `bytes */${stats.size}` }).end();
    return;
  }
  const file = await open(path);
  try {
    response.writeHead(range ? 206 : 200, {
      ...headers,
      'Content-Type': OWN_TYPES[extname(path).toLowerCase()] ?? mime.getType(path) ?? 'application/octet-stream',
      'Content-Length': end - start + 1,
      'Accept-Ranges': 'bytes',
      ...(range && { 'Content-Range': `bytes ${start}-${end}/${stats.size}` }),
    });
    if (stats.size === 0) response.end();
    else await pipeline(file.createReadStream({ start, end, highWaterMark: PIECE_BYTES, autoClose: false }), response);
  } finally {
    await file.close();
  }
}

/** Null for the whole file, which is also the answer to several ranges at once. */
function rangeOf(header: string | undefined, size: number): { start: number; end: number } | null {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? [];
  if (first) return { start: Number(first), end: last ? Math.min(Number(last), size - 1) : size - 1 };
  return last ? { start: Math.max(0, size - Number(last)), end: size - 1 } : null;
}
