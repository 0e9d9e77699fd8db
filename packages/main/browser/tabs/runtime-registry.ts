/*
 * Holds the runtimes in a map keyed by the id derived from the normalized folder, so different
 * spellings of a folder reach the same entry. Callers come in through `ensure` or `activate`,
 * which find or create the entry and renew its time of use. At most one runtime is active, and
 * that one is exempt from pruning.
 */
import type { ShellWindow } from '@velmor/desktop-shell';
import type { Logger } from '../../core/base/host-logger.ts';
import type { BrowserViewManager, RuntimeIdentity } from './browser-view-manager.ts';
import { browserRuntimeId, normalizeRuntimeDirectory } from './runtime-id.ts';

const IDLE_LIMIT_MS = 1_800_000;

export interface BrowserRuntime {
  runtimeId: string;
  directory: string;
  workspaceId: string | null;
  viewManager: BrowserViewManager;
  createdAt: number;
  /**
   * Renewed by `ensure`, and so by `activate`; plain lookups leave it alone.
   */
  lastUsedAt: number;
}

/** One browser runtime for each workspace folder, made on demand. */
export class BrowserRuntimeRegistry {
  private readonly runtimes = new Map<string, BrowserRuntime>();
  /**
   * Kept for runtimes that are created after the window was set.
   */
  private parentWindow: ShellWindow | null = null;
  private activeRuntimeId: string | null = null;

  constructor(
    private readonly createViewManager: (identity: RuntimeIdentity) => BrowserViewManager,
    private readonly log: Logger,
    private readonly now: () => number = Date.now,
  ) {}

  setParentWindow(window: ShellWindow): void {
    this.parentWindow = window;
    for (const { viewManager } of this.list()) viewManager.setParentWindow(window);
  }

  /** A workspace id of null clears the stored one; none keeps it. */
  ensure(directory: string, workspaceId?: string | null): BrowserRuntime {
    // A blank folder throws here, before any runtime is touched.
    const runtime = this.get(browserRuntimeId(directory)) ?? this.create(directory);
    runtime.lastUsedAt = this.now();
    if (workspaceId !== undefined) runtime.workspaceId = workspaceId;
    runtime.viewManager.setWorkspaceId(workspaceId);
    return runtime;
  }

  /** Shows this workspace's browser. The previous workspace's view is hidden, and its tabs stay. */
  activate(directory: string, workspaceId?: string | null): BrowserRuntime {
    // Runs while the previous runtime still counts as active, so that one survives this call
    // however long it was unused. The requested runtime has no such cover: if idle and empty, it
    // is destroyed here and `ensure` makes a new one, without the old workspace id.
    this.pruneIdle();
    const runtime = this.ensure(directory, workspaceId);
    const previous = this.getActive();
    if (previous !== runtime) previous?.viewManager.setVisible(false);
    this.activeRuntimeId = runtime.runtimeId;
    return runtime;
  }

  get(runtimeId: string): BrowserRuntime | null {
    return this.runtimes.get(runtimeId) ?? null;
  }

  getActive(): BrowserRuntime | null {
    return this.activeRuntimeId === null ? null : this.get(this.activeRuntimeId);
  }

  getByDirectory(directory: string): BrowserRuntime | null {
    // The id of a blank folder would throw, so a lookup answers null instead.
    return directory.trim() ? this.get(browserRuntimeId(directory)) : null;
  }

  list(): BrowserRuntime[] {
    // A copy, so callers can destroy runtimes while they loop over it.
    return [...this.runtimes.values()];
  }

  pruneIdle(limitMs = IDLE_LIMIT_MS): number {
    const idle = this.list().filter(
      ({ runtimeId, lastUsedAt, viewManager }) =>
        runtimeId !== this.activeRuntimeId && this.now() - lastUsedAt >= limitMs && viewManager.tabCount() === 0,
    );
    for (const { runtimeId } of idle) this.destroy(runtimeId);
    if (idle.length > 0) this.log.info(`[BrowserRuntimeRegistry] Pruned idle runtimes count=${idle.length}`);
    return idle.length;
  }

  destroy(runtimeId: string): boolean {
    const runtime = this.get(runtimeId);
    if (!runtime) return false;
    // Comes before the removal: if it throws, the runtime stays listed and can be destroyed again.
    runtime.viewManager.destroyAllTabs();
    this.runtimes.delete(runtimeId);
    if (this.activeRuntimeId === runtimeId) this.activeRuntimeId = null;
    this.log.info(`[BrowserRuntimeRegistry] Destroyed runtime=${runtimeId}`);
    return true;
  }

  destroyAll(): void {
    for (const { viewManager } of this.list()) viewManager.destroyAllTabs();
    this.runtimes.clear();
    this.activeRuntimeId = null;
    this.log.info('[BrowserRuntimeRegistry] Destroyed all runtimes');
  }

  /**
   * Call it only when the id has no entry, as `ensure` does; otherwise the old runtime would drop
   * out of the map with its tabs still open.
   */
  private create(folder: string): BrowserRuntime {
    const identity = { runtimeId: browserRuntimeId(folder), directory: normalizeRuntimeDirectory(folder) };
    const viewManager = this.createViewManager(identity);
    if (this.parentWindow) viewManager.setParentWindow(this.parentWindow);
    const runtime = { ...identity, workspaceId: null, viewManager, createdAt: this.now(), lastUsedAt: this.now() };
    this.runtimes.set(runtime.runtimeId, runtime);
    this.log.info(`[BrowserRuntimeRegistry] Created runtime=${runtime.runtimeId} directory=${runtime.directory}`);
    return runtime;
  }
}
