import { createStore } from 'zustand/vanilla';
import type { SessionMessage } from '../../../session/model/runtime/message-model.ts';
import { callHost, SILENT } from '../../../shell/host/page-bridge.ts';
import { rendererLogger } from '../../../shell/host/page-logger.ts';
import type { PanelScope } from '../panel-scope.ts';
import { lastTurnBrowserPageHandles, lastTurnUsedBrowserTool, lastUserMessageId } from './browser-turn.ts';
import { callQuietly } from './quiet-call.ts';

/** The open session at one moment. */
interface SessionMoment {
  scope: PanelScope;
  messages: readonly SessionMessage[];
  busy: boolean;
  /** Of the session's active tab. */
  agentControlled: boolean;
}

const LOGGED_HANDLE_CHARACTERS = 6;

/**
 * Follows the open session's turns. Tells the host when a browser task starts and ends, and which tabs belong to it.
 */
export class AgentBrowsing {
  readonly values = createStore(() => ({
    /** The session in which the agent drives the active tab right now. */
    browsingSessionId: null as string | null,
    /** The sessions whose floating window the user has closed for the running turn. */
    dismissed: [] as readonly string[],
  }));

  private sessionId: string | null = null;
  private taskStarted = false;
  private wasBusy = false;
  /** Set from a send until its prompt is in the conversation. Until then, the last turn is the previous one. */
  private sendMarker: { sessionId: string; previousUserMessageId: string | null } | null = null;
  private readonly boundHandles = new Set<string>();
  /** The number of messages when a handle was refused. It is tried again with the next message, not with each token. */
  private readonly refusedAt = new Map<string, number>();

  follow({ scope, messages, busy, agentControlled }: SessionMoment): void {
    if (scope.sessionId !== this.sessionId) {
      this.sessionId = scope.sessionId;
      this.taskStarted = false;
      this.wasBusy = false;
      this.values.setState({ browsingSessionId: null });
    }
    if (!scope.sessionId || messages.length === 0) return;

    const usesBrowser = this.isNewTurn(messages) && busy && lastTurnUsedBrowserTool(messages);
    if (usesBrowser && !this.taskStarted) {
      this.taskStarted = true;
      void callQuietly('browser:aiTaskStart', scope);
    } else if (!busy && this.wasBusy) {
      this.taskStarted = false;
      this.forgetDismissal(scope.sessionId);
      void callQuietly('browser:aiTaskEnd', scope);
    }
    this.wasBusy = busy;
    this.values.setState({ browsingSessionId: usesBrowser && agentControlled ? scope.sessionId : null });
  }

  /** The agent opens tabs without a session. Its tool results name them, and so they become this session's. */
  bindPageHandles(scope: PanelScope, messages: readonly SessionMessage[]): void {
    if (!scope.workspacePath || !scope.sessionId) return;
    for (const pageHandle of lastTurnBrowserPageHandles(messages)) void this.bind(scope, pageHandle, messages.length);
  }

  dismiss(sessionId: string): void {
    this.values.setState(({ dismissed }) => ({ dismissed: [...dismissed, sessionId] }));
  }

  noteSend(sessionId: string, messages: readonly SessionMessage[]): void {
    this.forgetDismissal(sessionId);
    this.sendMarker = { sessionId, previousUserMessageId: lastUserMessageId(messages) };
  }

  noteFailedSend(): void {
    this.sendMarker = null;
  }

  private isNewTurn(messages: readonly SessionMessage[]): boolean {
    if (this.sendMarker?.sessionId !== this.sessionId) return true;
    if (this.sendMarker.previousUserMessageId === lastUserMessageId(messages)) return false;
    this.sendMarker = null;
    return true;
  }

  private forgetDismissal(sessionId: string): void {
    this.values.setState(({ dismissed }) => ({ dismissed: dismissed.filter((id) => id !== sessionId) }));
  }

  private async bind(scope: PanelScope, pageHandle: string, messageCount: number): Promise<void> {
    const { workspacePath, workspaceId, sessionId } = scope;
    const key = `${workspacePath}::${sessionId}::${pageHandle}`;
    if (this.boundHandles.has(key) || this.refusedAt.get(key) === messageCount) return;
    this.boundHandles.add(key);
    try {
      const { code, msg } = await callHost('browser:bindHandleToSession', { ...scope, pageHandle }, SILENT);
      if (code === 0) return;
      // The whole handle must not be logged, because it gives control over the page.
      const facts = { workspaceId, sessionId, pageHandle: pageHandle.slice(-LOGGED_HANDLE_CHARACTERS), code, msg };
      rendererLogger.warn('[BrowserSurface] page handle binding rejected', facts);
    } catch (error) {
      rendererLogger.warn('[BrowserSurface] page handle binding failed', error);
    }
    this.boundHandles.delete(key);
    this.refusedAt.set(key, messageCount);
  }
}
