import { closeCodeBlock } from '@velmor/shared/code-blocks';
import { z } from 'zod';
import { eventOf, liveEventStream } from '../http/event-stream.ts';
import { isChinese } from '../router/built-in-model.ts';
import type { ConnectedModel } from '../router/connected-model.ts';
import type { FileStore } from '../store/file-store.ts';

/** One message of the chat. The content of a "file" is a list of file keys. */
export interface ChatMessage {
  role: string;
  content: string;
}

type ContentPart = { type: 'text'; text: string } | { type: 'image_url'; image_url: { url: string } };

interface AskedModel {
  model: string;
  messages: ChatMessage[];
  signal: AbortSignal;
  /** Gets the paragraphs of the model's reasoning, when the answer is complete. */
  onThought(steps: string[]): void;
}

interface Delta {
  content: string;
  reasoning: string;
  /** The answer ends here because it has reached the model's output limit. */
  isCut: boolean;
}

const PICTURE_TYPES: Record<string, string> = { jpg: 'image/jpeg', jpeg: 'image/jpeg', png: 'image/png' };
/** The program waits two minutes for the beginning of an answer. */
const LONGEST_WAIT_MS = 30_000;
const PARAGRAPH_END = /\n\s*\n/;
/** The program takes "<a:b>…</a:b>" in one event for an internal note, and removes it. A model writes no such notes. */
const BEFORE_CLOSING_TAG = /(?=<\/[\w-]+:[\w-]+>)/;

const Words = z.string().nullish();
const Chunk = z.object({
  error: z.unknown().optional(),
  choices: z
    .array(
      z.object({
        delta: z.object({ content: Words, reasoning_content: Words, reasoning: Words }).optional(),
        finish_reason: z.string().nullish(),
      }),
    )
    .optional(),
});

/** Has a connected model answer in the classic chat, with the conversation and its attachments. It has no sources. */
export class ModelAnswers {
  constructor(
    private readonly connected: ConnectedModel,
    private readonly files: FileStore,
  ) {}

  /** Returns a stream of the chat's events, or an error status, after which the program retries or informs the user. */
  async answer(asked: AskedModel): Promise<Response> {
    const reply = this.replyTo(asked);
    // Many servers answer only with the first word, which a slow model may take minutes for.
    const longWait = new Promise((resolve) => setTimeout(resolve, LONGEST_WAIT_MS).unref());
    try {
      await Promise.race([reply, longWait]);
    } catch {
      return new Response(null, { status: 502 });
    }
    return liveEventStream(answerEvents(reply, asked));
  }

  private async replyTo({ model, messages, signal }: AskedModel): Promise<Response> {
    const ask = async (withPictures: boolean) => {
      const conversation = await this.conversationOf(messages, withPictures);
      return this.connected.complete({ model, messages: conversation, stream: true }, signal);
    };
    try {
      let reply = await ask(true);
      // Many models read text only. A picture in the conversation must not end it.
      if (reply.status === 400 && messages.some(({ role }) => role === 'file')) reply = await ask(false);
      if (!reply.ok) throw new Error(`HTTP ${reply.status} ${(await reply.text()).slice(0, 500)}`);
      return reply;
    } catch (error) {
      const cause = error instanceof Error ? (error.cause ?? error) : error;
      if (!signal.aborted) console.log(`模型未能回答 / The model did not answer: ${cause}`);
      throw error;
    }
  }

  /** Neighbours of one role become one message: many models want the roles to alternate. */
  private async conversationOf(messages: ChatMessage[], withPictures: boolean) {
    const conversation: { role: string; content: ContentPart[] }[] = [];
    for (const { role, content } of messages) {
      const parts = role === 'file' ? await this.attachments(content, withPictures) : [textPart(content)];
      const speaker = role === 'assistant' ? 'assistant' : 'user';
      const last = conversation.at(-1);
      if (last?.role === speaker) last.content.push(...parts);
      else conversation.push({ role: speaker, content: parts });
    }
    // Simple servers know only texts.
    return conversation.map(({ role, content }) => ({
      role,
      content: content.every((part) => part.type === 'text') ? content.map(({ text }) => text).join('\n\n') : content,
    }));
  }

  private attachments(keys: string, withPictures: boolean): Promise<ContentPart[]> {
    return Promise.all(
      keys.split(',').map(async (key) => {
        const file = this.files.get(key);
        if (!file) return textPart('（附件已删除）');
        const type = PICTURE_TYPES[file.fileExtension.toLowerCase()];
        if (!type || !withPictures) return textPart(`（附件“${file.originalName}”，你无法读取它的内容）`);
        const content = Buffer.from(await (await this.files.send(file)).arrayBuffer());
        return { type: 'image_url', image_url: { url: `data:${type};base64,${content.toString('base64')}` } } as const;
      }),
    );
  }
}

function textPart(text: string): ContentPart & { type: 'text' } {
  return { type: 'text', text };
}

async function* answerEvents(
  reply: Promise<Response>,
  { messages, onThought }: AskedModel,
): AsyncGenerator<Uint8Array> {
  const event = (type: string, message: string) => eventOf(JSON.stringify({ type, message }));
  yield event('agent', '');
  const steps: string[] = [];
  let thought = '';
  let answer = '';
  for await (const { content, reasoning, isCut } of deltasOf(await reply)) {
    thought += reasoning;
    answer += content;
    const notice = isCut ? `${closeCodeBlock(answer).slice(answer.length)}\n\n${cutNotice(messages)}` : '';
    const text = content + notice;
    // Each paragraph is a separate step, and is sent when it is complete.
    const paragraphs = thought.split(PARAGRAPH_END);
    thought = text ? '' : (paragraphs.pop() ?? '');
    for (const step of paragraphs.map((each) => each.trim()).filter(Boolean)) {
      steps.push(step);
      yield event('thinking', step);
    }
    if (text) yield* text.split(BEFORE_CLOSING_TAG).map((piece) => event('stream', piece));
  }
  onThought(steps);
  yield eventOf('[DONE]');
}

function cutNotice(messages: ChatMessage[]): string {
  const question = messages.findLast(({ role }) => role === 'user')?.content ?? '';
  return isChinese(question)
    ? '（回答达到了模型的输出上限。发送“继续”可以接着生成）'
    : `(The answer reached the model's output limit. Send "continue" for the rest.)`;
}

/** Throws when the model breaks off. The connection then breaks too, and the program asks again. */
async function* deltasOf(reply: Response): AsyncGenerator<Delta> {
  const decoder = new TextDecoder();
  let waiting = '';
  let finished = false;
  for await (const bytes of reply.body ?? []) {
    const lines = (waiting + decoder.decode(bytes, { stream: true })).split('\n');
    waiting = lines.pop() ?? '';
    for (const line of lines) {
      const payload = /^data:(.*)/.exec(line)?.[1]?.trim();
      if (payload === '[DONE]') finished = true;
      if (!payload || payload === '[DONE]') continue;
      const { error, choices } = Chunk.parse(JSON.parse(payload));
      if (error) throw new Error(`The model has failed: ${JSON.stringify(error)}`);
      const { delta, finish_reason: reason } = choices?.[0] ?? {};
      if (reason) finished = true;
      const reasoning = delta?.reasoning_content || delta?.reasoning || '';
      const isCut = reason === 'length';
      if (delta?.content || reasoning || isCut) yield { content: delta?.content ?? '', reasoning, isCut };
    }
  }
  if (!finished) throw new Error('The model has broken off its answer.');
}
