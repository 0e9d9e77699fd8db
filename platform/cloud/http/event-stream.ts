import { setTimeout as pause } from 'node:timers/promises';

const HEADERS = { 'Content-Type': 'text/event-stream', 'Cache-Control': 'no-cache' };
const END_MARK = eventOf('[DONE]');

/** The program's readers are strict: they accept only "data:" blocks of one line each, with line feeds. */
export function eventOf(line: string): Uint8Array {
  return Buffer.from(`data: ${line}\n\n`);
}

/** The events and the end mark: all at once, or with a pause before each. */
export function eventStream(events: Uint8Array[], delayMs = 0): Response {
  const all = [...events, END_MARK];
  return new Response(delayMs > 0 ? slowly(all, delayMs) : Buffer.concat(all), { headers: HEADERS });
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
