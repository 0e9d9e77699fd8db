import { callHost, SILENT } from './page-bridge.ts';

const MAX_SENT_BYTES = 256 * 1024;

/**
 * Whether a file must be loaded by its "appfile://" address. "filePreview:readLocal" sends a list of numbers, and a few
 * megabytes of those hold up every other message of the host for seconds.
 */
export async function isLargeFile(path: string): Promise<boolean> {
  const { data } = await callHost('fileOps:info', { filePath: path }, SILENT);
  return !!data?.isFile && data.size > MAX_SENT_BYTES;
}
