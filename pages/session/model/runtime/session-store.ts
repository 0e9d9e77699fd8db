import type { Todo } from '@velmor/shared/agent-server/todo';
import type { AgentServerClient } from '../../../shell/agent-server/agent-server-client.ts';
import { isOpenTodo, type SessionStatus } from './message-model.ts';
import { Conversation } from './messages/conversation.ts';
import { type RuntimeInputs, workspaceOf } from './runtime-inputs.ts';
import { EMPTY_STATE, type RuntimeState } from './runtime-state.ts';

const FLUSH_DELAY_MS = 16;

/** The parts of the state that a snapshot replaces. */
export interface SessionContent extends Pick<RuntimeState, 'session' | 'todos'> {
  conversation: Conversation;
}

/** Changes the content and nothing else, because it may be run a second time, on the content of a snapshot. */
export type ContentChange = (content: SessionContent) => void;

/**
 * The state of one session while it is selected. Every selection gets a new store, so work that ends after a switch
 * does not change what is shown.
 */
export class SessionStore {
  state: RuntimeState = { ...EMPTY_STATE, loading: true };
  private content: SessionContent = { conversation: new Conversation(), session: null, todos: EMPTY_STATE.todos };
  /** The changes since the snapshot in flight was requested. */
  private recorded: ContentChange[] | null = null;
  /** Until the first snapshot is there, events would show a fragment of the conversation. */
  private loaded = false;
  private flushTimer: ReturnType<typeof setTimeout> | undefined;
  private readonly life = new AbortController();

  constructor(
    readonly workspaceId: string,
    readonly sessionId: string,
    readonly inputs: () => RuntimeInputs,
    private readonly onChange: () => void,
  ) {}

  /** Aborts when the session is no longer the selected one. */
  get closed(): AbortSignal {
    return this.life.signal;
  }

  get client(): AgentServerClient | null {
    return this.inputs().client;
  }

  get conversation(): Conversation {
    return this.content.conversation;
  }

  /** The folder that the agent works in; "" while it is unknown. */
  get root(): string {
    const { digitalEmployeeWorkItem, session } = this.state;
    return digitalEmployeeWorkItem?.worktreePath || session?.directory || this.workspacePath;
  }

  get workspacePath(): string {
    return workspaceOf(this.inputs(), this.workspaceId)?.path ?? '';
  }

  /** The session as log lines name it. */
  get logFields(): { workspaceID: string; sessionID: string } {
    return { workspaceID: this.workspaceId, sessionID: this.sessionId };
  }

  update(patch: Partial<RuntimeState>): void {
    const keys = Object.keys(patch) as (keyof RuntimeState)[];
    if (keys.every((key) => patch[key] === this.state[key])) return;
    this.state = { ...this.state, ...patch };
    if (!this.closed.aborted) this.onChange();
  }

  setStatus(status: SessionStatus): void {
    if (status.type === 'retry' || status.type !== this.state.status.type) this.update({ status });
  }

  /** Views see the change with the next publication. */
  change(change: ContentChange): void {
    change(this.content);
    this.recorded?.push(change);
    this.scheduleFlush();
  }

  closeOpenTodos(status: Todo['status']): void {
    this.change((content) => {
      if (!content.todos.some(isOpenTodo)) return;
      content.todos = content.todos.map((todo) => (isOpenTodo(todo) ? { ...todo, status } : todo));
    });
  }

  /** Publishes the content now. */
  flush(): void {
    clearTimeout(this.flushTimer);
    this.flushTimer = undefined;
    if (!this.loaded) return;
    const { conversation, session, todos } = this.content;
    const { map } = conversation;
    const streaming = this.state.streamingMessageId;
    this.update({
      messages: map.sortedMessages(),
      questionWaiting: map.hasWaitingQuestion,
      streamingMessageId: streaming !== null && map.get(streaming) ? streaming : null,
      session,
      todos,
    });
  }

  startRecording(): void {
    this.recorded = [];
  }

  stopRecording(): void {
    this.recorded = null;
  }

  /** Takes a snapshot's content and repeats the recorded changes on it, since the snapshot may be older than they are. */
  replaceContent(content: SessionContent): void {
    for (const change of this.recorded ?? []) change(content);
    this.recorded = null;
    this.content = content;
    this.loaded = true;
  }

  close(): void {
    clearTimeout(this.flushTimer);
    this.life.abort();
  }

  private scheduleFlush(): void {
    if (!this.closed.aborted) this.flushTimer ??= setTimeout(() => this.flush(), FLUSH_DELAY_MS);
  }
}
