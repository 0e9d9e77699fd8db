import type { TokenUsage } from '@velmor/shared/agent-server/message';
import * as z from 'zod';
import type { Image } from '../../store/session-records.ts';
import type { AnswerPiece, AnswerReader, Finish, ModelMessage, ModelProtocol } from './model-protocol.ts';
import { eventOf } from './provider-failure.ts';

/** Everything up to a block with this mark is billed as read from the cache when the next step repeats it. */
const CACHED = { cache_control: { type: 'ephemeral' } };

/** The messages protocol: content in typed blocks, the results of calls inside the next user message. */
export const anthropicProtocol: ModelProtocol = {
  path: '/messages',
  headers: (apiKey) => ({ 'anthropic-version': '2023-06-01', ...(apiKey && { 'x-api-key': apiKey }) }),
  body: (model, { system, messages, tools, temperature }) => ({
    model: model.id,
    stream: true,
    max_tokens: model.limit.output,
    temperature,
    system: [{ type: 'text', text: system, ...CACHED }],
    messages: wireMessages(messages),
    ...(tools.length > 0 && {
      tools: tools.map(({ name, description, inputSchema }) => ({ name, description, input_schema: inputSchema })),
    }),
  }),
  reader: (emit) => new BlockReader(emit),
};

const Text = z.string().nullish();
const Tokens = z.number().nullish();

const Usage = z.object({
  input_tokens: Tokens,
  output_tokens: Tokens,
  cache_read_input_tokens: Tokens,
  cache_creation_input_tokens: Tokens,
});

const Block = z.looseObject({ type: z.string(), id: Text, name: Text, text: Text, thinking: Text, signature: Text });
const Delta = z.object({ text: Text, thinking: Text, signature: Text, partial_json: Text, stop_reason: Text });

const StreamEvent = z.object({
  type: z.string(),
  index: z.number().default(0),
  message: z.object({ usage: Usage.nullish() }).optional(),
  content_block: Block.optional(),
  delta: Delta.optional(),
  usage: Usage.nullish(),
});

const FINISHES = new Map<string, Finish>([
  ['max_tokens', 'length'],
  ['model_context_window_exceeded', 'length'],
  ['refusal', 'refused'],
]);

class BlockReader implements AnswerReader {
  finish: Finish | undefined;
  ended = false;
  private tokens: TokenUsage | undefined;
  /** The index of each block that is a call, in the order of the calls. */
  private readonly calls: number[] = [];
  /** In their order: thinking must come back unchanged, with its signature and in its place between the others. */
  private readonly blocks = new Map<number, z.infer<typeof Block>>();

  constructor(private readonly emit: (piece: AnswerPiece) => void) {}

  read(data: string): void {
    const { type, index, message, content_block: block, delta, usage } = eventOf(data, StreamEvent);
    const counts = usage ?? message?.usage;
    if (counts) this.readUsage(counts);
    if (block) this.startBlock(index, block);
    if (delta) this.readDelta(index, delta);
    if (type === 'message_stop') {
      this.finish ??= 'done';
      this.ended = true;
    }
    if (this.finish) this.echoBlocks();
  }

  /** Without thinking, the stored text and calls are enough to rebuild the message. */
  private echoBlocks(): void {
    const blocks = [...this.blocks.values()];
    this.blocks.clear();
    if (blocks.some(isThinking)) for (const value of blocks) this.emit({ type: 'echo', value });
  }

  private startBlock(index: number, block: z.infer<typeof Block>): void {
    if (block.type === 'tool_use') {
      this.calls.push(index);
      this.emit({ type: 'call', name: block.name ?? '', id: block.id ?? undefined });
    }
    if (isThinking(block)) this.blocks.set(index, block);
    else if (block.type === 'text') this.blocks.set(index, { type: 'text', text: block.text });
    else if (block.type === 'tool_use') this.blocks.set(index, { type: 'tool_use' });
    if (block.thinking) this.emit({ type: 'reasoning', text: block.thinking });
    if (block.text) this.emit({ type: 'text', text: block.text });
  }

  private readDelta(index: number, delta: z.infer<typeof Delta>): void {
    const block = this.blocks.get(index);
    for (const field of ['thinking', 'signature', 'text'] as const) {
      if (block && delta[field]) block[field] = (block[field] ?? '') + delta[field];
    }
    if (delta.thinking) this.emit({ type: 'reasoning', text: delta.thinking });
    if (delta.text) this.emit({ type: 'text', text: delta.text });
    if (delta.partial_json) this.emit({ type: 'arguments', call: this.calls.indexOf(index), text: delta.partial_json });
    if (delta.stop_reason) this.finish = FINISHES.get(delta.stop_reason) ?? 'done';
  }

  /** The input is counted at the start of an answer, the output at its end. */
  private readUsage(usage: z.infer<typeof Usage>): void {
    const known = this.tokens;
    this.tokens = {
      input: usage.input_tokens || (known?.input ?? 0),
      output: usage.output_tokens || (known?.output ?? 0),
      reasoning: 0,
      cache: {
        read: usage.cache_read_input_tokens || (known?.cache.read ?? 0),
        write: usage.cache_creation_input_tokens || (known?.cache.write ?? 0),
      },
    };
    this.emit({ type: 'usage', tokens: this.tokens });
  }
}

/** The two roles must take turns, so neighbours of one role become one message. */
function wireMessages(messages: readonly ModelMessage[]): object[] {
  const wire: { role: string; content: unknown[] }[] = [];
  const add = (role: string, content: unknown[]) => {
    const last = wire.at(-1);
    if (last?.role === role) last.content.push(...content);
    else if (content.length > 0) wire.push({ role, content });
  };
  for (const message of messages) {
    if (message.role === 'user') {
      add('user', blocksOf(message.text, message.images));
      continue;
    }
    const uses = message.calls.map(({ id, name, input }) => ({ type: 'tool_use', id, name, input }));
    const results = message.calls.map(({ id, result, images, failed }) => ({
      type: 'tool_result',
      tool_use_id: id,
      content: blocksOf(result, images),
      is_error: failed,
    }));
    add('assistant', inOriginalOrder(message.echoes, uses) ?? [...blocksOf(message.text, []), ...uses]);
    add('user', results);
  }
  Object.assign(wire.at(-1)?.content.at(-1) ?? {}, CACHED);
  return wire;
}

/** The echoed blocks, with the calls in their places. Undefined for a message without thinking. */
function inOriginalOrder(echoes: readonly unknown[], uses: readonly object[]): object[] | undefined {
  const blocks = echoes.flatMap((echo) => Block.safeParse(echo).data ?? []);
  if (blocks.length === 0) return undefined;
  const waiting = [...uses];
  return blocks.flatMap((block) => {
    if (block.type === 'tool_use') return waiting.splice(0, 1);
    return block.type === 'text' ? blocksOf(block.text ?? '', []) : [block];
  });
}

function isThinking({ type }: z.infer<typeof Block>): boolean {
  return type === 'thinking' || type === 'redacted_thinking';
}

/** The provider refuses a text block that contains only blanks. */
function blocksOf(text: string, images: readonly Image[]): object[] {
  const pictures = images.map((image) => ({
    type: 'image',
    source:
      'url' in image ? { type: 'url', url: image.url } : { type: 'base64', media_type: image.mime, data: image.base64 },
  }));
  return text.trim() === '' ? pictures : [{ type: 'text', text }, ...pictures];
}
