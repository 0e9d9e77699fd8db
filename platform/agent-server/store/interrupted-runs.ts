import type { SessionStore } from './session-store.ts';

const INTERRUPTED = 'The run was interrupted';

/**
 * Closes every run that a killed process left open, as if the user had stopped it: no tool call, message or session may
 * look busy for ever. Answers how many there were.
 */
export function settleInterruptedRuns(store: SessionStore, now = Date.now()): number {
  const open = store.openRuns();
  for (const sessionID of open) {
    const close = () => store.closeRun(sessionID, 'interrupted', INTERRUPTED, now);
    try {
      store.transaction(() => {
        // The time until the next start is not part of the run.
        settleLastTurn(store, sessionID, store.session(sessionID)?.time.updated ?? now);
        close();
      });
    } catch {
      // A power cut may have damaged the last messages. On a full disk this fails too, and gives the reason.
      close();
    }
  }
  return open.length;
}

/** Closes the tool calls and the answer that are still open after the last user message. */
export function settleLastTurn(store: SessionStore, sessionID: string, endedAt: number): void {
  for (const { info, parts } of store.messages(sessionID, { after: store.lastUserMessageID(sessionID) })) {
    for (const part of parts) {
      if (part.type !== 'tool' || (part.state.status !== 'pending' && part.state.status !== 'running')) continue;
      store.putPart(sessionID, { ...part, state: { ...part.state, status: 'error', error: INTERRUPTED } });
    }
    if (info.role !== 'assistant' || info.time.completed !== undefined) continue;
    const error = { name: 'MessageAbortedError', data: { message: INTERRUPTED } } as const;
    store.putMessage(sessionID, { ...info, error, time: { ...info.time, updated: endedAt, completed: endedAt } });
  }
}
