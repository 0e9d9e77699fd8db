import { readlinkSync, realpathSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';

/** The same limit as the system's own. */
const MAX_LINKS = 40;

/**
 * Follows all links, also one that dangles: writing to it would create its target. A missing path is judged by the part
 * of it that exists, so a refusal does not tell what exists outside.
 */
export function realPathOf(wanted: string): string {
  // One allowance for the whole way: links that lead through links would otherwise double the work at every level.
  let linksLeft = MAX_LINKS;
  const follow = (path: string): string => {
    const existing = unlessMissing(() => realpathSync.native(path));
    if (existing !== undefined || dirname(path) === path) return existing ?? path;
    const own = join(follow(dirname(path)), basename(path));
    const target = unlessMissing(() => readlinkSync(own));
    if (target === undefined) return own;
    linksLeft -= 1;
    if (linksLeft >= 0) return follow(resolve(dirname(own), target));
    return unlessMissing(() => realpathSync.native(own)) ?? own;
  };
  return follow(wanted);
}

function unlessMissing(look: () => string): string | undefined {
  try {
    return look();
  } catch {
    return undefined;
  }
}
