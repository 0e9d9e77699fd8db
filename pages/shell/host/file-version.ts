import { fileOpsClient } from './file-ops-client.ts';
import { SILENT } from './page-bridge.ts';

/** A text that changes with the file; "" while there is no file. */
export async function fileVersion(path: string): Promise<string> {
  // The host logs an error for the details of a missing file.
  if (!(await fileOpsClient.exists(path)).data) return '';
  const { data } = await fileOpsClient.info(path, SILENT);
  return data ? `${data.modified} ${data.size}` : '';
}
