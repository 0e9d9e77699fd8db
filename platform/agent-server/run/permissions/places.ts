import { isAbsolute, join, relative, resolve, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import { existingPathOf } from '@velmor/shared/existing-path';
import { realPathOf } from '@velmor/shared/real-path';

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
  const names = resolve(pattern.slice(0, end)).split(sep);
  const top = realPathOf(project);
  // The rule may name the project by another path than the user has opened it by.
  const depth = names.findIndex((_, index) => realPathOf(names.slice(0, index + 1).join(sep) || sep) === top) + 1;
  const real = depth > 0 ? join(top, ...names.slice(depth)) : realPathOf(names.join(sep));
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
