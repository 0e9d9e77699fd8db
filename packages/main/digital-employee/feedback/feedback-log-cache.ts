import { readFile, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { fieldsOf } from '@velmor/shared/is-record';
import { firstText, jsonOf } from '../../core/base/json-texts.ts';
import { pathInside } from '../../core/base/path-inside.ts';
import { replaceFile } from '../../core/storage/atomic-write.ts';
import { sha256 } from '../../tools/hub/digest.ts';

const RECORD = 'cache.json';

/** A downloaded log. */
export interface FeedbackLogCacheEntry {
  fileKey: string;
  /** The address of the log. The same key at another address is another log. */
  sourceUrl: string;
  filePath: string;
  downloadedAt: string;
  size: number;
}

/** Every log has a folder of its own, with a record beside the file. */
export function feedbackLogCacheDir(fileKey: string, root: string): string {
  return join(root, sha256(fileKey));
}

/** Null when the log has to be downloaded. */
export async function readFeedbackLogCache(
  fileKey: string,
  root: string,
  sourceKey: string,
): Promise<FeedbackLogCacheEntry | null> {
  const folder = feedbackLogCacheDir(fileKey, root);
  const record = fieldsOf(jsonOf(await readFile(join(folder, RECORD), 'utf8').catch(() => '')));
  const filePath = resolve(folder, firstText(record.filePath));
  if (record.fileKey !== fileKey || record.sourceUrl !== sourceKey || !pathInside(folder, filePath)) return null;
  const found = await stat(filePath).catch(() => undefined);
  if (!found?.isFile()) return null;
  return { fileKey, sourceUrl: sourceKey, filePath, downloadedAt: firstText(record.downloadedAt), size: found.size };
}

export function writeFeedbackLogCache(root: string, entry: FeedbackLogCacheEntry): void {
  replaceFile(join(feedbackLogCacheDir(entry.fileKey, root), RECORD), JSON.stringify(entry, null, 2));
}
