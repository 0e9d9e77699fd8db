/*
 * Keeps an event stream open for each watched workspace and turns the `session.idle` events of
 * runs that the tracker recognises into push notifications. `start` registers a watch and launches
 * `connect`, which reads until the stream ends or fails and then schedules the next `connect`, so
 * the loop goes on until `stop`. The watch object is the state they share: its signal ends the
 * request, and its timer holds the pending retry.
 */
import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { firstText, jsonOf } from '../../core/base/json-texts.ts';
import { EventBlocks } from '../events/event-blocks.ts';
import { fetchFromServer, route, type ServerAccess } from '../service/server-request.ts';
import type { PendingRunTracker } from './pending-run-tracker.ts';
import type { PushNotifier } from './push-notifier.ts';

export interface SessionIdleWatcherNeeds {
  service: { getServiceInfo(): ServerAccess | null };
  runs: Pick<PendingRunTracker, 'consume'>;
  notifier: Pick<PushNotifier, 'onTaskComplete'>;
  log: Logger;
}

interface Watch {
  workspaceId: string;
  /** Aborted by `stop`. */
  ended: AbortController;
  /**
   * Reconnects scheduled since the last successful connection; they determine the next delay.
   */
  attempts: number;
  timer?: NodeJS.Timeout;
}

const FIRST_DELAY_MS = 3000;
const LONGEST_DELAY_MS = 60_000;

/** Watches the shared workspaces for the end of runs that a phone has started. */
export class SessionIdleWatcher {
  private readonly watches = new Map<string, Watch>();

  constructor(private readonly needs: SessionIdleWatcherNeeds) {}

  start(workspaceId: string): void {
    if (this.watches.has(workspaceId)) {
      this.needs.log.info(`[SessionIdleWatcher] Already watching ${workspaceId}`);
      return;
    }
    const watch: Watch = { workspaceId, ended: new AbortController(), attempts: 0 };
    this.watches.set(workspaceId, watch);
    void this.connect(watch);
  }

  stop(workspaceId: string): void {
    const watch = this.watches.get(workspaceId);
    if (!watch) return;
    this.watches.delete(workspaceId);
    // A watch is either waiting for its timer or busy in `connect`. Clearing the timer ends the
    // first case, the abort ends the second.
    clearTimeout(watch.timer);
    watch.ended.abort();
    this.needs.log.info(`[SessionIdleWatcher] Stopped ${workspaceId}`);
  }

  private async connect(watch: Watch): Promise<void> {
    const { service, log } = this.needs;
    const { workspaceId, ended } = watch;
    const server = service.getServiceInfo();
    try {
      if (server) {
        await this.read(server, watch);
        log.info(`[SessionIdleWatcher] Stream ended for ${workspaceId}, reconnecting`);
      } else log.info(`[SessionIdleWatcher] halden-server not ready, retry ${workspaceId} in 3s`);
    } catch (error) {
      // `stop` makes the request reject, which is no failure to warn about.
      if (ended.signal.aborted) return;
      log.warn(`[SessionIdleWatcher] Connection failed for ${workspaceId}:`, messageOf(error));
    }
    this.scheduleReconnect(watch);
  }

  private async read(server: ServerAccess, watch: Watch): Promise<void> {
    const { workspaceId, ended } = watch;
    const request = { headers: { Accept: 'text/event-stream' }, signal: ended.signal };
    const { ok, status, body } = await fetchFromServer(server, route`/w/${workspaceId}/zarn/event`, request);
    if (!ok || !body) throw new Error(`HTTP ${status}`);
    this.needs.log.info(`[SessionIdleWatcher] Connected to ${workspaceId}`);
    // Reset only after a usable response, so a server that keeps refusing is asked less and less
    // often.
    watch.attempts = 0;
    const blocks = new EventBlocks();
    // Belongs to one connection: with `stream: true` it keeps the bytes of a character that is
    // split between two chunks.
    const decoder = new TextDecoder();
    for await (const chunk of body) {
      for (const { data } of blocks.take(decoder.decode(chunk, { stream: true }))) {
        // Nearly all events are pieces of text. Parsing every one would delay the phones' own streams.
        if (data.includes('session.idle')) this.take(workspaceId, data);
      }
    }
  }

  private take(workspaceId: string, data: string): void {
    const { type, properties } = fieldsOf(jsonOf(data));
    // The text can also occur inside another event, such as a message that quotes it, so the
    // parsed type decides.
    if (type !== 'session.idle') return;
    const { runs, notifier, log } = this.needs;
    const sessionId = firstText(fieldsOf(properties).sessionID);
    const about = `ws=${workspaceId} sid=${sessionId}`;
    if (!sessionId) log.warn(`[SessionIdleWatcher] session.idle missing sessionID for ${workspaceId}`);
    else if (runs.consume(workspaceId, sessionId)) {
      log.info(`[SessionIdleWatcher] session.idle → push: ${about}`);
      // Not awaited, so that the stream is read on while the push is being sent.
      void notifier.onTaskComplete({ taskId: sessionId, workspaceId, sessionId });
    } else log.info(`[SessionIdleWatcher] session.idle: ${about} (not mobile-initiated, skip)`);
  }

  private scheduleReconnect(watch: Watch): void {
    // `stop` may have come while `connect` was running. A timer set now would revive a watch that
    // is no longer in the map, where no later `stop` finds it.
    if (watch.ended.signal.aborted) return;
    watch.attempts += 1;
    // Doubles from 3000 ms: the fifth attempt waits 48,000 ms, and the sixth would wait 96,000 ms
    // but is capped at 60,000 ms, like those after it.
    const delay = Math.min(FIRST_DELAY_MS * 2 ** (watch.attempts - 1), LONGEST_DELAY_MS);
    const about = `${watch.workspaceId} in ${delay}ms (attempt ${watch.attempts})`;
    this.needs.log.info(`[SessionIdleWatcher] Reconnect ${about}`);
    watch.timer = setTimeout(() => void this.connect(watch), delay);
  }
}
