/*
 * Checks incoming chat requests and writes a finished ModelReply in the same format, either as a
 * series of stream events or as one object. Both forms take their tool calls, finish reason and
 * token counts from the same helpers, so they agree on them. The schemas are loose: fields they do
 * not name pass through instead of being dropped.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';

/** The widely used chat-completions format, as far as this service reads and writes it. */

const ContentPart = z.looseObject({ type: z.string(), text: z.string().optional() });

/**
 * Content can be a string, a list of parts, null or absent; textOf copes with all four.
 */
const Message = z.looseObject({
  role: z.string(),
  content: z.union([z.string(), z.array(ContentPart)]).nullish(),
  tool_calls: z
    .array(z.looseObject({ id: z.string(), function: z.looseObject({ name: z.string(), arguments: z.string() }) }))
    .nullish(),
  tool_call_id: z.string().nullish(),
});

export const ChatRequest = z.looseObject({
  model: z.string(),
  messages: z.array(Message).min(1),
  tools: z.array(z.looseObject({ function: z.looseObject({ name: z.string() }).optional() })).nullish(),
  stream: z.boolean().nullish(),
});

export type ChatMessage = z.infer<typeof Message>;
/**
 * The type shares its name with the schema, so one import serves for parsing and for typing.
 */
export type ChatRequest = z.infer<typeof ChatRequest>;

export interface ToolCall {
  name: string;
  input: unknown;
}

export interface ModelReply {
  text: string;
  reasoning?: string;
  toolCalls?: ToolCall[];
}

export function textOf(message: ChatMessage): string {
  if (typeof message.content === 'string') return message.content;
  // A part without text, such as a picture, adds an empty line; null or absent content gives an
  // empty string.
  return (message.content ?? []).map((part) => part.text ?? '').join('\n');
}

/** About four characters of Latin text or one and a half of Chinese make a token; three lie between. Never 0. */
export function estimateTokens(text: string): number {
  // Ten characters give 4 + 1 = 5.
  return Math.ceil(text.length / 3) + 1;
}

/** The reply as the events of a stream, each a whole block of its own. */
export function* streamEvents(request: ChatRequest, reply: ModelReply): Generator<string> {
  const id = `chatcmpl-${randomUUID()}`;
  // The id and the model are the same in all events of one stream. JSON escapes line breaks, so
  // the data stays on one line and the blank line ends the event.
  const event = (fields: object) => `data: ${JSON.stringify({ id, model: request.model, ...fields })}\n\n`;
  const piece = (delta: object, finish: string | null = null) =>
    event({ choices: [{ index: 0, delta, finish_reason: finish }] });

  yield piece({ role: 'assistant', content: '' });
  for (const part of inPieces(reply.reasoning ?? '')) yield piece({ reasoning_content: part });
  for (const part of inPieces(reply.text)) yield piece({ content: part });
  for (const [index, call] of wireCalls(reply).entries()) {
    // The first piece of a call brings its id and name with empty arguments. The pieces after it
    // carry fragments that the client appends to the call with the same index.
    yield piece({ tool_calls: [{ index, ...call, function: { name: call.function.name, arguments: '' } }] });
    for (const part of inPieces(call.function.arguments))
      yield piece({ tool_calls: [{ index, function: { arguments: part } }] });
  }
  // The finish reason comes after the content, then the usage with no choices, then the closing
  // mark, which is not JSON.
  yield piece({}, finishReason(reply));
  yield event({ choices: [], usage: usage(request, reply) });
  yield 'data: [DONE]\n\n';
}

/** The reply to a request that asked for no stream. */
export function wholeAnswer(request: ChatRequest, reply: ModelReply): object {
  // Made once and kept, because wireCalls draws new random ids whenever it runs.
  const calls = wireCalls(reply);
  const message = {
    role: 'assistant',
    content: reply.text,
    ...(reply.reasoning && { reasoning_content: reply.reasoning }),
    ...(calls.length > 0 && { tool_calls: calls }),
  };
  return {
    id: `chatcmpl-${randomUUID()}`,
    object: 'chat.completion',
    model: request.model,
    choices: [{ index: 0, message, finish_reason: finishReason(reply) }],
    usage: usage(request, reply),
  };
}

function wireCalls(reply: ModelReply) {
  return (reply.toolCalls ?? []).map(({ name, input }) => ({
    id: `call_${randomUUID().replaceAll('-', '')}`,
    type: 'function',
    function: { name, arguments: JSON.stringify(input) },
  }));
}

function finishReason(reply: ModelReply): string {
  return reply.toolCalls?.length ? 'tool_calls' : 'stop';
}

function usage(request: ChatRequest, reply: ModelReply) {
  const prompt = request.messages.reduce((sum, message) => sum + estimateTokens(textOf(message)), 0);
  // Without tool calls the stringified empty string still adds two quotation marks: a text of four
  // characters counts as six, which gives 3.
  const completion = estimateTokens(reply.text + JSON.stringify(reply.toolCalls ?? ''));
  return { prompt_tokens: prompt, completion_tokens: completion, total_tokens: prompt + completion };
}

/**
 * The u flag makes the 24 count code points, so no emoji is split between two events. Fifty
 * characters give pieces of 24, 24 and 2.
 */
const PIECE = /[\s\S]{1,24}/gu;

function inPieces(text: string): string[] {
  // Empty text matches nothing and yields no pieces, so the stream has no event for it.
  return text.match(PIECE) ?? [];
}
