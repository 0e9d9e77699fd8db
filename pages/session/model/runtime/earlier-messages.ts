import { messageOf } from '../../../shell/base/error-message.ts';
import { rendererLogger as log } from '../../../shell/host/page-logger.ts';
import type { SessionMessage } from './message-model.ts';
import { createdAt } from './messages/message-map.ts';
import { pause } from './pause.ts';
import type { SessionStore } from './session-store.ts';

/** Sessions are loaded in pages of this many messages, so that the newest show at once however long the session is. */
export const PAGE_SIZE = 300;

const FIRST_PAUSE_MS = 300;
const LONGEST_PAUSE_MS = 5000;

/** Whether the session may have messages before these, which are the newest or those before a known one. */
export function isCut(page: readonly SessionMessage[]): boolean {
  return page.length >= PAGE_SIZE;
}

/** Adds what came before a snapshot's messages. Goes on until all of it is there or the signal aborts; never rejects. */
export async function loadEarlierMessages(
  store: SessionStore,
  newest: readonly SessionMessage[],
  signal: AbortSignal,
): Promise<void> {
  let page = newest;
  for (let delay = FIRST_PAUSE_MS; isCut(page) && !signal.aborted; ) {
    // The user may have deleted the first ones meanwhile, and the server no longer knows them.
    const first = page.find(({ info }) => store.conversation.map.get(info.id));
    if (!first) return;
    try {
      const earlier = await loadBefore(store, first, signal);
      if (signal.aborted) return;
      const start = isCut(earlier) && earlier[0] ? createdAt(earlier[0]) : 0;
      store.change(({ conversation }) => conversation.replaceBetween(start, createdAt(first), earlier));
      page = earlier;
      delay = FIRST_PAUSE_MS;
    } catch (error) {
      if (signal.aborted) return;
      log.warn('[useSessionRuntime] earlier messages failed, retrying', {
        ...store.logFields,
        error: messageOf(error),
      });
      await pause(delay, signal);
      delay = Math.min(delay * 2, LONGEST_PAUSE_MS);
    }
  }
}

async function loadBefore(store: SessionStore, { info }: SessionMessage, signal: AbortSignal) {
  const { client, workspaceId, sessionId } = store;
  const answer = await client?.getSessionMessages(workspaceId, sessionId, {
    before: info.id,
    limit: PAGE_SIZE,
    signal,
  });
  if (!answer) throw new Error('The agent server is not connected');
  return answer.items;
}
