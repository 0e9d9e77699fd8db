import { fileUrlToPath, pathBaseName, toFileUrl } from '../../shell/base/local-paths.ts';
import type { OpenTarget } from '../../shell/base/window-events.ts';
import { callHost } from '../../shell/host/page-bridge.ts';
import { openForeignLink } from '../../shell/kit/external-link.tsx';

/** Opens the links of a Markdown text on a page that has no side panel for them. */
export function followLink({ url = '', path = fileUrlToPath(url) }: OpenTarget): void {
  if (path) void callHost('filePreview:open', { url: toFileUrl(path), name: pathBaseName(path) });
  else openForeignLink(url);
}
