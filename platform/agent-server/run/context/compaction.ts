import { cutMiddle } from '../cut-text.ts';
import {
  type AnsweredCall,
  appNote,
  type ModelMessage,
  type ModelRequest,
  type UserMessage,
} from '../providers/model-protocol.ts';
import { nameForModel } from '../tools/tool-names.ts';

/** Sizes are in bytes of text. A picture costs about as many tokens as this much of it. */
const IMAGE_SIZE = 5000;
const MAX_DETAIL_BYTES = 2000;

/** A result is not shortened below this to make a request fit. */
const MIN_SHORTENED_BYTES = 500;

/** Their results contain the user's decisions and instructions, which another call could not restore. */
const KEPT_TOOLS = new Set(['question', 'skill', 'task'].map(nameForModel));

const REMOVED_OUTPUT = '[Old output removed to save space. Call the tool again if you need it.]';

const SUMMARY_INSTRUCTIONS = `You summarise a conversation between a user and an agent. The agent goes on working from your summary alone, so keep:
- what the user wants, with every requirement and preference they stated;
- what has been done and found out, with exact paths, names, commands and error messages;
- what was tried in vain, and what is still to do.
Write in the language of the conversation. Do not answer or continue it: reply with the summary only.`;

/** A stored message in the form for the model. */
export interface Entry {
  messageID: string;
  message: ModelMessage;
}

export function noteMessage(text: string): UserMessage {
  return { role: 'user', text: appNote(text), images: [] };
}

export function sizeOfRequest({ system, tools, messages }: ModelRequest): number {
  return Buffer.byteLength(system + JSON.stringify(tools)) + sum(messages.map(sizeOf));
}

/** Where the newest entries begin that fit into `maxBytes`. The very last is always among them. */
export function startOfNewest(entries: readonly Entry[], maxBytes: number): number {
  let used = 0;
  const lastOld = entries.findLastIndex(({ message }) => {
    used += sizeOf(message);
    return used > maxBytes;
  });
  return Math.max(0, Math.min(lastOld + 1, entries.length - 1));
}

export function withoutOutputs(message: ModelMessage): ModelMessage {
  return mapCalls(message, (call) => {
    if (KEPT_TOOLS.has(call.name)) return call;
    const isShort = call.result.length <= REMOVED_OUTPUT.length && call.images.length === 0;
    return isShort ? call : { ...call, result: REMOVED_OUTPUT, images: [] };
  });
}

/** The results that stay verbatim beside a summary: the shortest that fit, so the user's answers are kept first. */
export function keptResults(earlier: readonly string[], entries: readonly Entry[], maxBytes: number): string[] {
  const calls = entries.flatMap(({ message }) => (message.role === 'assistant' ? message.calls : []));
  const results = calls.flatMap(({ name, result, failed }) =>
    KEPT_TOOLS.has(name) && !failed ? `Result of an earlier ${name} call:\n${result}` : [],
  );
  const all = [...earlier, ...results].filter((text, index, texts) => texts.lastIndexOf(text) === index);
  let used = 0;
  const fitting = all
    .toSorted((a, b) => a.length - b.length)
    .filter((text) => {
      used += Buffer.byteLength(text);
      return used <= maxBytes;
    });
  return all.filter((text) => fitting.includes(text));
}

/** Shortens a step that is too large alone: removes the middle of its longest results and inputs until it fits. */
export function shortenedToFit(request: ModelRequest, maxBytes: number): ModelRequest {
  // Decisions and instructions are cut only when cutting everything else is not enough.
  const others = withShorterCalls(request, maxBytes, ({ name }) => !KEPT_TOOLS.has(name));
  return withShorterCalls(others, maxBytes, () => true);
}

function withShorterCalls(
  request: ModelRequest,
  maxBytes: number,
  mayCut: (call: AnsweredCall) => boolean,
): ModelRequest {
  let shortened = request;
  for (let limit = maxBytes; limit >= MIN_SHORTENED_BYTES && sizeOfRequest(shortened) > maxBytes; limit *= 0.7) {
    const cut = (value: unknown) => (typeof value === 'string' ? cutMiddle(value, limit) : value);
    const shorten = (call: AnsweredCall) => ({
      ...call,
      input: Object.fromEntries(Object.entries(call.input).map(([key, value]) => [key, cut(value)])),
      result: cutMiddle(call.result, limit),
    });
    const messages = request.messages.map((message) =>
      mapCalls(message, (call) => (mayCut(call) ? shorten(call) : call)),
    );
    shortened = { ...request, messages };
  }
  return shortened;
}

function mapCalls(message: ModelMessage, change: (call: AnsweredCall) => AnsweredCall): ModelMessage {
  return message.role === 'user' ? message : { ...message, calls: message.calls.map(change) };
}

/** As plain text and without tools, so that the model describes the work and does not take it up. */
export function summaryRequest(earlier: string | undefined, entries: readonly Entry[], maxBytes: number): ModelRequest {
  const opening = earlier ? [`Summary of what came before:\n${earlier}`] : [];
  const transcript = [...opening, ...entries.map(({ message }) => transcriptOf(message))].join('\n\n');
  const text = `<conversation>\n${cutMiddle(transcript, maxBytes)}\n</conversation>\n\nWrite the summary.`;
  return { system: SUMMARY_INSTRUCTIONS, tools: [], messages: [{ role: 'user', text, images: [] }] };
}

function transcriptOf(message: ModelMessage): string {
  if (message.role === 'user') return `User: ${message.text}`;
  const calls = message.calls.map(({ name, input, result, failed }) => {
    const call = `Call of ${name}: ${cutMiddle(JSON.stringify(input), MAX_DETAIL_BYTES)}`;
    return `${call}\n${failed ? 'Error' : 'Result'}: ${KEPT_TOOLS.has(name) ? result : cutMiddle(result, MAX_DETAIL_BYTES)}`;
  });
  return [`Agent: ${message.text}`, ...calls].join('\n');
}

function sizeOf(message: ModelMessage): number {
  if (message.role === 'user') return Buffer.byteLength(message.text) + message.images.length * IMAGE_SIZE;
  const calls = message.calls.map(
    ({ input, result, images }) => Buffer.byteLength(JSON.stringify(input) + result) + images.length * IMAGE_SIZE,
  );
  return Buffer.byteLength(message.text + message.reasoning) + sum(calls);
}

function sum(numbers: number[]): number {
  return numbers.reduce((total, number) => total + number, 0);
}
