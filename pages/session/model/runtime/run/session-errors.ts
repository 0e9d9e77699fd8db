import { ABORTED_WORDS, readSessionError, sessionErrorMessage } from '@velmor/shared/agent-server/passing-failure';
import { fieldsOf } from '@velmor/shared/is-record';
import { knownCause } from '../../../../shell/base/failure-text.ts';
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

/** The first row with a matching pattern, or with the error's status code, gives the text. */
const FRIENDLY_TEXTS = [
  [/proxy authentication required/i, 'halden.session.errProxySignIn'],
  [/project folder is missing/i, 'halden.session.errFolderMissing'],
  // Some providers take no more than 128 tools.
  [/'tools': array too long|too many tools/i, 'halden.session.errTooManyTools'],
  [/insufficient\s*balance|余额不足|余额可用/i, 'halden.session.errInsufficientBalance'],
  [/rate\s*limit|速率限制|频率|too many requests/i, 'halden.session.errRateLimit', '429'],
  [/empty\s*usage|provider returned empty/i, 'halden.session.errEmptyUsage'],
  [/unauthorized|invalid.*api.*key|authentication/i, 'halden.session.errUnauthorized', '401'],
  [/model.*not\s*found|not\s*found.*model|does not exist/i, 'halden.session.errModelNotFound'],
  [/context.*length|too\s*long|token\s*limit|maximum.*context/i, 'halden.session.errContextLength'],
  [/timeout|timed\s*out/i, 'halden.session.errTimeout'],
  [/network|connection|ECONNRESET|ENOTFOUND|fetch failed/i, 'halden.session.errNetwork'],
  [/provider|upstream|bad gateway/i, 'halden.session.errProvider', '502', '503', '504'],
  [/tool|command\s*failed/i, 'halden.session.errTool'],
] as const;

/** The agent server's own sentences. Their texts say all that they do, so the card does not quote them. */
const TRANSLATED_SENTENCES = [
  ["The answer was cut off at the model's output limit", 'halden.session.errOutputLimit'],
  ['The model declined to go on with this answer', 'halden.session.errDeclined'],
] as const;

/** Turns any error of the agent into what its card shows. */
export function classifySessionError(error: unknown): ErrorClassification {
  const { name, ownMessage, dataMessage, responseBody, code, url } = readSessionError(error);
  const message = sessionErrorMessage(error);
  const probe = `${name} ${message}`;
  if (ABORTED_WORDS.test(probe)) return { friendlyText: i18n.t('halden.session.abort'), kind: 'aborted' };

  const [, translated] = TRANSLATED_SENTENCES.find(([sentence]) => sentence === message) ?? [];
  if (translated) return { friendlyText: i18n.t(translated), kind: 'error', code };
  // A provider's message may name no cause that is known here ("Incorrect API key"), but its status code does.
  const ownText = knownCause(message);
  const key = ownText ? undefined : friendlyKeyOf(probe, code);
  const others = [ownMessage, responseBody].filter((text) => text !== dataMessage);
  return {
    friendlyText: ownText ?? ((key ? i18n.t(key) : message) || i18n.t('halden.session.errUnknown')),
    kind: 'error',
    code,
    description: [dataMessage, ...others, url && `URL: ${url}`].filter(Boolean).join('\n') || undefined,
    concernsKey: key === 'halden.session.errUnauthorized' || key === 'halden.session.errInsufficientBalance',
  };
}

/** The error with which an answer has ended, as `classifySessionError` reads it. */
export function errorOfMessage({ error }: MessageInfo): SessionError | undefined {
  if (typeof error === 'string') return error.trim() === '' ? undefined : { data: { message: error } };
  return error && Object.keys(error).length > 0 ? error : undefined;
}

/** Whether a request was refused because the session is running. */
export function isSessionBusyError(error: unknown): boolean {
  const { status, message } = fieldsOf(error);
  return status === 409 || (typeof message === 'string' && /session\s+is\s+busy/i.test(message));
}

function friendlyKeyOf(probe: string, code: string | undefined) {
  return FRIENDLY_TEXTS.find(
    ([pattern, , ...codes]) => pattern.test(probe) || codes.some((each) => each === code),
  )?.[1];
}
