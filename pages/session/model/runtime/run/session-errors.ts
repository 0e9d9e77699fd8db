import { fieldsOf } from '@velmor/shared/is-record';
import { i18n } from '../../../../shell/base/translation.ts';
import type { MessageInfo, SessionError } from '../message-model.ts';

export interface ErrorClassification {
  friendlyText: string;
  kind: 'error' | 'aborted';
  /** An HTTP-like status code. */
  code?: string;
  description?: string;
  /** Another key or a top-up would help; the settings of the API keys offer both. */
  concernsKey?: boolean;
}

const ABORTED = /abort|cancel|interrupt|用户取消/i;

/** The first row that matches gives the text. */
const FRIENDLY_TEXTS = [
  [/project folder is missing/i, 'halden.session.errFolderMissing'],
  [/insufficient\s*balance|余额不足|余额可用/i, 'halden.session.errInsufficientBalance'],
  [/rate\s*limit|速率限制|频率|too many requests|429/i, 'halden.session.errRateLimit'],
  [/empty\s*usage|provider returned empty/i, 'halden.session.errEmptyUsage'],
  [/unauthorized|invalid.*api.*key|authentication|401/i, 'halden.session.errUnauthorized'],
  [/model.*not\s*found|not\s*found.*model|does not exist/i, 'halden.session.errModelNotFound'],
  [/context.*length|too\s*long|token\s*limit|maximum.*context/i, 'halden.session.errContextLength'],
  [/timeout|timed\s*out/i, 'halden.session.errTimeout'],
  [/network|connection|ECONNRESET|ENOTFOUND|fetch failed/i, 'halden.session.errNetwork'],
  [/provider|upstream|bad gateway|50[234]/i, 'halden.session.errProvider'],
  [/tool|command\s*failed/i, 'halden.session.errTool'],
] as const;

const LASTING_WORDS = [
  /invalid.*api.*key|unauthorized|authentication|余额不足|insufficient\s*balance/i,
  /model.*not\s*found|context.*length|too\s*long|token\s*limit|tool|command\s*failed/i,
];

const TRANSIENT_WORDS = [
  /timeout|timed\s*out|network|connection|ECONNRESET|ECONNREFUSED|ENOTFOUND|fetch failed/i,
  /rate\s*limit|too many requests|upstream|bad gateway|\b50[234]\b/i,
];

const TRANSIENT_CODES = ['408', '425', '429', '500', '502', '503', '504'];

/** Turns any error of the agent into what its card shows. */
export function classifySessionError(error: unknown): ErrorClassification {
  const { name, ownMessage, dataMessage, responseBody, statusCode, url } = readError(error);
  const message = sessionErrorMessage(error);
  const probe = `${name} ${message}`;
  if (ABORTED.test(probe)) return { friendlyText: i18n.t('halden.session.abort'), kind: 'aborted' };

  // A provider's message may name no cause that is known here ("Incorrect API key"), but its status code does.
  const key = friendlyKeyOf(`${probe} ${statusCode ?? ''}`);
  const others = [ownMessage, responseBody].filter((text) => text !== dataMessage);
  return {
    friendlyText: key ? i18n.t(key) : message || i18n.t('halden.session.errUnknown'),
    kind: 'error',
    code: statusCode ?? /\b[1-5]\d\d\b/.exec(message)?.[0],
    description: [dataMessage, ...others, url && `URL: ${url}`].filter(Boolean).join('\n') || undefined,
    concernsKey: key === 'halden.session.errUnauthorized' || key === 'halden.session.errInsufficientBalance',
  };
}

/** The error with which an answer has ended, as `classifySessionError` reads it. */
export function errorOfMessage({ error }: MessageInfo): SessionError | undefined {
  if (typeof error === 'string') return error.trim() === '' ? undefined : { data: { message: error } };
  return error && Object.keys(error).length > 0 ? error : undefined;
}

/** The error's own message, or its JSON text without one. */
export function sessionErrorMessage(error: unknown): string {
  const { ownMessage, dataMessage, responseBody } = readError(error);
  return dataMessage || ownMessage || responseBody || (error ? JSON.stringify(error) : '');
}

/** Whether the same request may well succeed a little later. */
export function isTransientSessionError(error: unknown): boolean {
  const { kind, code = '' } = classifySessionError(error);
  const { name, ownMessage, dataMessage, responseBody } = readError(error);
  const probe = [name, ownMessage, dataMessage, responseBody].join(' ');
  if (kind !== 'error' || LASTING_WORDS.some((words) => words.test(probe))) return false;
  return TRANSIENT_CODES.includes(code) || TRANSIENT_WORDS.some((words) => words.test(probe));
}

/** Whether a request was refused because the session is running. */
export function isSessionBusyError(error: unknown): boolean {
  const { status, message } = fieldsOf(error);
  return status === 409 || /session\s+is\s+busy/i.test(textOf(message));
}

function friendlyKeyOf(probe: string) {
  return FRIENDLY_TEXTS.find(([pattern]) => pattern.test(probe))?.[1];
}

function readError(error: unknown) {
  const { name, message, data } = fieldsOf(error);
  const { message: dataMessage, responseBody, statusCode, metadata } = fieldsOf(data);
  return {
    name: textOf(name),
    ownMessage: textOf(message),
    dataMessage: textOf(dataMessage),
    responseBody: textOf(responseBody),
    statusCode: typeof statusCode === 'number' || typeof statusCode === 'string' ? String(statusCode) : undefined,
    url: textOf(fieldsOf(metadata).url),
  };
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
