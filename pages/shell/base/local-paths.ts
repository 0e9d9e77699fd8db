/*
 * Rules for the paths that pages handle: "/home/a" of macOS and Linux, "C:\a" or "C:/a" of Windows, and "\\server\a" of
 * Windows networks. Pages have no file system, so all of these are plain text.
 */
import { percentDecoded } from '@velmor/shared/percent-decoding';

const SLASHES_AT_END = /[\\/]+$/;
const SLASH_BEFORE_DRIVE = /^\/(?=[a-z]:[\\/])/i;
const WINDOWS_ROOT = /^(?:[a-z]:\/|\/\/)/i;

export function isAbsolutePath(path: string): boolean {
  return /^(?:\/|[a-z]:[\\/]|\\\\)/i.test(path);
}

/** Forward slashes only, and none at the end. */
export function normalizeSlashes(path: string): string {
  return path.replaceAll('\\', '/').replace(/\/+$/, '');
}

/** The path as seen from the root: "" for the root itself, null for anything outside of it. */
export function relativeToRoot(path: string, root: string | null | undefined): string | null {
  if (path === '') return null;
  if (!isAbsolutePath(path)) return path;
  const target = normalizeSlashes(path);
  const base = normalizeSlashes(root ?? '');
  if (base === '') return null;
  const ignoresCase = WINDOWS_ROOT.test(target) || WINDOWS_ROOT.test(base);
  const [a, b] = ignoresCase ? [target.toLowerCase(), base.toLowerCase()] : [target, base];
  if (a === b) return '';
  return a.startsWith(`${b}/`) ? target.slice(base.length + 1) : null;
}

export function resolveAgainstBase(path: string, base: string | null | undefined): string {
  if (path === '' || isAbsolutePath(path) || !base) return path;
  return `${base.replace(SLASHES_AT_END, '')}/${path}`;
}

/** The last non-empty segment; the path itself when it has none. */
export function pathBaseName(path: string): string {
  return segmentsOf(path).findLast((segment) => segment !== '') ?? path;
}

export function toFileUrl(path: string): string {
  const encoded = segmentsOf(path)
    .map((segment, index) => (index === 0 && /^[a-z]:$/i.test(segment) ? segment : encodeURIComponent(segment)))
    .join('/');
  if (encoded.startsWith('//')) return `file:${encoded}`;
  return encoded.startsWith('/') ? `file://${encoded}` : `file:///${encoded}`;
}

/** In an absolute path of macOS or Linux, a backslash is a part of a name. */
function segmentsOf(path: string): string[] {
  return path.split(/^\/(?!\/)/.test(path) ? '/' : /[\\/]/);
}

/** The address under which a page can load a local file. The host percent-decodes it. */
export function toAppFileUrlOfPath(path: string): string {
  return `app${toFileUrl(path)}`;
}

/** The path behind a "file://" link, "" for any other text. Agents write such links by hand, so nothing may fail. */
export function fileUrlToPath(url: string): string {
  if (!/^file:\/\//i.test(url)) return '';
  try {
    const { hostname, pathname } = new URL(url);
    const path = decodeURIComponent(pathname);
    if (hostname === '' || hostname === 'localhost') return path.replace(SLASH_BEFORE_DRIVE, '');
    const windowsPath = path.replaceAll('/', '\\');
    return hostname.length === 1 ? `${hostname}:${windowsPath}` : `\\\\${hostname}${windowsPath}`;
  } catch {
    const rest = url.slice('file://'.length);
    return (percentDecoded(rest) ?? rest).replace(SLASH_BEFORE_DRIVE, '');
  }
}

/** The path behind an "appfile://" link, "" for any other text. */
export function appFileUrlToPath(url: string): string {
  if (!/^appfile:\/\//i.test(url)) return '';
  const rest = url.slice('appfile://'.length);
  return percentDecoded(rest)?.replace(SLASH_BEFORE_DRIVE, '') ?? rest;
}

/** The path behind a "file://" or "appfile://" link, an absolute path itself, and "" for any other text. */
export function localPathOfAddress(address: string): string {
  return isAbsolutePath(address) ? address : fileUrlToPath(address) || appFileUrlToPath(address);
}

export function isHtmlPath(path: string): boolean {
  return /\.html?$/i.test(path);
}
