import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { firstText } from '../../core/base/json-texts.ts';
import type { AskEvent } from './answer-holder.ts';

export interface AskOptions {
  /** The session token; null while nobody is signed in. */
  token: string | null;
  /** Cancels the request. The events then end without an error. */
  signal: AbortSignal;
  /** Called before another attempt, which sends the answer from its beginning again. */
  onRetry(): void;
  log: Logger;
}

/** How long the service may be silent, before its answer starts and during it. */
const SILENCE_LIMIT_MS = 120_000;
const ATTEMPTS = 3;
const END_MARK: AskEvent = { choices: [{}] };

class AskTimeout extends Error {
  constructor() {
    super(`Request timeout (${SILENCE_LIMIT_MS}ms)`);
  }
}

/**
 * Asks the cloud for an answer and yields its events as they arrive. Makes up to three attempts when a failure may be
 * temporary.
 */
export async function* fetchAsk(url: string, body: object, options: AskOptions): AsyncGenerator<AskEvent> {
  const { token, signal, onRetry, log } = options;
  if (!token) throw new Error('未登录');
  let failure: unknown;
  for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
    if (attempt > 0) {
      log.warn(`[fetchAsk] Retry attempt ${attempt}/${ATTEMPTS - 1}`);
      onRetry();
    }
    try {
      yield* askOnce(url, body, token, options);
      return;
    } catch (error) {
      if (signal.aborted) return;
      if (!mayPass(error, log)) {
        log.error('[fetchAsk] Unexpected error:', error);
        throw error;
      }
      failure = error;
    }
  }
  throw new Error(`AI request failed after ${ATTEMPTS} attempts: ${failure}`);
}

async function* askOnce(url: string, body: object, token: string, options: AskOptions): AsyncGenerator<AskEvent> {
  const { signal, log } = options;
  const silence = new AbortController();
  const startTimer = () => setTimeout(() => silence.abort(new AskTimeout()), SILENCE_LIMIT_MS);
  let timer = startTimer();
  try {
    const response = await fetch(url, {
      method: 'POST',
      headers: {
        Accept: 'text/event-stream',
        'Content-Type': 'application/json',
        Authorization: `Bearer ${token}`,
      },
      body: JSON.stringify(body),
      signal: AbortSignal.any([signal, silence.signal]),
    });
    if (!response.ok) {
      // An unread body would keep its connection open.
      await response.body?.cancel();
      throw new Error(`AI API returned ${response.status}`);
    }
    const decoder = new TextDecoder();
    let waiting = '';
    let received = 0;
    for await (const bytes of response.body ?? []) {
      clearTimeout(timer);
      received += bytes.length;
      const blocks = (waiting + decoder.decode(bytes, { stream: true })).split('\n\n');
      waiting = blocks.pop() ?? '';
      yield* blocks.flatMap((block) => readBlock(block, log));
      timer = startTimer();
    }
    if (received === 0) throw new Error('Empty stream response');
  } finally {
    clearTimeout(timer);
  }
}

/** The event of a block. Empty for a comment or an invalid event. */
function readBlock(block: string, log: Logger): AskEvent[] {
  if (!block.startsWith('data:')) return [];
  const payload = block.slice('data:'.length).trim();
  if (payload === '') return [];
  if (payload === '[DONE]' || payload === 'DONE') return [END_MARK];
  try {
    const event = fieldsOf(JSON.parse(payload));
    if (event.type === 'stream' && firstText(event.message).includes('tool_call')) {
      log.warn('[fetchAsk] Detected tool_call in stream message:', event);
    }
    return [event];
  } catch (error) {
    log.error('JSON parse error in stream chunk:', error);
    return [];
  }
}

/** Whether another attempt may succeed. Logs the failure. */
function mayPass(error: unknown, log: Logger): boolean {
  const message = messageOf(error);
  if (error instanceof AskTimeout) log.warn(`[fetchAsk] ${message}`);
  else if (message.startsWith('AI API returned 5')) log.warn(`[fetchAsk] Server error, will retry: ${message}`);
  // The HTTP client reports every broken or refused connection as a `TypeError`.
  else if (error instanceof TypeError) log.warn(`[fetchAsk] Network error: ${message}`);
  else return message === 'Empty stream response';
  return true;
}
