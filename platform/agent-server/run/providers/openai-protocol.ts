/*
 * Translates between the provider-neutral conversation and the JSON of chat completions, in both
 * directions. Outgoing messages are first joined where two answers touch, then each is unfolded
 * into one or more wire messages. Incoming events go through a reader that keeps the state of one
 * answer and turns them into pieces for `emit`. The two directions meet in the `echo` pieces: the
 * reader emits small records about reasoning and calls, and the request side recognises them by
 * shape in an assistant message's `echoes`.
 */
import * as z from 'zod';
import type { Image } from '../../store/session-records.ts';
import type {
  AnswerPiece,
  AnswerReader,
  AssistantMessage,
  Finish,
  ModelMessage,
  ModelProtocol,
} from './model-protocol.ts';
import { appNote } from './model-protocol.ts';
import { eventOf, providerFailure } from './provider-failure.ts';

/** The chat-completions protocol of most providers and of local model servers. */
export const openAiProtocol: ModelProtocol = {
  path: '/chat/completions',
  headers: (apiKey): Record<string, string> => (apiKey ? { authorization: `Bearer ${apiKey}` } : {}),
  // No output limit is sent: providers disagree about its name and refuse the other one.
  body: (model, { system, messages, tools, temperature }) => ({
    model: model.id,
    stream: true,
    stream_options: { include_usage: true },
    temperature,
    messages: [{ role: 'system', content: system }, ...withJoinedAnswers(messages).flatMap(wireMessages)],
    ...(tools.length > 0 && {
      tools: tools.map(({ name, description, inputSchema }) => ({
        type: 'function',
        function: { name, description, parameters: inputSchema },
      })),
    }),
  }),
  // The reader remembers calls and the reasoning field, so each answer needs a new one.
  reader: (emit) => new ChunkReader(emit),
};

const Words = z.string().nullish();
const Count = z.number().nullish();

const CallPiece = z.object({
  index: Count,
  id: Words,
  function: z.object({ name: Words, arguments: Words }).nullish(),
  /** The signature of the reasoning behind a call. Providers that send one refuse the call's result without it. */
  extra_content: z.unknown().optional(),
});

/**
 * Ties a signature to a call by the call's position in the answer, counted from 0. The field names
 * must match what `readCall` emits, or the signature is silently dropped from the next request.
 */
const CallEcho = z.object({ call: z.number(), extra_content: z.unknown() });

/** The field in which the reasoning came. It goes back in the same one. */
const ReasoningEcho = z.object({ reasoningField: z.enum(['reasoning_content', 'reasoning', 'content']) });
type ReasoningField = z.infer<typeof ReasoningEcho>['reasoningField'];

const ContentPart = z.object({
  text: Words,
  thinking: z.union([Words, z.array(z.object({ text: Words }))]).optional(),
});

const Usage = z.object({
  prompt_tokens: Count,
  completion_tokens: Count,
  total_tokens: Count,
  prompt_tokens_details: z.object({ cached_tokens: Count }).nullish(),
  completion_tokens_details: z.object({ reasoning_tokens: Count }).nullish(),
});

/**
 * `content` is a plain string or a list of parts, and reasoning may arrive in either of two fields
 * or inside those parts.
 */
const Delta = z.object({
  content: z.union([Words, z.array(ContentPart)]).optional(),
  refusal: Words,
  reasoning_content: Words,
  reasoning: Words,
  tool_calls: z.array(CallPiece).nullish(),
});

const Chunk = z.object({
  choices: z.array(z.object({ delta: Delta.nullish(), finish_reason: Words })).nullish(),
  usage: Usage.nullish(),
});

/**
 * A reason that is not listed here, such as `stop` or `tool_calls`, counts as `done`.
 */
const FINISHES = new Map<string, Finish>([
  ['length', 'length'],
  ['content_filter', 'refused'],
]);

class ChunkReader implements AnswerReader {
  finish: Finish | undefined;
  ended = false;
  /**
   * The first piece of each call. Its position here, not the server's `index`, is the number that
   * `arguments` and `echo` pieces carry.
   */
  private readonly calls: z.infer<typeof CallPiece>[] = [];
  private reasoningField: ReasoningField | undefined;

  constructor(private readonly emit: (piece: AnswerPiece) => void) {}

  read(data: string): void {
    if (data === '[DONE]') {
      this.finish ??= 'done';
      this.ended = true;
      return;
    }
    const { choices, usage } = eventOf(data, Chunk);
    // `choices` may be empty or absent, as in the chunk that brings only the token counts.
    const { delta, finish_reason: reason } = choices?.[0] ?? {};
    if (delta) this.readDelta(delta);
    // `eventOf` has already thrown for an event with an `error` field; this catches a failure that
    // shows only in the finish reason.
    if (reason === 'error') throw providerFailure(data);
    // Sets `finish` but not `ended`, because the token counts may follow in a later chunk. If the
    // connection breaks in between, the answer still counts as whole.
    if (reason) this.finish = FINISHES.get(reason) ?? 'done';
    if (usage) this.readUsage(usage);
  }

  private readDelta(delta: z.infer<typeof Delta>): void {
    // If both fields are filled, only the first is read, so the same reasoning is not emitted
    // twice.
    if (delta.reasoning_content) this.readReasoning('reasoning_content', delta.reasoning_content);
    else if (delta.reasoning) this.readReasoning('reasoning', delta.reasoning);
    const content = delta.content || delta.refusal;
    if (Array.isArray(content)) for (const part of content) this.readPart(part);
    else if (content) this.emit({ type: 'text', text: content });
    for (const piece of delta.tool_calls ?? []) this.readCall(piece);
  }

