import type { SetStateAction } from 'react';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import type { PendingBySession } from '../../shell/state/halden-context.ts';

type Update<Request> = (update: SetStateAction<PendingBySession<Request>>) => void;

/** Mirrors one of the host's two stores of requests that wait for the user, one request per session. */
export class PendingRequests<Entry, Request extends { id: string }> {
  private seeding: AbortController | undefined;
  private refreshing: AbortController | undefined;

  /** @param readEntry Gives the session under which the host's entry is shown, and its request. */
  constructor(
    private readonly kind: 'questions' | 'permissions',
    private readonly readEntry: (entry: Entry) => [sessionId: string, request: Request],
    private readonly update: Update<Request>,
  ) {}

  /** Fills in what was asked before the page listened. Requests that the page knows already stay. */
  async seed(): Promise<void> {
    this.seeding?.abort();
    this.seeding = new AbortController();
    const { signal } = this.seeding;
    const entries = await this.fetchEntries('', 'snapshot');
    if (signal.aborted || entries.length === 0) return;
    for (const [sessionId, request] of entries.map(this.readEntry)) {
      this.update((map) => (map[sessionId] ? map : { ...map, [sessionId]: request }));
    }
    rendererLogger.info(`[HaldenContext] pending ${this.kind} seeded`, { count: entries.length });
  }

  /** Takes over the first request of each session of one folder. Sessions that the host does not list stay. */
  async refresh(directory: string): Promise<void> {
    this.refreshing?.abort();
    if (!directory) return;
    this.refreshing = new AbortController();
    const { signal } = this.refreshing;
    const entries = await this.fetchEntries(`?directory=${encodeURIComponent(directory)}`, 'by-directory fetch');
    if (signal.aborted) return;
    // Reversed, because the map keeps the last entry of a session, which must be the first in the list.
    for (const [sessionId, request] of new Map(entries.map(this.readEntry).reverse())) this.set(sessionId, request);
  }

  set(sessionId: string, request: Request | null): void {
    if (!sessionId) return;
    this.update((map) => (map[sessionId]?.id === request?.id ? map : { ...map, [sessionId]: request ?? null }));
  }

  /** Drops the answers that are still on their way. */
  cancel(): void {
    this.seeding?.abort();
    this.refreshing?.abort();
  }

  private async fetchEntries(query: string, step: string): Promise<Entry[]> {
    try {
      const response = await fetch(`app://activity/pending-${this.kind}${query}`);
      return response.ok ? ((await response.json()).items ?? []) : [];
    } catch (error) {
      rendererLogger.warn(`[HaldenContext] pending-${this.kind} ${step} failed:`, error);
      return [];
    }
  }
}
