const SECRET_KEY = '(?:api[-_]?key|token|password|secret)';
/** One word, and the scheme before it. An escaped line break ends it: the next line may begin with another key. */
const BARE_VALUE = /(?:(?:Bearer|Basic|Token)\s+)?(?:[^\s,;{}"'\\]|\\+[^\s"'\\nrt])+/.source;

// A log line is JSON whose message often holds JSON again, so any number of backslashes may stand before a quote or
// at a path separator.
const WINDOWS_ACCOUNT = /([a-z]:\\+Users\\+)[^\\\s]+/gi;
/** The name and password in an address, or the token that takes their place. */
const ADDRESS_LOGIN = /(:\/\/)[^\s/"'\\]+@/g;
const AUTHORIZATION = new RegExp(String.raw`(Authorization(?:\\*["'])?\s*[:=]\s*(?:\\*["'])?)${BARE_VALUE}`, 'gi');
const SERVER_TOKEN = /((?:server|host)[-_ ]?token\s*(?:[:=]\s*)?)[0-9a-f-]{16,}/gi;
const SECRET_VALUE_START = new RegExp(String.raw`${SECRET_KEY}(?:\\*")?\s*[:=]\s*(\\*)"`, 'gi');
/** As a console prints an object. */
const SINGLE_QUOTED_SECRET = new RegExp(String.raw`(${SECRET_KEY}'? *[:=] *')[^'\n]+`, 'gi');
/** In an address, a header or an environment. */
const UNQUOTED_SECRET = new RegExp(`(${SECRET_KEY} *[:=] *)${BARE_VALUE}`, 'gi');

const REDACTED = '<redacted>';

/** Masks credentials and the Windows account name. */
export function redactLogText(text: string): string {
  const masked = text
    .replace(WINDOWS_ACCOUNT, '$1<user>')
    .replace(ADDRESS_LOGIN, `$1${REDACTED}@`)
    .replace(AUTHORIZATION, `$1${REDACTED}`)
    .replace(SERVER_TOKEN, `$1${REDACTED}`);
  return redactQuotedSecrets(masked)
    .replace(SINGLE_QUOTED_SECRET, `$1${REDACTED}`)
    .replace(UNQUOTED_SECRET, `$1${REDACTED}`);
}

function redactQuotedSecrets(text: string): string {
  let redacted = '';
  let done = 0;
  for (const { 0: opening, 1: escapes = '', index } of text.matchAll(SECRET_VALUE_START)) {
    const start = index + opening.length;
    if (start <= done) continue;
    redacted += text.slice(done, start) + REDACTED;
    done = endOfValue(text, start, escapes.length);
  }
  return redacted + text.slice(done);
}

/**
 * Each level of JSON turns n backslashes before a quote into 2n + 1. So a quote inside the value can be told from the
 * closing one, and from that of an enclosing string, which ends a value that was cut short.
 * @param escapes The number of backslashes before the opening quote.
 */
function endOfValue(text: string, start: number, escapes: number): number {
  const period = 2 * (escapes + 1);
  for (let quote = text.indexOf('"', start); quote !== -1; quote = text.indexOf('"', quote + 1)) {
    let backslashes = 0;
    while (text[quote - backslashes - 1] === '\\') backslashes += 1;
    const ownEscapes = backslashes % period;
    if (ownEscapes !== period - 1) return quote - ownEscapes;
  }
  const lineEnd = text.indexOf('\n', start);
  return lineEnd === -1 ? text.length : lineEnd;
}
