import { win32 } from 'node:path';

const MAX_CHARACTERS = 180;
/** A name may have 255 bytes on most disks, and a download in progress has a longer one. */
const MAX_BYTES = 200;
const DEFAULT_NAME = 'feedback-log.zip';

/** The name for a downloaded log: the one that the server gives, else one by the kind of its content. */
export function logFileName(headers: Headers): string {
  const disposition = headers.get('content-disposition') ?? '';
  const named = [/filename\*=UTF-8''([^;]*)/i, /filename="([^"]*)"/i, /filename=([^;]*)/i]
    .map((form) => form.exec(disposition)?.[1])
    .find((name) => name !== undefined);
  if (named !== undefined) return sanitizeLogFileName(named.trim().replace(/^["']+|["']+$/g, ''));
  const type = headers.get('content-type')?.toLowerCase() ?? '';
  if (type.includes('zip')) return 'feedback-log.zip';
  if (type.includes('json')) return 'feedback-log.json';
  return type.includes('text') ? 'feedback-log.log' : 'feedback-log.bin';
}

/** A name from a server as one that is safe in the cache folder on every system. */
function sanitizeLogFileName(name: string): string {
  const safe = win32
    .basename(decoded(name))
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is replaced.
    .replace(/[\0-\x1f<>:"/\\|?*]+/g, '_')
    .trim();
  // Windows drops dots and blanks at the end. ".." ends as nothing too.
  const kept = shortened(safe).replace(/[. ]+$/, '') || DEFAULT_NAME;
  // The cache keeps its own record under that name.
  return kept.toLowerCase() === 'cache.json' ? `log-${kept}` : kept;
}

function decoded(name: string): string {
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
}

function shortened(name: string): string {
  let kept = name.slice(0, MAX_CHARACTERS);
  while (Buffer.byteLength(kept) > MAX_BYTES) kept = kept.slice(0, -1);
  return kept;
}
