/*
 * Decides in which kind of page a target opens, without opening it. An address goes before a path,
 * and a blank one counts as missing. Boards are recognised before HTML files, because a file
 * marked as a board may have any ending. What is left becomes a preview if it came as an address,
 * or an artifact if it came as a path.
 */
import { BOARD_MIME } from '@velmor/shared/board-document';
import { isHtmlPath, localPathOfAddress, pathBaseName, resolveAgainstBase } from '../../shell/base/local-paths.ts';
import type { OpenTarget } from '../../shell/base/window-events.ts';
import type { ExternalPreview } from './side-panel-page.ts';

/** The kind of page in which something opens. */
export type OpenRoute =
  | { in: 'web-tab'; url: string; title?: string }
  | { in: 'file-tab'; filePath: string; title: string }
  | { in: 'board' | 'artifact'; path: string }
  | { in: 'preview'; preview: ExternalPreview };

export function isBoardPath(path: string): boolean {
  return /\.vboard$/i.test(path);
}

/** Null when the target names nothing that could be opened. */
export function routeOf(target: OpenTarget): OpenRoute | null {
  const url = target.url?.trim();
  if (url) return routeOfUrl(url, target);
  const path = target.path?.trim();
  return path ? routeOfPath(path, target) : null;
}

function routeOfUrl(url: string, { filename, mime, kind }: OpenTarget): OpenRoute {
  // This comes first, so a web address that ends in ".vboard" is still a web page.
  if (/^https?:\/\//i.test(url)) return { in: 'web-tab', url, title: filename };
  const path = localPathOfAddress(url);
  if (path && (kind === 'board' || mime === BOARD_MIME || isBoardPath(path) || isBoardPath(filename ?? ''))) {
    return { in: 'board', path };
  }
  if (isHtmlPath(path)) return { in: 'file-tab', filePath: path, title: filename || pathBaseName(path) };
  return { in: 'preview', preview: { url, filename: filename || pathBaseName(path) || undefined, mime } };
}

function routeOfPath(path: string, { filename, kind, workspaceRoot }: OpenTarget): OpenRoute | null {
  if (kind === 'board' || isBoardPath(path)) return { in: 'board', path };
  // A website may be a path without an HTML ending, such as "site/i".
  if (kind !== 'website' && !isHtmlPath(path)) return { in: 'artifact', path };
  const filePath = resolveAgainstBase(path, workspaceRoot);
  return filePath === '/' ? null : { in: 'file-tab', filePath, title: filename || pathBaseName(path) };
}
