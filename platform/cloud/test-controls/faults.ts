import type { ServerResponse } from 'node:http';
import { setTimeout as pause } from 'node:timers/promises';
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response';
import { z } from 'zod';
import type { Answering, Arrival } from '../http/listener.ts';

const Fault = z.object({
  method: z.string().toUpperCase().optional(),
  /** The path without the query. "*" at the end matches any rest. */
  path: z.string(),
  times: z.number().int().positive().default(1),
  delayMs: z.number().nonnegative().default(0),
  /** Answers with this status, and headers and body, in place of the real answer. */
  status: z.number().int().min(200).max(599).optional(),
  headers: z.record(z.string(), z.string()).default({}),
  body: z.unknown().optional(),
  /** Stops answering, or breaks the connection: at once, or after so many bytes of the answer. */
  hang: z.boolean().default(false),
  cut: z.boolean().default(false),
  afterBytes: z.number().int().positive().optional(),
});
type Fault = z.infer<typeof Fault>;

/** What a test wants to go wrong with the next requests. */
export class Faults {
  private waiting: Fault[] = [];
  private delays = new AbortController();

  add(fault: unknown): void {
    this.waiting.push(Fault.parse(fault));
  }

  /** Also ends the delays that have begun. */
  clear(): void {
    this.waiting = [];
    this.delays.abort();
    this.delays = new AbortController();
  }

  /** The real answer, unless a fault waits for this request. */
  answer(arrival: Arrival, real: Answering): Response | Promise<Response> {
    const fault = this.waiting.find((each) => matches(each, arrival.request));
    if (!fault) return real(arrival);
    fault.times -= 1;
    this.waiting = this.waiting.filter(({ times }) => times > 0);
    return answerWith(fault, arrival, real, this.delays.signal);
  }
}

function matches({ method, path }: Fault, request: Request): boolean {
  if (method !== undefined && method !== request.method) return false;
  const { pathname } = new URL(request.url);
  return path.endsWith('*') ? pathname.startsWith(path.slice(0, -1)) : pathname === path;
}

async function answerWith(fault: Fault, arrival: Arrival, real: Answering, end: AbortSignal): Promise<Response> {
  const { delayMs, hang, cut, afterBytes } = fault;
  const answer = () => (fault.status === undefined ? real(arrival) : inventedAnswer(fault));
  await pause(delayMs, undefined, { signal: end }).catch(() => {});
  if (!hang && !cut) return answer();
  if (afterBytes) await sendBeginning(await answer(), afterBytes, arrival.outgoing);
  if (cut) arrival.incoming.socket.destroySoon();
  // Nothing more is written, and the connection stays open until the client closes it.
  return RESPONSE_ALREADY_SENT;
}

function inventedAnswer({ status, headers, body }: Fault): Response {
  if (typeof body === 'string' || body === undefined) return new Response(body, { status, headers });
  return Response.json(body, { status, headers });
}

async function sendBeginning(answer: Response, bytes: number, outgoing: ServerResponse): Promise<void> {
  outgoing.writeHead(answer.status, Object.fromEntries(answer.headers));
  let left = bytes;
  for await (const chunk of answer.body ?? []) {
    await new Promise((written) => outgoing.write(chunk.subarray(0, left), written));
    left -= chunk.length;
    if (left <= 0) return;
  }
}
