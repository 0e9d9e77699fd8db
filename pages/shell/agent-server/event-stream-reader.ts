import { rendererLogger } from '../host/page-logger.ts';

const CONSOLE_PREVIEW_CHARS = 400;
const LOG_PREVIEW_CHARS = 300;

/** The JSON values of a server-sent event stream. An abort ends the sequence without an error. */
export async function* parseSseStream(response: Response, signal?: AbortSignal): AsyncGenerator<unknown> {
  if (!response.body) {
    rendererLogger.warn('[parseSseStream] No response body');
    return;
  }
  if (signal?.aborted) return;

  const reader = response.body.getReader();
  // Cancelling fails only for a stream that has failed already, which the read below reports.
  const cancel = () => void reader.cancel().catch(() => {});
  signal?.addEventListener('abort', cancel);
  const decoder = new TextDecoder();
  let buffer = '';
  try {
    while (true) {
      const { done, value } = await reader.read();
      const blocks = (buffer + decoder.decode(value, { stream: !done })).replaceAll('\r\n', '\n').split('\n\n');
      buffer = blocks.pop() ?? '';
      for (const block of blocks) yield* eventsOf(block);
      if (done) return;
    }
  } catch (error) {
    if (!signal?.aborted) throw error;
  } finally {
    signal?.removeEventListener('abort', cancel);
    reader.releaseLock();
  }
}

/** One value, or none for a block without JSON data. */
function eventsOf(block: string): unknown[] {
  const text = block
    .split('\n')
    .filter((line) => line.startsWith('data:'))
    .map((line) => line.slice('data:'.length).trimStart())
    .join('\n');
  if (text === '' || text === '[DONE]') return [];

  const beyond = text.length - CONSOLE_PREVIEW_CHARS;
  console.debug(
    `[DIAGNOSE:SSE] raw: ${text.slice(0, CONSOLE_PREVIEW_CHARS)}${beyond > 0 ? `...(+${beyond} chars)` : ''}`,
  );
  if (text.includes('\uFFFD')) {
    rendererLogger.warn(
      '[parseSseStream] ⚠️ SSE event contains U+FFFD (garbled data from server), stripped before parse',
      {
        rawPreview: text.slice(0, LOG_PREVIEW_CHARS),
      },
    );
  }
  try {
    return [JSON.parse(text.replaceAll('\uFFFD', ''))];
  } catch {
    return [];
  }
}
