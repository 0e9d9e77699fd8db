/*
 * Turns events about messages into changes of the store's conversation and tells the run status
 * what the assistant produces. Event fields arrive unchecked, so a handler tests the ids it needs
 * before it touches the store. For parts, the change comes first and the report second, because
 * the status is given the part as the conversation then holds it. No state is kept here between
 * events.
 */
import { fieldsOf } from '@velmor/shared/is-record';
import type { MessageInfo, MessagePart } from '../message-model.ts';
import { findPart, removeMessage, removePart } from '../messages/message-operations.ts';
import type { RunStatus } from '../run/run-status.ts';
import type { SessionStore } from '../session-store.ts';
import type { EventProperties } from './session-event.ts';

/** Applies the events about messages and their parts. One that lacks a field it needs is ignored. */
export class MessageEvents {
  constructor(
    private readonly store: SessionStore,
    private readonly status: RunStatus,
  ) {}

  onMessageUpdated({ info, parts, message }: EventProperties): void {
    // The reducer lets events through that name no session, so the record itself must carry the
    // open session's id.
    if (!this.isOwnRecord<MessageInfo>(info)) return;
    // The parts may lie beside `info` or inside `message`. Anything but an array counts as no
    // parts, and a foreign part is left out without losing the message.
    const listed = parts ?? fieldsOf(message).parts;
    const ownParts = Array.isArray(listed) ? listed.filter((part) => this.isOwnPart(part)) : [];
    this.store.change(({ conversation }) => conversation.updateMessage(info, ownParts));
    if (info.role === 'assistant') this.status.onAssistantMessage(info.id);
  }

  onMessageRemoved({ messageID }: EventProperties): void {
    if (typeof messageID !== 'string') return;
    this.store.change(({ conversation }) => removeMessage(conversation.map, messageID));
  }

  onPartUpdated({ part }: EventProperties): void {
    if (!this.isOwnPart(part)) return;
    this.store.change(({ conversation }) => conversation.updatePart(part));
    this.reportPart(part.messageID, part.id);
  }

  onPartDelta({ messageID, partID, field, delta }: EventProperties): void {
    if (typeof messageID !== 'string' || typeof partID !== 'string' || typeof delta !== 'string') return;
    // The field says which kind of text grows. A delta for any other field is ignored, since its
    // text belongs in neither.
    if (field !== 'text' && field !== 'reasoning') return;
    this.store.change(({ conversation }) => conversation.addDelta(messageID, partID, { field, delta }));
    this.reportPart(messageID, partID);
  }

  onPartRemoved({ messageID, partID }: EventProperties): void {
    if (typeof messageID !== 'string' || typeof partID !== 'string') return;
    this.store.change(({ conversation }) => removePart(conversation.map, messageID, partID));
  }

  /**
   * Looks the part up again because a delta carries only a piece of text, while the status takes
   * the whole part. If the conversation holds no such part, nothing is reported.
   */
  private reportPart(messageId: string, partId: string): void {
    const part = findPart(this.store.conversation.map, messageId, partId);
    if (part) this.status.onPart(part);
  }

  /** Beyond its ids, a record of the agent server is taken as it comes. */
  private isOwnRecord<Shape>(value: unknown): value is Shape {
    const { id, sessionID } = fieldsOf(value);
    return typeof id === 'string' && sessionID === this.store.sessionId;
  }

  /**
   * A part also needs the id of its message, because the conversation finds parts by both ids.
   */
  private isOwnPart(value: unknown): value is MessagePart {
    return typeof fieldsOf(value).messageID === 'string' && this.isOwnRecord<MessagePart>(value);
  }
}
