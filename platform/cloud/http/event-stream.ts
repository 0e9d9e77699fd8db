import { setTimeout as pause } from 'node:timers/promises';

const HEADERS = { 'Content-Type': 'text/event-stream', 'Cache-Control': 'no-cache' };
const END_MARK = eventOf('[DONE]');
/** Readers skip a comment, but after two minutes without a byte they give the stream up. */
const COMMENT = Buffer.from(':\n\n');
const COMMENT_EVERY_MS = 15_000;

/** The program's readers are strict: they accept only "data:" blocks of one line each, with line feeds. */
export function eventOf(line: string): Uint8Array {
  return Buffer.from(`data: ${line}\n\n`);
}

/** The events and the end mark: all at once, or with a pause before each. */
export function eventStream(events: Uint8Array[], delayMs = 0): Response {
  const all = [...events, END_MARK];
  return new Response(delayMs > 0 ? slowly(all, delayMs) : Buffer.concat(all), { headers: HEADERS });
}

/** Sends events as they arrive. Comments between them show that more may come. When the events fail, the stream breaks. */
export function liveEventStream(events: AsyncIterable<Uint8Array>): Response {
  let timer: NodeJS.Timeout | undefined;
  const stream = new ReadableStream<Uint8Array>({
    async start(controller) {
      timer = setInterval(() => controller.enqueue(COMMENT), COMMENT_EVERY_MS);
      try {
        for await (const event of events) controller.enqueue(event);
        controller.close();
      } catch (error) {
        controller.error(error);
      } finally {
        clearInterval(timer);
      }
    },
    cancel: () => clearInterval(timer),
  });
  return new Response(stream, { headers: HEADERS });
}

function slowly(events: Uint8Array[], delayMs: number): ReadableStream<Uint8Array> {
  return new ReadableStream({
    async pull(controller) {
      await pause(delayMs);
      const event = events.shift();
      if (event) controller.enqueue(event);
      else controller.close();
    },
  });
}
