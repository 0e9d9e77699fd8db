import type { MessageInfo, MessagePart, SessionMessage } from '../message-model.ts';
import { dropErrorParts, isPageMadeMessage } from './message-cards.ts';
import { createdAt, MessageMap } from './message-map.ts';
import {
  appendDelta,
  dropOptimisticParts,
  findPart,
  mergeBufferedDeltas,
  type TextDelta,
  upsertPart,
  withCleanText,
} from './message-operations.ts';
import { isTextual } from './part-rules.ts';

/**
 * The messages of one snapshot, kept current by events.
 *
 * A snapshot comes straight from the agent server and events come by way of the host, so the first deltas after a
 * snapshot may repeat text that it holds already. Such deltas wait in `pendingDeltas` until they reach past its end.
 */
export class Conversation {
  readonly map = new MessageMap();
  /** By message and part: deltas that came before their part, or that the snapshot's text may hold already. */
  private readonly pendingDeltas = new Map<string, TextDelta[]>();

  /** A message that equals its counterpart in `previous` keeps its identity, so that a reload redraws nothing. */
  constructor(messages: readonly SessionMessage[] = [], previous?: Conversation) {
    for (const message of messages) {
      const { info, parts } = message;
      this.map.set(asShown(message, previous?.map.get(info.id)));
      for (const part of parts.filter(isTextual)) this.pendingDeltas.set(keyOf(info.id, part.id), []);
    }
  }

  /** Takes over what `previous` has from before this snapshot's messages. */
  keepEarlier(previous: Conversation): void {
    const [first] = this.map.sortedMessages();
    for (const message of first ? previous.map.between(0, createdAt(first)) : []) {
      if (!isPageMadeMessage(message.info.id)) this.map.set(message);
    }
  }

  /** Takes all messages that the server has between two times. Others that were known there have been deleted. */
  replaceBetween(start: number, end: number, messages: readonly SessionMessage[]): void {
    const stored = new Set(messages.map(({ info }) => info.id));
    for (const { info } of this.map.between(start, end)) if (!stored.has(info.id)) this.map.delete(info.id);
    for (const message of messages) {
      const known = this.map.get(message.info.id);
      const shown = asShown(message, known);
      if (shown !== known) this.map.set(shown);
    }
  }

  updateMessage(info: MessageInfo, parts: readonly MessagePart[]): void {
    const known = this.map.get(info.id);
    if (info.role === 'user' && !known) dropErrorParts(this.map);
    const { _optimistic, ...merged } = { ...known?.info, ...info };
    this.map.set({ info: merged, parts: known?.parts ?? [] });
    for (const part of parts) this.updatePart(part);
  }

  updatePart(part: MessagePart): void {
    const { map, pendingDeltas } = this;
    const key = keyOf(part.messageID, part.id);
    const known = findPart(map, part.messageID, part.id);
    const waiting = pendingDeltas.get(key);
    pendingDeltas.delete(key);
    dropOptimisticParts(map, part.messageID);
    upsertPart(map, part);
    if (!waiting) return;
    if (!known) mergeBufferedDeltas(map, part.messageID, part.id, waiting);
    else if (isTextual(known) && isTextual(part) && known.text?.startsWith(part.text)) {
      // The update is no newer than the snapshot, so the deltas that follow it may still be repeats.
      pendingDeltas.set(key, [{ field: 'text', delta: part.text }]);
    }
  }

  addDelta(messageId: string, partId: string, delta: TextDelta): void {
    const { map, pendingDeltas } = this;
    const key = keyOf(messageId, partId);
    const waiting = pendingDeltas.get(key);
    if (waiting) {
      waiting.push(delta);
      if (mergeBufferedDeltas(map, messageId, partId, waiting)) pendingDeltas.delete(key);
    } else if (!appendDelta(map, messageId, partId, delta.delta) && !findPart(map, messageId, partId)) {
      pendingDeltas.set(key, [delta]);
    }
  }
}

/** The stored message with the file changes that the pages have added to it; the known record if it is the same. */
function asShown({ info, parts }: SessionMessage, known: SessionMessage | undefined): SessionMessage {
  const changes = known?.parts.filter(({ type }) => type === 'session-diff') ?? [];
  const message = { info, parts: [...parts.map(withCleanText), ...changes] };
  return known && JSON.stringify(known) === JSON.stringify(message) ? known : message;
}

function keyOf(messageId: string, partId: string): string {
  return `${messageId}:${partId}`;
}
