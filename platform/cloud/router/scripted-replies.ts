import { z } from 'zod';
import { type ChatRequest, textOf } from './chat-completion.ts';
import { isRouterError, type RouterError } from './router-errors.ts';

const ScriptedReply = z.object({
  text: z.string().default(''),
  reasoning: z.string().optional(),
  toolCalls: z.array(z.object({ name: z.string(), input: z.unknown() })).optional(),
  /** Answers with one of the router's errors, identified by its text. */
  error: z.custom<RouterError>(isRouterError).optional(),
  /** Keeps the reply for a request whose last message holds this text. */
  when: z.string().optional(),
  /** The delay before each event of the stream. */
  delayMs: z.number().nonnegative().default(0),
});
type ScriptedReply = z.infer<typeof ScriptedReply>;

/** The model's answers that a test has prepared. Each answers one request. */
export class ScriptedReplies {
  private queue: ScriptedReply[] = [];

  add(replies: unknown): void {
    this.queue.push(...z.array(ScriptedReply).parse(Array.isArray(replies) ? replies : [replies]));
  }

  clear(): void {
    this.queue = [];
  }

  take(request: ChatRequest): ScriptedReply | undefined {
    const last = request.messages.at(-1);
    const found = this.queue.findIndex(({ when }) => when === undefined || textOf(last).includes(when));
    return found < 0 ? undefined : this.queue.splice(found, 1)[0];
  }
}
