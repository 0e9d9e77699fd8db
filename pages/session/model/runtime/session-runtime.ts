/*
 * Keeps at most one OpenSession in step with the selection held by the input source. Once started,
 * each source change goes through followSelection, which on a new selection closes the old
 * session, opens the next, connects it and notifies the listeners. Views read getState, which
 * hands out the open session's state or one of two constants, and act through operations, which
 * look up the open session at call time. The services are created once and passed to each session,
 * so they outlast a switch.
 */
import { OpenSession, type RuntimeServices } from './open-session.ts';
import { PendingRequestHandler } from './requests/pending-requests.ts';
import { RunTimingTracker } from './run/run-timing.ts';
import type { RuntimeInputs } from './runtime-inputs.ts';
import { EMPTY_STATE, type RuntimeOperations, type RuntimeState } from './runtime-state.ts';
import { SessionStore } from './session-store.ts';

const ABOUT_TO_LOAD: RuntimeState = { ...EMPTY_STATE, loading: true };

interface InputSource {
  getState(): RuntimeInputs;
  subscribe(listener: () => void): () => void;
}

/** Follows the selected session, from `start` until the returned function is called. */
export class SessionRuntime {
  private readonly services: RuntimeServices;
  private readonly listeners = new Set<() => void>();
  private open: OpenSession | null = null;
  private client: RuntimeInputs['client'] = null;

  readonly operations: RuntimeOperations = {
    sendPrompt: async (body) => this.open?.sender.sendPrompt(body),
    holdSession: () => {
      const held = this.open;
      return async (body) => {
        // The user may also have come back.
        const isOpen = this.open?.store.sessionId === held?.store.sessionId;
        // Leaving and returning builds a new OpenSession for the same id. After a move from A to
        // B, the prompt goes through the held A; back on A, through the one now open.
        await (isOpen ? this.open : held)?.sender.sendPrompt(body);
      };
    },
    injectOptimisticUserMessage: (parts) => this.open?.sender.injectOptimisticUserMessage(parts),
    noteFirstPrompt: (sessionId) => {
      // The session is not open yet, so the id waits in the shared services that its OpenSession
      // will receive.
      this.services.firstPromptSessionId = sessionId;
    },
    abort: async () => this.open?.sender.abort(),
    refresh: async () => this.open?.refresh(),
    deleteMessage: async (messageId) => this.open?.deleteMessage(messageId),
    replyPermission: (...reply) => this.services.requests.replyPermission(...reply),
    replyQuestion: (...reply) => this.services.requests.replyQuestion(...reply),
    rejectQuestion: (...reply) => this.services.requests.rejectQuestion(...reply),
    clearError: () => this.open?.store.update({ error: null }),
    clearCompactedHint: () => this.open?.store.update({ compactedHint: null }),
    clearCorruptedRecovery: () => this.open?.store.update({ corruptedRecovery: null }),
  };

  constructor(private readonly source: InputSource) {
    const requests = new PendingRequestHandler(() => source.getState());
    this.services = { requests, timings: new RunTimingTracker(), aborting: new Set(), firstPromptSessionId: null };
  }

  start(): () => void {
    const unsubscribe = this.source.subscribe(() => this.followSelection());
    // Picks up a selection made before the subscription, for which no notification would come.
    this.followSelection();
    return () => {
      unsubscribe();
      this.closeSession();
    };
  }

  readonly getState = (): RuntimeState => {
    if (this.open) return this.open.store.state;
    return selectionOf(this.source.getState()) ? ABOUT_TO_LOAD : EMPTY_STATE;
  };

  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  readonly questionRevision = (): number => this.services.requests.questionRevision;

  private followSelection(): void {
    const inputs = this.source.getState();
    const selection = selectionOf(inputs);
    // With nothing open both ids are undefined, which equals the ids of a null selection, so moved
    // stays false.
    const { workspaceId, sessionId } = this.open?.store ?? {};
    const moved = selection?.workspaceId !== workspaceId || selection?.sessionId !== sessionId;
    if (!moved && inputs.client === this.client) return;
    this.client = inputs.client;
    if (moved) {
      this.closeSession();
      this.open = selection && this.openSession(selection.workspaceId, selection.sessionId);
    }
    // Also reached when only the client changed: the open session is then kept with its store, and
    // connect is called on it again.
    this.open?.connect();
    this.notify();
  }

  private openSession(workspaceId: string, sessionId: string): OpenSession {
    const inputs = () => this.source.getState();
    return new OpenSession(new SessionStore(workspaceId, sessionId, inputs, () => this.notify()), this.services);
  }

  private closeSession(): void {
    this.open?.close();
    this.open = null;
  }

  private notify(): void {
    for (const listener of this.listeners) listener();
  }
}

/**
 * No client counts as no selection, so losing it closes the open session.
 */
function selectionOf({ client, selectedWsId, selectedSessionId }: RuntimeInputs) {
  return client && selectedWsId && selectedSessionId
    ? { workspaceId: selectedWsId, sessionId: selectedSessionId }
    : null;
}
