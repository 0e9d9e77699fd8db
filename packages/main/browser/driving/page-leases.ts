import { randomUUID } from 'node:crypto';
import { BrowserAutomationError, leaseExpiredError } from './automation-errors.ts';

const LEASE_MS = 120_000;
const PRUNE_INTERVAL_MS = 1000;

/** An agent client's hold on one tab. */
export interface PageLease {
  pageHandle: string;
  runtimeId: string;
  tabId: string;
  clientId: string;
  createdAt: number;
  expiresAt: number;
}

interface HeldLease {
  lease: PageLease;
  /** Queued and running ones. A lease does not expire while it has any. */
  operations: number;
  /** It has expired. Its client gets the tab back with the next use, unless another one has claimed it meanwhile. */
  resting: boolean;
}

interface LeaseSettings {
  leaseMs?: number;
  now?: () => number;
  makeHandle?: () => string;
}

/**
 * Creates page handles, at most one for each tab. Using a handle renews it, also after it has expired: the client may
 * have waited for an answer of the user.
 */
export class BrowserLeaseManager {
  private readonly held = new Map<string, HeldLease>();
  private readonly expiryListeners: ((lease: PageLease) => void)[] = [];
  private readonly lostListeners: ((lease: PageLease) => void)[] = [];
  private readonly settings: Required<LeaseSettings>;
  /** Runs while leases can expire, because a client that has died makes no call that would notice it. */
  private pruning: NodeJS.Timeout | undefined;

  constructor({ leaseMs = LEASE_MS, now = () => Date.now(), makeHandle = randomHandle }: LeaseSettings = {}) {
    this.settings = { leaseMs, now, makeHandle };
  }

  /** Called when a client has not used its tab for the time of a lease. */
  onExpired(listener: (lease: PageLease) => void): void {
    this.expiryListeners.push(listener);
  }

  /** Called for every lease that ends without being released, because its client was replaced. */
  onLost(listener: (lease: PageLease) => void): void {
    this.lostListeners.push(listener);
  }

  claim(runtimeId: string, tabId: string, clientId: string): PageLease {
    this.pruneExpired();
    const { leaseMs, now, makeHandle } = this.settings;
    const createdAt = now();
    const other = [...this.held.values()].find(({ lease }) => lease.runtimeId === runtimeId && lease.tabId === tabId);
    if (other?.resting) this.lose([other.lease]);
    else if (other) {
      throw new BrowserAutomationError('TAB_BUSY', `Browser tab ${tabId} is controlled by another agent`, {
        retryAfterMs: Math.max(1, other.lease.expiresAt - createdAt),
      });
    }
    const lease = { pageHandle: makeHandle(), runtimeId, tabId, clientId, createdAt, expiresAt: createdAt + leaseMs };
    this.held.set(lease.pageHandle, { lease, operations: 0, resting: false });
    this.keepPruning();
    return { ...lease };
  }

  validate(handle: string, clientId: string): PageLease {
    return { ...this.renew(handle, clientId).lease };
  }

  beginOperation(handle: string, clientId: string): void {
    this.renew(handle, clientId).operations += 1;
  }

  endOperation(handle: string): void {
    const held = this.held.get(handle);
    if (held) held.operations -= 1;
    this.pruneExpired();
  }

  /** Gives the number of renewed leases, which is 0: only its use renews a lease. */
  heartbeat(_clientId: string): number {
    this.pruneExpired();
    return 0;
  }

  get(handle: string): PageLease | null {
    this.pruneExpired();
    const held = this.held.get(handle);
    return held ? { ...held.lease } : null;
  }

  release(handle: string, clientId?: string): boolean {
    const held = this.held.get(handle);
    if (!held) return false;
    if (clientId !== undefined) assertHolder(held.lease, clientId);
    return this.drop([held.lease]) > 0;
  }

  releaseTab(runtimeId: string, tabId: string): boolean {
    return this.drop(this.select((lease) => lease.runtimeId === runtimeId && lease.tabId === tabId)) > 0;
  }

  releaseRuntime(runtimeId: string): number {
    return this.drop(this.select((lease) => lease.runtimeId === runtimeId));
  }

  releaseClient(clientId: string): number {
    return this.lose(this.select((lease) => lease.clientId === clientId));
  }

  /** Gives the number of leases that have expired since the last call. */
  pruneExpired(): number {
    const now = this.settings.now();
    const expired = [...this.held.values()].filter(
      ({ lease, operations, resting }) => !resting && operations === 0 && lease.expiresAt <= now,
    );
    for (const held of expired) held.resting = true;
    for (const { lease } of expired) for (const listener of this.expiryListeners) listener({ ...lease });
    this.keepPruning();
    return expired.length;
  }

  private renew(handle: string, clientId: string): HeldLease {
    this.pruneExpired();
    const held = this.held.get(handle);
    if (!held) throw leaseExpiredError('Browser page handle is missing or expired');
    assertHolder(held.lease, clientId);
    if (held.operations === 0) held.lease.expiresAt = this.settings.now() + this.settings.leaseMs;
    held.resting = false;
    this.keepPruning();
    return held;
  }

  private select(matches: (lease: PageLease) => boolean): PageLease[] {
    return [...this.held.values()].flatMap(({ lease }) => (matches(lease) ? [lease] : []));
  }

  private lose(leases: PageLease[]): number {
    this.drop(leases);
    for (const lease of leases) for (const listener of this.lostListeners) listener(lease);
    return leases.length;
  }

  private drop(leases: PageLease[]): number {
    for (const { pageHandle } of leases) this.held.delete(pageHandle);
    this.keepPruning();
    return leases.length;
  }

  private keepPruning(): void {
    if ([...this.held.values()].some(({ resting }) => !resting)) {
      this.pruning ??= setInterval(() => this.pruneExpired(), PRUNE_INTERVAL_MS).unref();
    } else {
      clearInterval(this.pruning);
      this.pruning = undefined;
    }
  }
}

function assertHolder(lease: PageLease, clientId: string): void {
  if (lease.clientId === clientId) return;
  throw new BrowserAutomationError('UNAUTHORIZED', 'Browser page handle belongs to another MCP client');
}

function randomHandle(): string {
  return `pg_${randomUUID().replaceAll('-', '')}`;
}
