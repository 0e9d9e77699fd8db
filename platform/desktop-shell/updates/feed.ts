/*
 * Fetches the update record and the package that it names. The checks are spread over three steps:
 * latest() accepts a record by its form, verifyRecord() by its signature, and download() compares
 * the received bytes with the record's size and digest. The caller has to verify in between,
 * because download() takes those two values as they are given.
 */
import { createHash, verify } from 'node:crypto';
import { open } from 'node:fs/promises';
import { fieldsOf } from '@velmor/shared/is-record';
import type { DownloadProgress } from '@velmor/shared/update-status';
import type { UpdateNetwork } from '../update-contract.ts';
import { UpdateFailure } from './update-failure.ts';

/** The content of "latest.json". */
export interface FeedRecord {
  version: string;
  file: string;
  size: number;
  /** As hexadecimal digits. */
  sha512: string;
  /** Ed25519, in Base64, over the four other values, one per line. */
  signature: string;
}

/** A version also names a folder. */
export const VERSION_PATTERN = /^\d+\.\d+\.\d+(?:[-+][\w.+-]+)?$/;
/**
 * Without a slash or a leading dot, the name stays inside the feed's folder when it is joined to
 * the URL: "velmor-1.3.0.tar.gz" passes, "../other" fails at its first character.
 */
const BARE_NAME = /^\w[\w.+-]*$/;
/**
 * `URL` keeps the brackets of an IPv6 host, so they belong to the pattern.
 */
const LOOPBACK = /^(localhost|127(\.\d+){3}|\[::1\])$/;
const MAX_RECORD_BYTES = 65_536;
const RECORD_TIMEOUT_MS = 15_000;
const PROGRESS_INTERVAL_MS = 200;

/** One folder of the update server. */
export class Feed {
  constructor(
    private readonly url: string,
    private readonly network: UpdateNetwork,
  ) {}

  async latest(): Promise<FeedRecord> {
    const { protocol, hostname } = new URL(this.url);
    if (protocol !== 'https:' && !LOOPBACK.test(hostname)) throw new UpdateFailure('insecureFeed');
    // Covers the whole answer and not only its beginning, so a server that sends a few bytes and
    // stalls is given up too.
    const timeout = AbortSignal.timeout(RECORD_TIMEOUT_MS);
    let content = Buffer.alloc(0);
    try {
      for await (const chunk of this.network.get(`${this.url}/latest.json`, timeout)) {
        content = Buffer.concat([content, chunk]);
        // Checked after each chunk, so an endless answer is dropped as soon as it passes the limit
        // and never collected in full.
        if (content.length > MAX_RECORD_BYTES) throw new UpdateFailure('badRecord');
      }
    } catch (error) {
      throw timeout.aborted ? new UpdateFailure('noAnswer') : error;
    }
    return readRecord(content.toString());
  }

  /** Streams the package into a file, and fails unless it has the record's size and digest. */
  async download(
    { file, size, sha512 }: FeedRecord,
    path: string,
    signal: AbortSignal,
    onProgress: (progress: DownloadProgress) => void,
  ): Promise<void> {
    const hash = createHash('sha512');
    const startedAt = performance.now();
    let reportedAt = startedAt;
    let transferred = 0;
    const report = () => {
      reportedAt = performance.now();
      // 3,000,000 bytes after 1,500 ms give 2,000,000 per second. The minimum of 1 ms keeps the
      // first report from dividing by zero.
      const bytesPerSecond = Math.round((transferred * 1000) / Math.max(reportedAt - startedAt, 1));
      // For a size of 0 the quotient is NaN, which `|| 0` turns into 0.
      onProgress({ percent: (transferred * 100) / size || 0, transferred, total: size, bytesPerSecond });
    };

    report();
    // The "x" makes this fail if the file exists, so the bytes are never appended to older
    // content.
    const target = await open(path, 'ax');
    try {
      for await (const chunk of this.network.get(`${this.url}/${file}`, signal)) {
        transferred += chunk.length;
        // An answer that is too long ends here, before the excess is hashed or written.
        // `transferred` then differs from `size`, and the test after the loop rejects it.
        if (transferred > size) break;
        hash.update(chunk);
        await target.appendFile(chunk);
        // The last report waits for the end of the answer, which may stall as well.
        if (transferred < size && performance.now() - reportedAt >= PROGRESS_INTERVAL_MS) report();
      }
    } finally {
      await target.close();
    }
    // The digest is compared as text, and Node writes it in lower case, so the record must do the
    // same. The rejected file stays on disk; InstallFolder.add() removes it with its staging
    // folder.
    if (transferred !== size || hash.digest('hex') !== sha512) throw new UpdateFailure('badDigest');
    report();
  }
}

export function verifyRecord({ version, file, size, sha512, signature }: FeedRecord, publicKey?: string): void {
  if (!publicKey) throw new UpdateFailure('noKey');
  // The signer must build exactly these bytes: version, file, size in decimal and sha512, in this
  // order, with a line feed between them and none at the end.
  const signed = Buffer.from([version, file, size, sha512].join('\n'));
  // The algorithm is null because Ed25519 brings its own hash.
  if (!verify(null, signed, publicKey, Buffer.from(signature, 'base64'))) throw new UpdateFailure('badSignature');
}

function readRecord(text: string): FeedRecord {
  const { version, file, size, sha512, signature } = fieldsOf(parsedOrNull(text));
  const matches = (value: unknown, pattern: RegExp): value is string =>
    typeof value === 'string' && pattern.test(value);
  if (
    matches(version, VERSION_PATTERN) &&
    matches(file, BARE_NAME) &&
    typeof size === 'number' &&
    typeof sha512 === 'string' &&
    typeof signature === 'string'
  ) {
    return { version, file, size, sha512, signature };
  }
  throw new UpdateFailure('badRecord');
}

function parsedOrNull(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
