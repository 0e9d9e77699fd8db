import { mkdir, open, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { messageOf } from '../../core/base/error-message.ts';
import { requestFailure } from '../project/request-failure.ts';
import { logFileName } from './log-file-name.ts';

const LIMIT_BYTES = 500 * 1024 * 1024;
const LIMIT_MS = 120_000;
const TOO_LARGE = '日志文件超过 500 MB 限制';

/** Downloads a log into a folder, whole or not at all. */
export async function downloadLog(
  url: string,
  folder: string,
  limitBytes = LIMIT_BYTES,
): Promise<{ filePath: string; size: number }> {
  const response = await fetch(url, { signal: AbortSignal.timeout(LIMIT_MS) }).catch(refuse);
  const { ok, status, body, headers } = response;
  const declared = Number(headers.get('content-length'));
  if (!ok || !body || declared > limitBytes) {
    // An unread answer would hold its connection.
    await body?.cancel();
    throw new Error(ok && body ? TOO_LARGE : `下载接口返回 HTTP ${status}`);
  }
  const filePath = join(folder, logFileName(headers));
  const temporary = `${filePath}.download-${process.pid}-${Date.now()}`;
  let size = 0;
  async function* measured(chunks: AsyncIterable<Uint8Array>) {
    for await (const chunk of chunks) {
      size += chunk.length;
      if (size > limitBytes) throw new Error(TOO_LARGE);
      yield chunk;
    }
  }
  try {
    await mkdir(folder, { recursive: true });
    // A stream that opens the file itself could still create it after an early failure has removed it.
    const file = await open(temporary, 'w', 0o600);
    await pipeline(body, measured, file.createWriteStream()).catch(refuse);
    await rename(temporary, filePath);
    return { filePath, size };
  } finally {
    await rm(temporary, { force: true });
  }
}

function refuse(error: unknown): never {
  const fromNetwork = error instanceof TypeError || (error instanceof Error && error.name === 'TimeoutError');
  throw new Error(fromNetwork ? requestFailure(error, '日志下载服务', LIMIT_MS) : messageOf(error));
}
