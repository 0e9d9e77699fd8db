import type { MessageInfo, MessagePart, SessionMessage } from '../message-model.ts';
import type { MessageMap } from './message-map.ts';
import { isTextual, stripReplacementChars } from './part-rules.ts';

export interface TextDelta {
  field: 'text' | 'reasoning';
  delta: string;
}

export function findPart(map: MessageMap, messageId: string, partId: string): MessagePart | undefined {
  return map.get(messageId)?.parts.findLast(({ id }) => id === partId);
}

/** Fields that the new info lacks stay. */
export function upsertMessageInfo(map: MessageMap, info: MessageInfo): void {
  const known = map.get(info.id);
  map.set({ info: { ...known?.info, ...info }, parts: known?.parts ?? [] });
}

/** A part of an unknown message gets an assistant message as a placeholder. */
export function upsertPart(map: MessageMap, part: MessagePart): void {
  const known = findPart(map, part.messageID, part.id);
  const incoming = withCleanText(part);
  putPart(map, known ? mergeParts(known, incoming) : incoming);
}

/** Stores the part unchanged. It replaces the part with the same id, or is added at the end. */
export function putPart(map: MessageMap, part: MessagePart): void {
  const { info, parts } = map.get(part.messageID) ?? placeholderFor(part);
  const place = parts.findLastIndex(({ id }) => id === part.id);
  map.set({ info, parts: place < 0 ? [...parts, part] : parts.with(place, part) });
}

export function withCleanText(part: MessagePart): MessagePart {
  return isTextual(part) && part.text?.includes('\uFFFD') ? { ...part, text: stripReplacementChars(part.text) } : part;
}

export function removeMessage(map: MessageMap, messageId: string): boolean {
  return map.delete(messageId);
}

export function removePart(map: MessageMap, messageId: string, partId: string): boolean {
  return removeParts(map, messageId, ({ id }) => id === partId);
}

export function dropOptimisticParts(map: MessageMap, messageId: string): void {
  removeParts(map, messageId, ({ _optimistic }) => _optimistic === true);
}

export function removeParts(map: MessageMap, messageId: string, matches: (part: MessagePart) => boolean): boolean {
  const message = map.get(messageId);
  if (!message?.parts.some(matches)) return false;
  map.set({ info: message.info, parts: message.parts.filter((part) => !matches(part)) });
  return true;
}

export function appendDelta(map: MessageMap, messageId: string, partId: string, delta: string): boolean {
  const part = findPart(map, messageId, partId);
  if (!isTextual(part)) return false;
  putPart(map, { ...part, text: (part.text ?? '') + stripReplacementChars(delta) });
  return true;
}

/** Appends what the part's text does not hold yet of deltas that may overlap with it. Returns whether there was any. */
export function mergeBufferedDeltas(
  map: MessageMap,
  messageId: string,
  partId: string,
  deltas: readonly TextDelta[],
): boolean {
  const part = findPart(map, messageId, partId);
  if (!isTextual(part)) return false;
  const before = part.text ?? '';
  let text = before;
  for (const field of ['text', 'reasoning']) {
    const joined = deltas.map((each) => (each.field === field ? stripReplacementChars(each.delta) : '')).join('');
    if (!text.includes(joined)) text += joined.slice(overlapOf(text, joined));
  }
  if (text === before) return false;
  putPart(map, { ...part, text });
  return true;
}

export function latestAssistantMessage(map: MessageMap, sessionId: string): MessageInfo | undefined {
  return map.sortedMessages().findLast(({ info }) => info.role === 'assistant' && info.sessionID === sessionId)?.info;
}

export function lastUserIndex(messages: readonly SessionMessage[]): number {
  return messages.findLastIndex(({ info }) => info.role === 'user');
}

/** All assistant messages when there is no user message. */
export function assistantsAfterLastUser(messages: readonly SessionMessage[]): SessionMessage[] {
  return messages.slice(lastUserIndex(messages) + 1).filter(({ info }) => info.role === 'assistant');
}

function mergeParts(known: MessagePart, incoming: MessagePart): MessagePart {
  if (known.type === 'tool' && incoming.type === 'tool') {
    return { ...known, ...incoming, state: { ...known.state, ...incoming.state } };
  }
  // An update that was overtaken by deltas must not take their text back.
  if (isTextual(known) && isTextual(incoming) && known.type === incoming.type) {
    if (known.text?.startsWith(incoming.text)) return { ...incoming, text: known.text };
  }
  return incoming;
}

function placeholderFor({ messageID, sessionID }: MessagePart): SessionMessage {
  return { info: { id: messageID, sessionID, role: 'assistant', time: { created: Date.now() } }, parts: [] };
}

/** The length of the longest end of `text` that `next` begins with. */
function overlapOf(text: string, next: string): number {
  let length = Math.min(text.length, next.length);
  while (length > 0 && !text.endsWith(next.slice(0, length))) length -= 1;
  return length;
}
