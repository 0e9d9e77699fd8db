import { cutMiddle } from '../cut-text.ts';
import type { ModelMessage, ModelRequest } from '../providers/model-protocol.ts';
import { type Entry, said } from './conversation.ts';

/** Sizes are in bytes of text. A picture costs about as many tokens as this much of it. */
const IMAGE_SIZE = 5000;
const MAX_DETAIL_BYTES = 2000;

const REMOVED_OUTPUT = '[Old output removed to make room. Call the tool again if you need it.]';

const SUMMARY_INSTRUCTIONS = `You summarise a conversation between a user and an agent. The agent goes on working from your summary alone, so keep:
- what the user wants, with every requirement and preference they stated;
- what has been done and found out, with exact paths, names, commands and error messages;
- what was tried in vain, and what is still to do.
Write in the language of the conversation. Do not answer or continue it: reply with the summary only.`;

export function sizeOfRequest({ system, tools, messages }: ModelRequest): number {
  return Buffer.byteLength(system + JSON.stringify(tools)) + sum(messages.map(sizeOf));
}

/** Where the newest entries begin that fit into `room`. The very last is always among them. */
export function startOfNewest(entries: readonly Entry[], room: number): number {
  let used = 0;
  const lastOld = entries.findLastIndex(({ message }) => {
    used += sizeOf(message);
    return used > room;
  });
  return Math.max(0, Math.min(lastOld + 1, entries.length - 1));
}

/** Replaces the results of the calls before `start`. */
export function withoutOldOutputs(entries: readonly Entry[], start: number): Entry[] {
  return entries.map(({ messageID, message }, index) => {
    if (index >= start || message.role === 'user') return { messageID, message };
    const calls = message.calls.map((call) => ({
      ...call,
      result: call.result.length > REMOVED_OUTPUT.length ? REMOVED_OUTPUT : call.result,
      images: [],
    }));
    return { messageID, message: { ...message, calls } };
  });
}

/** As plain text and without tools, so that the model describes the work and does not take it up. */
export function summaryRequest(earlier: string | undefined, entries: readonly Entry[], room: number): ModelRequest {
  const opening = earlier ? [`Summary of what came before:\n${earlier}`] : [];
  const transcript = [...opening, ...entries.map(({ message }) => transcriptOf(message))].join('\n\n');
  const text = `<conversation>\n${cutMiddle(transcript, room)}\n</conversation>\n\nWrite the summary.`;
  return { system: SUMMARY_INSTRUCTIONS, tools: [], messages: [said(text)] };
}

function transcriptOf(message: ModelMessage): string {
  if (message.role === 'user') return `User: ${message.text}`;
  const calls = message.calls.map(({ name, input, result, failed }) => {
    const call = `Call of ${name}: ${cutMiddle(JSON.stringify(input), MAX_DETAIL_BYTES)}`;
    return `${call}\n${failed ? 'Error' : 'Result'}: ${cutMiddle(result, MAX_DETAIL_BYTES)}`;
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
