import { z } from 'zod';

/** The length is left out: the relay counts what it really sends. */
const PASSED_HEADERS = ['content-type', 'cache-control', 'x-request-id'];
const WITHOUT_BODY = [204, 205, 304];

const Head = z.object({
  status: z.number().int().min(200).max(599),
  headers: z.record(z.string(), z.string().regex(/^[ -~]*$/)).default({}),
});
const Answer = z.discriminatedUnion('type', [
  Head.extend({ type: z.literal('resp'), body: z.string().default('') }),
  Head.extend({ type: z.literal('resp_head') }),
  z.object({ type: z.literal('resp_chunk'), chunk: z.string() }),
  z.object({ type: z.literal('resp_end') }),
  z.object({ type: z.literal('error'), code: z.string(), message: z.string() }),
]);

/** The response to one request of a phone, as it grows out of the desktop's frames. */
export class PhoneExchange {
  readonly response: Promise<Response>;
  private respond: (response: Response) => void = () => {};
  private stream: ReadableStreamDefaultController<Uint8Array> | undefined;

  /** `breakOff` ends the phone's connection. */
  constructor(private readonly breakOff: () => void) {
    this.response = new Promise((resolve) => {
      this.respond = resolve;
    });
  }

  take(frame: unknown): 'finished' | 'open' {
    const { data: answer } = Answer.safeParse(frame);
    if (answer?.type === 'resp_head' && !this.stream) {
      const start = (controller: ReadableStreamDefaultController<Uint8Array>) => {
        this.stream = controller;
      };
      this.respond(responseOf(answer, new ReadableStream({ start })));
      return 'open';
    }
    if (answer?.type === 'resp_chunk' && this.stream) {
      this.stream.enqueue(Buffer.from(answer.chunk, 'base64'));
      return 'open';
    }
    if (answer?.type === 'resp_end' && this.stream) this.stream.close();
    else if (answer?.type === 'resp' && !this.stream)
      this.respond(responseOf(answer, Buffer.from(answer.body, 'base64')));
    else if (answer?.type === 'error') this.fail(answer.code, answer.message);
    else this.fail('bad_frame', '电脑的回复无法识别');
    return 'finished';
  }

  /** A stream that has begun breaks off, so that the phone does not take it for complete. */
  fail(code: string, message: string): void {
    if (this.stream) this.breakOff();
    else this.respond(Response.json({ error: { code, message } }, { status: 502 }));
  }
}

function responseOf({ status, headers }: z.infer<typeof Head>, body: Uint8Array | ReadableStream): Response {
  const passed = Object.entries(headers).filter(([name]) => PASSED_HEADERS.includes(name));
  return new Response(WITHOUT_BODY.includes(status) ? null : body, { status, headers: passed });
}
