/*
 * Sorts the text of a link into an address, a workspace path, something refused or something left
 * to the canvas. It looks at the text alone and never at the disk, so a text that can be both an
 * address and a file name is answered with both, and the caller has to look for the file. Clear
 * forms are tested first and guesses last, and the order of the tests decides the result.
 */
import { fileUrlToPath, isAbsolutePath, relativeToRoot, resolveAgainstBase } from '../../../shell/base/local-paths.ts';

/**
 * "unknown" is left to the canvas. `path` is absolute and inside the workspace. So is `file`, which is to be opened
 * instead if it exists: "server.py" is a domain name too, and "Makefile" any word.
 */
export type BoardLinkTarget =
  | { kind: 'unknown'; file?: string }
  | { kind: 'blocked' }
  | { kind: 'url'; url: string; file?: string }
  | { kind: 'path'; path: string; displayPath: string };

/** Distinguishes "notes.md" from "example.org". */
const linkFileExtensions = new Set(
  `css csv doc docx excalidraw gif htm html ico jpeg jpg js json jsx md markdown mjs pdf png ppt pptx scss svg text ts
  tsx txt vboard webp xls xlsx xml yaml yml zip`.split(/\s+/),
);

const UNKNOWN: BoardLinkTarget = { kind: 'unknown' };
const BLOCKED: BoardLinkTarget = { kind: 'blocked' };

const LOCAL_HOST = /^(?:(?:[a-z\d-]+\.)*localhost|\[[\da-f:.]+\])(?::\d{1,5})?(?:[/?#].*)?$/i;
/** The URL parser reads "2024/plan.md" and "1.5" as addresses too, so the text itself must have the four groups. */
const IPV4_HOST = /^\d{1,3}(?:\.\d{1,3}){3}(?:[:/?#]|$)/;
/**
 * Lower case is enough, because the labels come from a parsed URL, whose host is in lower case
 * already.
 */
const HOST_LABEL = /^(?:xn--)?[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?$/;
const TOP_LEVEL_LABEL = /^(?:[a-z]{2,63}|xn--[a-z\d-]{2,59})$/;

export function classifyBoardLink(link: unknown, root: string): BoardLinkTarget {
  const text = typeof link === 'string' ? link.trim() : '';
  if (text === '' || text.startsWith('#')) return UNKNOWN;
  if (isAbsolutePath(text)) return resolveWorkspaceLink(text, root);
  if (/^file:\/\//i.test(text)) return resolveWorkspaceLink(fileUrlToPath(text), root);

  const isWebAddress = /^https?:\/\//i.test(text);
  if (isWebAddress) {
    const url = normalizeHttpUrl(text);
    return url ? { kind: 'url', url } : BLOCKED;
  }
  const local = resolveWorkspaceLink(text, root);
  const file = local.kind === 'path' ? { file: local.path } : {};
  // Must come before the test for a scheme below, which "localhost:3000" would match too.
  const url = hostLikeToUrl(text);
  if (url) return { kind: 'url', url, ...file };
  if (/^[a-z][a-z\d+.-]*:/i.test(text)) return UNKNOWN;

  const extension = /\.([a-z\d]+)(?:#.*)?$/i.exec(text)?.[1]?.toLowerCase() ?? '';
  // A refusal counts only for a text that looks like a path. Any other word stays unknown, with
  // the file that it may name.
  return /[\\/]/.test(text) || linkFileExtensions.has(extension) ? local : { ...UNKNOWN, ...file };
}

export function resolveWorkspaceLink(text: string, root: string): BoardLinkTarget {
  // A ".." between separators is refused even where the path would stay inside, as in
  // "docs/../a.md". A name such as "a..b.md" passes.
  if (text === '' || text.includes('\0') || text.split(/[\\/]/).includes('..')) return BLOCKED;
  const displayPath = text.replace(/^\.[\\/]/, '');
  const path = resolveAgainstBase(displayPath, root);
  return isAbsolutePath(path) && relativeToRoot(path, root) !== null ? { kind: 'path', path, displayPath } : BLOCKED;
}

export function normalizeHttpUrl(text: string): string | null {
  const url = URL.parse(text);
  return url && /^https?:$/.test(url.protocol) && url.hostname !== '' ? url.href : null;
}

function hostLikeToUrl(text: string): string | null {
  if (/[\s@]/.test(text)) return null;
  if (LOCAL_HOST.test(text) || IPV4_HOST.test(text)) return normalizeHttpUrl(`http://${text}`);
  const url = URL.parse(`https://${text}`);
  if (!url) return null;
  const labels = url.hostname.split('.');
  const last = labels.at(-1) ?? '';
  const isHostName =
    labels.length >= 2 && labels.every((label) => HOST_LABEL.test(label)) && TOP_LEVEL_LABEL.test(last);
  // "index.html" has the form of a host name, but its ending is in the list, so it is no address.
  // "py" is not in the list, so "server.py" gives an address here.
  return isHostName && !linkFileExtensions.has(last) ? url.href : null;
}
