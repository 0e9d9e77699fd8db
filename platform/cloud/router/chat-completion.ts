// The widely used chat-completions format, as far as this service reads and writes it.
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { eventOf } from '../http/event-stream.ts';

/** A token has about four characters of Latin text or one and a half of Chinese. Three is in between. */
const CHARACTERS_PER_TOKEN = 3;
const PIECE_LENGTH = 96;
/** The id is never looked up, so one value is enough. */
const ANSWER_ID = 'chatcmpl-local';

// Loose, because a connected server gets the request with all its fields.
const Message = z.looseObject({
  role: z.string(),
  content: z.union([z.string(), z.array(z.looseObject({ text: z.string().optional() }))]).nullish(),
});

export const ChatRequest = z.looseObject({
  model: z.string(),
  messages: z.array(Message).min(1),
  tools: z.array(z.looseObject({ function: z.looseObject({ name: z.string() }).optional() })).nullish(),
  stream: z.boolean().nullish(),
  stream_options: z.looseObject({ include_usage: z.boolean().nullish() }).nullish(),
  max_tokens: z.int().positive().nullish(),
  max_completion_tokens: z.int().positive().nullish(),
});
export type ChatRequest = z.infer<typeof ChatRequest>;

export interface ToolCall {
  name: string;
  input: unknown;
}

export interface ModelReply {
  text: string;
  reasoning?: string;
  toolCalls?: ToolCall[];
  /** The last words of `text` in a reply without a tool call. */
  ending?: FixedEnding;
  /** Set when the reply was cut at the request's token limit: that limit. */
  cutAtTokens?: number;
}

/** Words that many answers end with. Encoding is most of an answer's work, so it is done once for each model. */
export class FixedEnding {
  private readonly events = new Map<string, Uint8Array[]>();

  constructor(readonly text: string) {}

  /** `model` is one of the catalogue, which bounds what is kept. */
  eventsFor(model: string): Uint8Array[] {
    const known = this.events.get(model);
    if (known) return known;
    const stream = new Chunks(model);
    stream.addText('content', this.text);
    stream.finish('stop');
    this.events.set(model, stream.events);
    return stream.events;
  }
}

export function textOf(message: z.infer<typeof Message> | undefined): string {
  if (typeof message?.content === 'string') return message.content;
  return (message?.content ?? []).map((part) => part.text ?? '').join('\n');
}

export function promptTokens({ messages }: ChatRequest): number {
  return messages.reduce((sum, message) => sum + tokensOf(textOf(message)), 0);
}

/** Cuts a reply at the request's token limit. A tool call that does not fit is left out. */
export function withinTokenLimit(request: ChatRequest, reply: ModelReply): ModelReply {
  const limit = request.max_completion_tokens ?? request.max_tokens;
  if (!limit || completionTokens(reply) <= limit) return reply;
  const text = reply.text.slice(0, limit * CHARACTERS_PER_TOKEN).replace(/[\uD800-\uDBFF]$/, '');
  return { text, reasoning: reply.reasoning, cutAtTokens: limit };
}

/** The reply as the events of a stream. */
export function streamedAnswer(request: ChatRequest, reply: ModelReply): Uint8Array[] {
  const { reasoning, text, ending } = reply;
  const stream = new Chunks(request.model, '"role":"assistant",');
  stream.addText('reasoning_content', reasoning);
  stream.addText('content', ending ? text.slice(0, -ending.text.length) : text);
  for (const [index, call] of wireCalls(reply).entries()) {
    stream.add('tool_calls', [{ index, ...call, function: { name: call.function.name, arguments: '' } }]);
    for (const piece of inPieces(call.function.arguments))
      stream.add('tool_calls', [{ index, function: { arguments: piece } }]);
  }
  // The role travels in the first delta, so a reply without content needs an empty one.
  if (stream.events.length === 0) stream.add('content', '');
  if (ending) stream.events.push(...ending.eventsFor(request.model));
  else stream.finish(finishReason(reply));
  if (request.stream_options?.include_usage) stream.addUsage(usage(request, reply));
  return stream.events;
}

/** The reply to a request that asked for no stream. */
export function wholeAnswer(request: ChatRequest, reply: ModelReply): object {
  const calls = wireCalls(reply);
  const message = {
    role: 'assistant',
    content: reply.text,
    ...(reply.reasoning && { reasoning_content: reply.reasoning }),
    ...(calls.length > 0 && { tool_calls: calls }),
  };
  return {
    id: ANSWER_ID,
    object: 'chat.completion',
    model: request.model,
    choices: [{ index: 0, message, finish_reason: finishReason(reply) }],
    usage: usage(request, reply),
  };
}

/** Writes the JSON around the values by hand, which is much quicker than turning whole objects into text. */
class Chunks {
  readonly events: Uint8Array[] = [];
  private readonly head: string;

  /** `opening` goes into the first delta. */
  constructor(
    model: string,
    private readonly opening = '',
  ) {
    this.head = `{"id":"${ANSWER_ID}","model":${JSON.stringify(model)},"choices":`;
  }

  addText(field: string, text = ''): void {
    for (const piece of inPieces(text)) this.add(field, piece);
  }

  add(field: string, value: unknown): void {
    this.addChoice(`${this.events.length === 0 ? this.opening : ''}"${field}":${JSON.stringify(value)}`, 'null');
  }

  finish(reason: string): void {
    this.addChoice('', `"${reason}"`);
  }

  addUsage({ prompt_tokens, completion_tokens, total_tokens }: ReturnType<typeof usage>): void {
    const counts = `"prompt_tokens":${prompt_tokens},"completion_tokens":${completion_tokens},"total_tokens":${total_tokens}`;
    this.events.push(eventOf(`${this.head}[],"usage":{${counts}}}`));
  }

  private addChoice(delta: string, finish: string): void {
    this.events.push(eventOf(`${this.head}[{"index":0,"delta":{${delta}},"finish_reason":${finish}}]}`));
  }
}

function wireCalls({ toolCalls = [] }: ModelReply) {
  return toolCalls.map(({ name, input }) => ({
    id: `call_${randomUUID().replaceAll('-', '')}`,
    type: 'function',
    function: { name, arguments: JSON.stringify(input ?? {}) },
  }));
}

function finishReason(reply: ModelReply): string {
  if (reply.cutAtTokens) return 'length';
  return reply.toolCalls?.length ? 'tool_calls' : 'stop';
}

function usage(request: ChatRequest, reply: ModelReply) {
  const prompt = promptTokens(request);
  const completion = completionTokens(reply);
  return { prompt_tokens: prompt, completion_tokens: completion, total_tokens: prompt + completion };
}

function completionTokens({ text, toolCalls, cutAtTokens }: ModelReply): number {
  return cutAtTokens ?? tokensOf(toolCalls ? text + JSON.stringify(toolCalls) : text);
}

/** Never 0: the program takes a run without tokens for a broken one. */
function tokensOf(text: string): number {
  return Math.ceil(text.length / CHARACTERS_PER_TOKEN) + 1;
}

function inPieces(text: string): string[] {
  const pieces: string[] = [];
  for (let start = 0, end = 0; start < text.length; start = end) {
    end = start + PIECE_LENGTH;
    // Never split a surrogate pair.
    if ((text.codePointAt(end - 1) ?? 0) > 0xffff) end += 1;
    pieces.push(text.slice(start, end));
  }
  return pieces;
}
