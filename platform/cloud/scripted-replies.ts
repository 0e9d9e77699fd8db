import { z } from 'zod';
import { type ChatRequest, type ModelReply, textOf } from './chat-completion.ts';

const ScriptedReply = z.object({
  text: z.string().default(''),
  reasoning: z.string().optional(),
  toolCalls: z.array(z.object({ name: z.string(), input: z.unknown() })).optional(),
  /** One of the router's errors, named by its words, in place of an answer. */
  error: z
    .enum([
      'invalid api key',
      'insufficient balance',
      'model not found',
      'maximum context length',
      'rate limit',
      'upstream unavailable',
    ])
    .optional(),
  /** Keeps the reply for a request whose last message holds this text. */
  when: z.string().optional(),
  /** Before each event of the stream. */
  delayMs: z.number().nonnegative().default(0),
});
export type ScriptedReply = z.infer<typeof ScriptedReply>;

/** Model answers that a test has laid out in advance; each serves one request. */
export class ScriptedReplies {
  private queue: ScriptedReply[] = [];

  add(replies: unknown): void {
    this.queue.push(...z.array(ScriptedReply).parse(Array.isArray(replies) ? replies : [replies]));
  }

  clear(): void {
    this.queue = [];
  }

  take(request: ChatRequest): (ModelReply & ScriptedReply) | undefined {
    const last = request.messages.at(-1);
    const text = last ? textOf(last) : '';
    const found = this.queue.findIndex(({ when }) => when === undefined || text.includes(when));
    return found < 0 ? undefined : this.queue.splice(found, 1)[0];
  }
}
