import { localPathOfAddress } from '../../shell/base/local-paths.ts';
import { fileOpsClient } from '../../shell/host/file-ops-client.ts';
import { SILENT } from '../../shell/host/page-bridge.ts';

/** The window does not respond while it draws an SVG, which takes up to half a second per megabyte and repeats often. */
const MAX_SVG_BYTES = 512 * 1024;

export function isSvg(address: string, mime?: string): boolean {
  return mime === 'image/svg+xml' || /\.svg$/i.test(address);
}

/** Whether a local SVG is too large to be drawn by the page. */
export async function isLargeSvg(address: string, mime?: string): Promise<boolean> {
  const path = localPathOfAddress(address);
  if (!path || !isSvg(address, mime)) return false;
  const { data } = await fileOpsClient.info(path, SILENT);
  return !!data && data.size > MAX_SVG_BYTES;
}
