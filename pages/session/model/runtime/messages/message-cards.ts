/* What the pages add to a conversation: error cards, stop cards and the compaction marker. */
import { i18n } from '../../../../shell/base/translation.ts';
import type { SessionError, SessionMessage, TextPart } from '../message-model.ts';
import { classifySessionError, errorOfMessage } from '../run/session-errors.ts';
import type { MessageMap } from './message-map.ts';
import {
  assistantsAfterLastUser,
  lastUserIndex,
  removeParts,
  upsertMessageInfo,
  upsertPart,
} from './message-operations.ts';
import { isCard } from './part-rules.ts';

/** Whether the pages made this message; the agent server does not know its id. */
export function isPageMadeMessage(messageId: string): boolean {
  return /^(?:session\.error|session\.abort|compacted)-\d+$/.test(messageId);
}

/** Removes every card, and with it a message that was only made to hold one. */
export function dropErrorParts(map: MessageMap): boolean {
  const holders = map.values().filter(({ parts }) => parts.some(isCard));
  for (const { info } of holders) {
    if (isPageMadeMessage(info.id)) map.delete(info.id);
    else removeParts(map, info.id, isCard);
  }
  return holders.length > 0;
}

/** A session shows at most one error card. This one replaces any other. */
export function putErrorCard(map: MessageMap, sessionID: string, error: unknown, streamingId: string | null): void {
  const holder = lastTurnOf(map).findLast(({ parts }) => parts.some(isCard));
  const messageID = streamingId ?? holder?.info.id ?? `session.error-${Date.now()}`;
  dropErrorParts(map);
  putCard(map, { id: `${messageID}:error-${Date.now()}`, messageID, sessionID, ...errorCardFields(error) });
}

/** Returns the id of the message that holds the card. */
export function putStopCard(map: MessageMap, sessionID: string, streamingId: string | null): string {
  const messageID = streamingId ?? `session.abort-${Date.now()}`;
  const text = i18n.t('halden.session.abort');
  putCard(map, { id: `${messageID}:abort-${Date.now()}`, messageID, sessionID, type: 'text', text, _error: 'aborted' });
  return messageID;
}

/** Gives the last turn its card when its last answer failed. */
export function addSnapshotErrorPart(map: MessageMap, sessionID: string): void {
  const id = lastTurnOf(map).at(-1)?.info.id;
  const error = lastTurnError(map);
  if (id && error) upsertPart(map, { id: `${id}:snapshot-error`, messageID: id, sessionID, ...errorCardFields(error) });
}

/** The error that the server has stored with the last answer. */
export function lastTurnError(map: MessageMap): SessionError | undefined {
  const last = lastTurnOf(map).at(-1);
  return last && errorOfMessage(last.info);
}

/** The time since the first answer to the last prompt was begun; 0 without one. The next attempt drops empty answers. */
export function ageOfLastTurn(map: MessageMap): number {
  const first = lastTurnOf(map).find(({ parts }) => !parts.every(isCard));
  return first?.info.time?.created ? Math.max(0, Date.now() - first.info.time.created) : 0;
}

export function compactionMarker(sessionID: string): SessionMessage {
  const created = Date.now();
  const id = `compacted-${created}`;
  const text = i18n.t('session.compactedSummaryHint');
  return {
    info: { id, sessionID, role: 'system', time: { created } },
    parts: [{ id: `${id}:text`, messageID: id, sessionID, type: 'text', text, synthetic: false, ignored: false }],
  };
}

/** The answers to the last user message; none when there is no user message. */
function lastTurnOf(map: MessageMap): SessionMessage[] {
  const messages = map.sortedMessages();
  return lastUserIndex(messages) < 0 ? [] : assistantsAfterLastUser(messages);
}

function putCard(map: MessageMap, card: TextPart): void {
  const { messageID: id, sessionID } = card;
  if (!map.get(id)) upsertMessageInfo(map, { id, sessionID, role: 'assistant', time: { created: Date.now() } });
  upsertPart(map, card);
}

function errorCardFields(error: unknown) {
  const { friendlyText, kind, code, description, concernsKey } = classifySessionError(error);
  return {
    type: 'text',
    text: friendlyText,
    _error: kind,
    _errorCode: code,
    _errorDescription: description,
    _errorConcernsKey: concernsKey,
  } as const;
}
