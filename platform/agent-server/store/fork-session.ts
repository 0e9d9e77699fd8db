/*
 * Copies a session, or its beginning, into a new one that can go on independently. Everything is
 * read and written in one transaction, so a failure leaves no partial fork. A map from old to new
 * message IDs is made first; messages, parts, file changes and the summary all use it to refer to
 * the copies.
 */
import type { MessageInfo } from '@velmor/shared/agent-server/message';
import type { AgentSession } from '@velmor/shared/agent-server/session';
import { newId, newMessageId } from '../identifiers.ts';
import { Refusal, sessionNotFound } from '../refusal.ts';
import { settleLastTurn } from './interrupted-runs.ts';
import type { SessionStore } from './session-store.ts';

/** Copies a session with the messages before the given one, or with all of them, under new ids. */
export function forkSession(store: SessionStore, original: AgentSession, beforeMessageID?: string): AgentSession {
  const workspace = store.workspaceOf(original.id);
  if (!workspace) throw sessionNotFound();
  return store.transaction(() => {
    const messages = store.messages(original.id);
    // The end is exclusive: before the third message, it is 2 and two messages are copied. Before
    // the first it is 0, which gives an empty fork. An unknown ID gives -1 and is refused.
    const end = beforeMessageID ? messages.findIndex(({ info }) => info.id === beforeMessageID) : messages.length;
    if (end < 0) throw new Refusal('message_not_found', 'The message to fork from does not exist');

    const { directory, title, model, permission, source } = original;
    // That of a digital employee runs work items only.
    const agent = source === 'digital-employee' ? undefined : original.agent;
    const copy = { workspace, directory, title, agent, model, permission };
    const fork = store.create({ ...copy, parentID: original.id, isFork: true });
    const copied = messages.slice(0, end);
    // Complete before the first message is written, because an answer refers to its prompt by ID.
    const newIDs = new Map(copied.map(({ info }) => [info.id, newMessageId()]));
    for (const { info, parts } of copied) {
      const message = renamed(info, fork.id, newIDs);
      store.putMessage(fork.id, message);
      for (const part of parts) {
        store.putPart(fork.id, { ...part, id: newId('prt'), messageID: message.id, sessionID: fork.id });
      }
      const wishes = store.promptWishes(original.id, info.id);
      if (wishes) store.recordPrompt(fork.id, message.id, wishes);
      const modelData = store.modelData(original.id, info.id);
      if (modelData) store.setModelData(fork.id, message.id, modelData);
    }
    // The original may be in the middle of a run, which will never continue in the copy.
    settleLastTurn(store, fork.id, Date.now());
    store.copyFileChanges(original.id, fork.id, newIDs);
    const summary = store.summary(original.id);
    // The summary is kept only if the last message it covers was copied. When the fork ends
    // earlier, the map has no ID for it and the fork begins without a summary.
    const lastMessageID = summary && newIDs.get(summary.lastMessageID);
    if (lastMessageID) store.setSummary(fork.id, { ...summary, lastMessageID });
    return fork;
  });
}

function renamed(info: MessageInfo, sessionID: string, newIDs: ReadonlyMap<string, string>): MessageInfo {
  const id = newIDs.get(info.id) ?? info.id;
  if (info.role === 'user') return { ...info, id, sessionID };
  // An answer also names its prompt. A parent that was not copied keeps its old ID.
  return { ...info, id, sessionID, parentID: newIDs.get(info.parentID) ?? info.parentID };
}
