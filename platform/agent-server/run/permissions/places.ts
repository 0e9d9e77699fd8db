import { isAbsolute, join, relative, resolve, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import { existingPathOf } from '@velmor/shared/existing-path';
import { realPathOf } from '@velmor/shared/real-path';
import { wayInside } from '../../files/confinement.ts';

/** A file or folder that a tool is about to touch. */
export interface Place {
  /** Absolute, as the user knows it. */
  path: string;
  /** The path with all links followed. The rules check this path, and the tool must open it. */
  real: string;
}

/** Models write paths relative to their folder, with "~", and as the file URLs that attachments come with. */
export function placeOf(given: string, folder: string, home: string): Place {
  const plain = /^file:/i.test(given) ? fileURLToPath(given) : given.replace(/^~(?=$|[/\\])/, () => home);
  const path = existingPathOf(resolve(folder, plain));
  return { path, real: realPathOf(path) };
}

/**
 * An absolute pattern of a rule with the links of its folder followed: it also holds for where they lead. Links inside the
 * project are left as they are, because a cloned project brings its own.
 */
export function realPatternOf(pattern: string, project: string): string {
  const star = pattern.indexOf('*');
  const end = star < 0 ? pattern.length : pattern.lastIndexOf('/', star);
  if (!isAbsolute(pattern) || end === 0) return pattern;
  const folder = resolve(pattern.slice(0, end));
  const way = wayInside(project, folder);
  const real = way === undefined ? realPathOf(folder) : join(realPathOf(project), way);
  return real.replaceAll(sep, '/') + pattern.slice(end);
}

/** The ways in which a rule may name a path. A name looks the same in each Unicode form. */
export function formsOf(path: string, folder: string): string[] {
  const [absolute = '', fromFolder = ''] = [path, relative(folder, path)].map((form) => form.replaceAll(sep, '/'));
  const forms = [absolute, absolute.replace(/^\//, ''), fromFolder];
  return [
    ...new Set([...forms, ...forms.map((form) => form.normalize()), ...forms.map((form) => form.normalize('NFD'))]),
  ];
}
