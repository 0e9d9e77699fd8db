/*
 * Builds the event stream, its dispatcher and the stores behind it, and ties them to the life of
 * the agent server. An event runs from GlobalSSE through EventDispatcher to the stores, which then
 * emit events of their own. Readers attach before the stream connects, and the stream stops before
 * they detach. While a server is being replaced, the readers stay attached and only the stream
 * changes.
 */
import type { AgentEvent } from '@velmor/shared/agent-server/event';
import type { Logger } from '../../core/base/host-logger.ts';
import { type ActivitySummary, summarizeActivity } from '../../core/windows/close-policy.ts';
import type { LifecycleListener } from '../service/service-bus.ts';
import { ActivityStore } from './activity-store.ts';
import { AlwaysAllowStore } from './always-allow-store.ts';
import { EventDispatcher } from './event-dispatcher.ts';
import { GlobalSSE } from './global-sse.ts';
import { PendingPermissionStore } from './pending-permission-store.ts';
import { PendingQuestionStore } from './pending-question-store.ts';
import { SessionEventBroker } from './session-event-broker.ts';

/** The event stream and the stores that it feeds. They start and stop with the agent server. */
export class AgentEvents implements LifecycleListener {
  readonly globalSse: GlobalSSE;
  readonly eventDispatcher: EventDispatcher;
  readonly activityStore: ActivityStore;
  readonly sessionEventBroker: SessionEventBroker;
  readonly pendingQuestionStore: PendingQuestionStore;
  readonly pendingPermissionStore: PendingPermissionStore;
  readonly alwaysAllowStore: AlwaysAllowStore;
  /** In the order in which they receive each event. */
  private readonly readers: { start(): void; stop(): void }[];

  constructor(log: Logger) {
    this.globalSse = new GlobalSSE(log);
    const eventDispatcher = new EventDispatcher(this.globalSse, log);
    this.eventDispatcher = eventDispatcher;
    this.activityStore = new ActivityStore(eventDispatcher, log);
    this.sessionEventBroker = new SessionEventBroker(eventDispatcher, log);
    this.pendingQuestionStore = new PendingQuestionStore(eventDispatcher, log);
    this.pendingPermissionStore = new PendingPermissionStore(eventDispatcher, log);
    this.alwaysAllowStore = new AlwaysAllowStore(eventDispatcher, log);
    this.readers = [
      eventDispatcher,
      this.activityStore,
      this.sessionEventBroker,
      this.pendingQuestionStore,
      this.pendingPermissionStore,
      this.alwaysAllowStore,
    ];
  }

  onStart(server: { baseUrl: string; token: string }): void {
    for (const reader of this.readers) reader.start();
    // `restart` stops first, because `start` returns early for an unchanged address and token. The
    // new connection then reports `reconnected: false`. GlobalSSE keeps the `server` object itself
    // and reads its fields at each connection.
    this.globalSse.restart(server);
  }

  onReplacing(): void {
    // The open connection can still deliver the old server's last events. Once it ends, attempts
    // to connect do nothing until `reconnect`.
    this.globalSse.hold();
  }

  onReplaced(): void {
    // The old process sends this event itself, unless it was killed while it stopped.
    for (const { directory } of this.activityStore.snapshot()) {
      const payload = { type: 'server.instance.disposed', properties: { directory } } satisfies AgentEvent;
      this.globalSse.emit('event', { directory, payload });
    }
    // Comes after the loop, so the stores hear that the old instances ended before the new
    // server's events arrive.
    this.globalSse.reconnect();
  }

  onStop(): void {
    this.globalSse.stop();
    // In reverse, the dispatcher stops last and clears its session maps after the stores have
    // detached.
    for (const reader of this.readers.toReversed()) reader.stop();
  }

  /** How many sessions run, and how many wait for the user. */
  summary(): ActivitySummary {
    return summarizeActivity(this.activityStore.snapshot());
  }

  isBusy(): boolean {
    return this.summary().hasBlockingActivity;
  }
}
