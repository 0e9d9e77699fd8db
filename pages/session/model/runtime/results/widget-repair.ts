/*
 * Checks the final visible text of a turn's answers and, if its widget is invalid, fetches that
 * message again from the server. The fetched text passes through the same classifier before it
 * replaces the stored one. The caller does not await this work, so failures end in a log entry,
 * and the conversation may change while it runs.
 */
import { classifyVisualWidgetMessage } from '../../../../conversation/model/visual-widget.ts';
import { rendererLogger as log } from '../../../../shell/host/page-logger.ts';
import type { MessagePart, SessionMessage, TextPart } from '../message-model.ts';
import { findPart, putPart } from '../messages/message-operations.ts';
import { hasVisibleText, stripReplacementChars } from '../messages/part-rules.ts';
import type { SessionStore } from '../session-store.ts';

/** Reloads the last text of a finished turn when its widget arrived broken. Never rejects. */
export async function repairWidget(store: SessionStore, answers: readonly SessionMessage[]): Promise<void> {
  // Only the last such text is checked; a broken widget in an earlier one stays as it is.
  const part = answers.flatMap(({ parts }) => parts).findLast(isAnswerText);
  if (!part) return;
  try {
    if ((await classifyVisualWidgetMessage(part.text)) === 'invalid') await reloadWidgetMessage(store, part);
  } catch (error) {
    const fields = { sid: store.sessionId, messageID: part.messageID, error: String(error) };
    log.warn('[useSessionRuntime] completed widget message could not be loaded', fields);
  }
}

async function reloadWidgetMessage(store: SessionStore, broken: TextPart): Promise<void> {
  const { id, messageID } = broken;
  const message = await store.client?.getSessionMessage(store.workspaceId, store.sessionId, messageID);
  const loaded = message?.info.id === messageID ? message.parts.find((part) => part.id === id) : undefined;
  // Also ends here when there is no client or the part is gone from the message.
  if (loaded?.type !== 'text' || loaded.messageID !== messageID || loaded.sessionID !== store.sessionId) return;
  const text = stripReplacementChars(loaded.text);
  // A copy that is still broken would gain nothing, so the stored text stays.
  if ((await classifyVisualWidgetMessage(text)) !== 'valid') return;
  store.change(({ conversation: { map } }) => {
    const current = findPart(map, messageID, id);
    // The text may have changed during the request; only the exact text that was judged broken is
    // replaced. Spreading the current part keeps its other fields up to date.
    if (current?.type === 'text' && current.text === broken.text) putPart(map, { ...current, text });
  });
}

function isAnswerText(part: MessagePart): part is TextPart {
  return part.type === 'text' && !part._error && hasVisibleText(part.text);
}