  private readPart({ text, thinking }: z.infer<typeof ContentPart>): void {
    const reasoning = Array.isArray(thinking) ? thinking.map((piece) => piece.text ?? '').join('') : thinking;
    if (reasoning) this.readReasoning('content', reasoning);
    if (text) this.emit({ type: 'text', text });
  }

  private readReasoning(reasoningField: ReasoningField, text: string): void {
    // One echo per answer is enough: `contentOf` uses the first one it finds.
    if (!this.reasoningField) this.emit({ type: 'echo', value: { reasoningField } });
    this.reasoningField = reasoningField;
    this.emit({ type: 'reasoning', text });
  }

  private readCall(piece: z.infer<typeof CallPiece>): void {
    const { index, id, function: called, extra_content } = piece;
    // Some servers number all their calls 0, or none: then a new id with a name begins a new call.
    let call = this.calls.findLastIndex((known) => typeof index !== 'number' || known.index === index);
    const known = this.calls[call];
    // Example: pieces with index 0, id `a` and then index 0, id `b`, both named, give calls 0 and
    // 1. A later piece with index 0 and no name belongs to call 1, since the search runs from the
    // end.
    if (!known || (called?.name && (id ? id !== known.id : typeof index !== 'number'))) {
      call = this.calls.push(piece) - 1;
      this.emit({ type: 'call', name: called?.name ?? '', id: id ?? undefined });
    }
    if (called?.arguments) this.emit({ type: 'arguments', call, text: called.arguments });
    if (extra_content) this.emit({ type: 'echo', value: { call, extra_content } });
  }

  /** Most providers count reasoning within `completion_tokens`; where one does not, `total_tokens` shows it. */
  private readUsage(usage: z.infer<typeof Usage>): void {
    const read = usage.prompt_tokens_details?.cached_tokens ?? 0;
    const reasoning = usage.completion_tokens_details?.reasoning_tokens ?? 0;
    // Cached tokens are part of `prompt_tokens`, so they are taken out here and reported once,
    // under `read`.
    const input = Math.max(0, (usage.prompt_tokens ?? 0) - read);
    const completion = usage.completion_tokens ?? 0;
    // Example: prompt 100, completion 50, reasoning 20. A total of 150 means the reasoning is
    // within the 50, so the output is 30; a total of 170 means it was counted apart, so the output
    // stays 50. Without a total, it counts as included unless it exceeds the completion.
    const countedApart =
      reasoning > completion || usage.total_tokens === (usage.prompt_tokens ?? 0) + completion + reasoning;
    const output = countedApart ? completion : completion - reasoning;
    this.emit({ type: 'usage', tokens: { input, output, reasoning, cache: { read, write: 0 } } });
  }
}

/** Two answers follow each other when the prompt between them was deleted. Some model servers refuse that. */
function withJoinedAnswers(messages: readonly ModelMessage[]): ModelMessage[] {
  const joined: ModelMessage[] = [];
  for (const message of messages) {
    const last = joined.at(-1);
    if (message.role === 'assistant' && last?.role === 'assistant' && last.calls.length === 0) {
      const text = [last.text, message.text].filter(Boolean).join('\n\n');
      // Everything but the text comes from the later answer, so the call numbers in its echoes
      // still fit its calls.
      joined.splice(-1, 1, { ...message, text });
    } else joined.push(message);
  }
  return joined;
}

function wireMessages(message: ModelMessage): object[] {
  if (message.role === 'user') return [userMessage(message.text, message.images)];
  if (message.calls.length === 0) return [{ role: 'assistant', ...contentOf(message) }];
  const results = message.calls.map(({ id, result, failed }) => ({
    role: 'tool',
    tool_call_id: id,
    content: failed ? `Error: ${result}` : result,
  }));
  // A tool's message can hold text only.
  const images = message.calls.flatMap((call) => call.images);
  // The images follow after all results, because the results must come directly behind the message
  // with their calls.
  const shown = images.length > 0 ? [userMessage(appNote('The images that the calls above returned:'), images)] : [];
  return [callingMessage(message), ...results, ...shown];
}

function contentOf({ text, reasoning, echoes }: AssistantMessage): object {
  // Echoes of another shape, such as call signatures, fail the parse and are skipped.
  const [field] = echoes.flatMap((echo) => ReasoningEcho.safeParse(echo).data?.reasoningField ?? []);
  if (!field || !reasoning) return { content: text || null };
  if (field !== 'content') return { content: text || null, [field]: reasoning };
  const thinking = { type: 'thinking', thinking: [{ type: 'text', text: reasoning }] };
  return { content: text ? [thinking, { type: 'text', text }] : [thinking] };
}

function callingMessage(message: AssistantMessage): object {
  const { calls, echoes } = message;
  // `calls` must keep the order of the answer, since signatures are matched by position. A call
  // without one gets `undefined`, which `JSON.stringify` leaves out.
  const signatures = echoes.flatMap((echo) => CallEcho.safeParse(echo).data ?? []);
  return {
    role: 'assistant',
    ...contentOf(message),
    tool_calls: calls.map(({ id, name, input }, index) => ({
      id,
      type: 'function',
      function: { name, arguments: JSON.stringify(input) },
      extra_content: signatures.find(({ call }) => call === index)?.extra_content,
    })),
  };
}

function userMessage(text: string, images: readonly Image[]): object {
  if (images.length === 0) return { role: 'user', content: text };
  const urls = images.map((image) => ('url' in image ? image.url : `data:${image.mime};base64,${image.base64}`));
  return {
    role: 'user',
    content: [{ type: 'text', text }, ...urls.map((url) => ({ type: 'image_url', image_url: { url } }))],
  };
}
