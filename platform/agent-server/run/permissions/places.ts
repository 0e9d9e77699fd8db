import { readlinkSync, realpathSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { fileURLToPath } from 'node:url';

/** As many as the system itself follows. */
const MAX_LINKS = 40;

/** A file or folder that a tool is about to touch. */
export interface Place {
  /** Absolute, as the user knows it. */
  path: string;
  /** With all links followed. This is what was judged, so this is what is opened. */
  real: string;
}

/** Models write paths relative to their folder, with "~", and as the file URLs that attachments come with. */
export function placeOf(given: string, folder: string, home: string): Place {
  const plain = /^file:/i.test(given) ? fileURLToPath(given) : given.replace(/^~(?=$|[/\\])/, () => home);
  const path = resolve(folder, plain);
  return { path, real: realPathOf(path) };
}

/** Where a path leads, also when nothing is there yet: writing to a link that dangles would create its target. */
export function realPathOf(path: string, linksLeft = MAX_LINKS): string {
  const existing = unlessMissing(() => realpathSync.native(path));
  if (existing !== undefined || dirname(path) === path) return existing ?? path;
  const parent = realPathOf(dirname(path), linksLeft);
  const own = join(parent, basename(path));
  const target = unlessMissing(() => readlinkSync(own));
  if (target === undefined) return own;
  if (linksLeft === 0) throw new Error(`${path} is a link that leads in a circle`);
  return realPathOf(resolve(parent, target), linksLeft - 1);
}

/** The way from a folder to a path in it; undefined for a path outside. Links are not looked at. */
export function wayInside(folder: string, path: string): string | undefined {
  const way = relative(folder, path);
  return way.split(sep)[0] === '..' || isAbsolute(way) ? undefined : way || '.';
}

/** The ways in which a rule may name a path. */
export function formsOf(path: string, folder: string): string[] {
  const [absolute = '', fromFolder = ''] = [path, relative(folder, path)].map((form) => form.replaceAll(sep, '/'));
  return [absolute, absolute.replace(/^\//, ''), fromFolder];
}

function unlessMissing(look: () => string): string | undefined {
  try {
    return look();
  } catch {
    return undefined;
  }
}
