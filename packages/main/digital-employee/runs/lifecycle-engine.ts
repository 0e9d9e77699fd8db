import type { GlobalSSE, StreamEnvelope } from '../../agent-server/events/global-sse.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import type { MergeRequestFollowUp } from '../delivery/merge-request-follow-up.ts';
import type { SessionEvents } from './session-events.ts';
import type { SessionRecovery } from './session-recovery.ts';
import type { StartupRecovery } from './startup-recovery.ts';

const TICK_MS = 15_000;

interface Needs {
  globalSse: Pick<GlobalSSE, 'on' | 'off'>;
  events: Pick<SessionEvents, 'handle'>;
  startup: Pick<StartupRecovery, 'run'>;
  recovery: Pick<SessionRecovery, 'recoverActiveSessions'>;
  followUp: Pick<MergeRequestFollowUp, 'syncMergeRequests'>;
  log: Logger;
}

/** Moves work items on without the user: at the events of their sessions, at the start, and every 15 seconds. */
export class LifecycleEngine {
  private timer: NodeJS.Timeout | undefined;

  constructor(private readonly needs: Needs) {}

  /** A second call does nothing. */
  startDigitalEmployee(): void {
    if (this.timer) return;
    const { globalSse, startup, log } = this.needs;
    globalSse.on('event', this.handle);
    startup.run().catch((error) => log.warn('[DigitalEmployee] startup recovery failed', error));
    this.timer = setInterval(() => this.tick(), TICK_MS);
    this.timer.unref();
  }

  /** Runs in progress continue. The next start finds what they have changed. */
  stop(): void {
    clearInterval(this.timer);
    this.timer = undefined;
    this.needs.globalSse.off('event', this.handle);
  }

  private tick(): void {
    const { recovery, followUp, log } = this.needs;
    recovery
      .recoverActiveSessions()
      .catch((error) => log.warn('[DigitalEmployee] scheduled Session recovery failed', error));
    followUp.syncMergeRequests().catch((error) => log.warn('[DigitalEmployee] scheduled MR recovery failed', error));
  }

  private readonly handle = (envelope: StreamEnvelope): void => this.needs.events.handle(envelope);
}
