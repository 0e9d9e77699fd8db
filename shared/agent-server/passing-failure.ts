/* Which failures of a turn may pass by themselves. The agent server and the pages must agree on it. */
import { fieldsOf } from '../is-record.ts';

/** The pauses before the first to the fifth attempt, in milliseconds. */
export const transientRetryDelays = [5000, 10_000, 20_000, 40_000, 80_000];

export const ABORTED_WORDS = /abort|cancel|interrupt|用户取消/i;

const LASTING_WORDS = [
  /invalid.*api.*key|unauthorized|authentication|余额不足|insufficient\s*balance/i,
  /model.*not\s*found|context.*length|too\s*long|token\s*limit|tool|command\s*failed/i,
];

const TRANSIENT_WORDS = [
  /timeout|timed\s*out|network|connection|ECONNRESET|ECONNREFUSED|ENOTFOUND|fetch failed/i,
  /rate\s*limit|too many requests|upstream|bad gateway/i,
];

const GATEWAY_CODES = ['502', '503', '504'];
const TRANSIENT_CODES = ['408', '425', '429', '500', ...GATEWAY_CODES];

/** "HTTP/1.1 503", "status code 429", "error code: 502" */
const NAMED_STATUS = /\b(?:status|error code|http)(?:\s*code|\/\d(?:\.\d)?)?\s*[:=]?\s*([345]\d\d)\b(?!\.\d)/i;

/** "429 Too Many Requests", but no part of an address, no port, no duration and no amount. */
const BARE_STATUS =
  /(?<![\w.:/-]|\bport\s)([45]\d\d)(?![\w/-]|[.:]\d|\s*(?:ms|s|sec|seconds?|min|minutes?|hours?|[kmg]i?b|bytes|tokens|characters)\b|\s*(?:毫?秒|分钟))/i;

/** The texts of an error of the agent server, or of any other. A missing one is "". */
export function readSessionError(error: unknown) {
  const { name, message, data } = fieldsOf(error);
  const { message: dataMessage, responseBody, statusCode, metadata } = fieldsOf(data);
  const texts = { ownMessage: textOf(message), dataMessage: textOf(dataMessage), responseBody: textOf(responseBody) };
  const text = texts.dataMessage || texts.ownMessage || texts.responseBody;
  const hasStatus = typeof statusCode === 'number' || typeof statusCode === 'string';
  return {
    ...texts,
    name: textOf(name),
    /** The HTTP status, also when only the message gives it. */
    code: hasStatus ? String(statusCode) : statusIn(text),
    url: textOf(fieldsOf(metadata).url),
  };
}

/** The error's own message, or its JSON text without one. */
export function sessionErrorMessage(error: unknown): string {
  const { ownMessage, dataMessage, responseBody } = readSessionError(error);
  return dataMessage || ownMessage || responseBody || (error ? JSON.stringify(error) : '');
}

/** Whether the same request may well succeed a little later. */
export function isTransientSessionError(error: unknown): boolean {
  const { name, ownMessage, dataMessage, responseBody, code = '' } = readSessionError(error);
  if (ABORTED_WORDS.test(`${name} ${sessionErrorMessage(error)}`)) return false;
  const texts = [name, ownMessage, dataMessage, responseBody];
  const probe = texts.join(' ');
  if (LASTING_WORDS.some((words) => words.test(probe))) return false;
  return (
    TRANSIENT_CODES.includes(code) ||
    // A gateway may pass on what the service behind it has answered, with a status of its own.
    texts.some((text) => GATEWAY_CODES.includes(statusIn(text) ?? '')) ||
    TRANSIENT_WORDS.some((words) => words.test(probe))
  );
}

function statusIn(text: string): string | undefined {
  return (NAMED_STATUS.exec(text) ?? BARE_STATUS.exec(text))?.[1];
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
