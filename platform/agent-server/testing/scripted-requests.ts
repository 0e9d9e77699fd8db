/*
 * Checks a request to the scripted provider against the rules of its protocol and reduces it to
 * what a script wants to see. The zod schemas judge the shape of the body first, then the reader
 * for the protocol flattens the messages into one list of items, and the order of those items
 * decides whether the conversation holds together. A broken rule ends up as text in `fault`
 * instead of being thrown, so the provider can answer it with status 400 and leave its prepared
 * replies untouched.
 */
import type { IncomingHttpHeaders } from 'node:http';
import * as z from 'zod';

export type Protocol = 'openai' | 'anthropic';

/** A request to the scripted provider, read alike for both protocols. */
export interface ModelCall {
  headers: IncomingHttpHeaders;
  /** As it came. */
  body: unknown;
  system: string;
  /** The names of the tools on offer. */
  tools: string[];
  /** The texts of the user, oldest first. */
  prompts: string[];
  /** The results of the calls of the last answer; a failed one begins with "Error: ". */
  results: string[];
  /** Why a real provider would refuse it. */
  fault?: string;
}

/** What a conversation consists of, whatever the protocol wraps it in. */
type Item =
  { kind: 'prompt'; text: string } | { kind: 'answer'; ids: string[] } | { kind: 'result'; id: string; text: string };

/**
 * Holds for tool names and for the ids of calls. A name like "a.b" fails on its dot, one of 65
 * characters on its length.
 */
const Name = z.string().regex(/^[\w-]{1,64}$/);
/**
 * `properties` must be there even for a tool without arguments, where it may be empty.
 */
const Schema = z.object({ type: z.literal('object'), properties: z.object({}) });
const Words = z.string().regex(/\S/);
const TextBlock = z.object({ type: z.literal('text'), text: Words });
/**
 * An image keeps nothing but its `type` after parsing, since zod drops keys that a schema does not
 * name.
 */
const Media = z.array(z.union([TextBlock, z.object({ type: z.enum(['image', 'image_url']) })])).min(1);

/**
 * Leaving `tools` out passes, but an empty list fails; `MessagesBody` accepts both.
 */
const ChatBody = z.object({
  stream: z.literal(true),
  tools: z
    .array(z.object({ function: z.object({ name: Name, parameters: Schema }) }))
    .min(1)
    .optional(),
  messages: z.array(
    z.discriminatedUnion('role', [
      z.object({ role: z.enum(['system', 'user']), content: z.union([Words, Media]) }),
      z.object({ role: z.literal('tool'), tool_call_id: z.string(), content: z.string() }),
      z.object({
        role: z.literal('assistant'),
        tool_calls: z
          .array(z.object({ id: Name, function: z.object({ name: Name, arguments: z.string() }) }))
          .min(1)
          .optional(),
      }),
    ]),
  ),
});

const Block = z.discriminatedUnion('type', [
  TextBlock,
  z.object({ type: z.literal('image') }),
  z.object({ type: z.literal('thinking'), signature: Words }),
  z.object({ type: z.literal('tool_use'), id: Name, name: Name, input: z.object({}) }),
  z.object({ type: z.literal('tool_result'), tool_use_id: Name, content: Media, is_error: z.boolean().optional() }),
]);

const MessagesBody = z.object({
  stream: z.literal(true),
  max_tokens: z.int(),
  system: Media,
  tools: z.array(z.object({ name: Name, input_schema: Schema })).optional(),
  messages: z
    .array(z.object({ role: z.string(), content: z.array(Block).min(1) }))
    .refine(
      (all) => all.every(({ role }, index) => role === (index % 2 ? 'assistant' : 'user')),
      'Roles must alternate',
    ),
});

export function readModelCall(protocol: Protocol, headers: IncomingHttpHeaders, body: unknown): ModelCall {
  try {
    const { system, tools, items } = protocol === 'openai' ? readChat(body) : readMessages(body);
    // Without an answer `findLastIndex` gives -1, so the slice starts at 0 and takes the whole
    // list.
    const sinceAnswer = items.slice(items.findLastIndex(({ kind }) => kind === 'answer') + 1);
    const prompts = items.flatMap((item) => (item.kind === 'prompt' ? item.text : []));
    const results = sinceAnswer.flatMap((item) => (item.kind === 'result' ? item.text : []));
    return { headers, body, system, tools, prompts, results, fault: faultOf(items) };
  } catch (error) {
    return { headers, body, system: '', tools: [], prompts: [], results: [], fault: String(error) };
  }
}

function readChat(body: unknown) {
  const { tools = [], messages } = ChatBody.parse(body);
  let system = '';
  const items = messages.flatMap((message): Item[] => {
    if (message.role === 'tool') return [{ kind: 'result', id: message.tool_call_id, text: message.content }];
    if (message.role === 'assistant') return [{ kind: 'answer', ids: message.tool_calls?.map(({ id }) => id) ?? [] }];
    if (message.role === 'user') return [{ kind: 'prompt', text: textOf(message.content) }];
    // A system message leaves no item, wherever it stands; several are joined without a separator.
    system += textOf(message.content);
    return [];
  });
  return { system, tools: tools.map((tool) => tool.function.name), items };
}

function readMessages(body: unknown) {
  const { system, tools = [], messages } = MessagesBody.parse(body);
  // An answer without calls still becomes an item, with no ids, because `faultOf` and the cut for
  // `results` look for it. A user message can yield several items, one for each text or tool
  // result.
  const items = messages.flatMap(({ role, content }): Item[] =>
    role === 'assistant'
      ? [{ kind: 'answer', ids: content.flatMap((block) => (block.type === 'tool_use' ? block.id : [])) }]
      : content.flatMap(itemOfBlock),
  );
  return { system: textOf(system), tools: tools.map(({ name }) => name), items };
}

function itemOfBlock(block: z.infer<typeof Block>): Item[] {
  if (block.type === 'text') return [{ kind: 'prompt', text: block.text }];
  if (block.type !== 'tool_result') return [];
  return [{ kind: 'result', id: block.tool_use_id, text: (block.is_error ? 'Error: ' : '') + textOf(block.content) }];
}

function textOf(content: string | z.infer<typeof Media>): string {
  return typeof content === 'string' ? content : content.map((block) => ('text' in block ? block.text : '')).join('');
}

/**
 * Results must come in the order of the calls. After an answer with the ids a and b, the results
 * a, b empty the queue and pass; b first is compared with a and fails, as does a prompt while b is
 * still due. A result without a call meets `undefined` from the empty queue and fails too.
 */
function faultOf(items: Item[]): string | undefined {
  const ids = items.flatMap((item) => (item.kind === 'answer' ? item.ids : []));
  if (new Set(ids).size < ids.length) return 'The ids of calls must be unique';
  let waiting: string[] = [];
  for (const item of items) {
    if (item.kind === 'result' ? item.id !== waiting.shift() : waiting.length > 0) {
      return 'Every call must be followed directly by its result';
    }
    // A copy, because `shift` would otherwise take the ids out of the item itself.
    if (item.kind === 'answer') waiting = [...item.ids];
  }
  // The second condition catches a list that stops midway: calls a and b, but a result for a
  // alone.
  return items.at(-1)?.kind === 'answer' || waiting.length > 0 ? 'The conversation must end with the user' : undefined;
}
