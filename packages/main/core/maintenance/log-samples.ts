import { createReadStream } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { createGunzip } from 'node:zlib';
import { AGENT_LOG_FOLDERS } from '../log/log-manager.ts';
import { redactLogText } from './redact-log-text.ts';

export const SAMPLE_BYTES = 2 * 1024 * 1024;
/** Read ahead of the sample, so that a secret is still recognised when the cut falls between its key and its value. */
const CONTEXT_BYTES = 16 * 1024;

export function listHostLogs(logFolder: string): Promise<string[]> {
  return newestFiles([logFolder], /\.(log|gz)$/);
}

export async function listRecentZarnLogs(userDataFolder: string, count = 3): Promise<string[]> {
  const folders = AGENT_LOG_FOLDERS.map((folder) => join(userDataFolder, folder));
  return (await newestFiles(folders, /\.log$/)).slice(0, count);
}

/** Reads the ends of log files, one file at a time: all share one buffer. */
export class LogTailReader {
  private readonly ring = Buffer.allocUnsafe(CONTEXT_BYTES + SAMPLE_BYTES);

  /** Gives the last bytes of the file, or of its content if it is compressed, with the secrets masked. */
  async read(path: string, size: number): Promise<{ content: Buffer; includedBytes: number }> {
    const keepEnd = (chunks: AsyncIterable<Buffer>) => this.endOf(chunks);
    const end = path.endsWith('.gz')
      ? await pipeline(createReadStream(path), createGunzip(), keepEnd)
      : await keepEnd(createReadStream(path, { start: Math.max(0, size - this.ring.length) }));
    const includedBytes = Math.min(end.length, SAMPLE_BYTES);
    const context = redactLogText(end.toString('utf8', 0, end.length - includedBytes));
    return { content: Buffer.from(redactLogText(end.toString()).slice(context.length)), includedBytes };
  }

  private async endOf(chunks: AsyncIterable<Buffer>): Promise<Buffer> {
    const { ring } = this;
    let total = 0;
    for await (const chunk of chunks) {
      const copied = chunk.copy(ring, total % ring.length);
      chunk.copy(ring, 0, copied);
      total += chunk.length;
    }
    if (total <= ring.length) return ring.subarray(0, total);
    // Three reversals rotate the oldest byte to the front without a second buffer.
    const oldest = total % ring.length;
    ring.subarray(0, oldest).reverse();
    ring.subarray(oldest).reverse();
    return ring.reverse();
  }
}

/** Newest first. Folders and files that are missing or unreadable are left out. */
async function newestFiles(folders: string[], pattern: RegExp): Promise<string[]> {
  const files: { path: string; modified: number }[] = [];
  for (const folder of folders) {
    const names = await readdir(folder).catch(() => []);
    for (const path of names.filter((name) => pattern.test(name)).map((name) => join(folder, name))) {
      const stats = await stat(path).catch(() => undefined);
      if (stats?.isFile()) files.push({ path, modified: stats.mtimeMs });
    }
  }
  return files.sort((a, b) => b.modified - a.modified).map(({ path }) => path);
}
