import { BrowserAutomationError, cancelledError, invalidRequest } from './automation-errors.ts';
import { isTabOfRuntime } from './tab-key.ts';

const DEFAULT_QUEUE_SIZE = 64;
const QUEUE_RETRY_MS = 500;

interface ScheduledOperation {
  tabKey: string;
  timeoutMs: number;
  /** Runs the operation and answers the caller with its result. */
  perform(signal: AbortSignal): Promise<void>;
  /** Does nothing once the caller has been answered. */
  reject(error: unknown): void;
  stopListening(): void;
}

interface RunningOperation {
  scheduled: ScheduledOperation;
  controller: AbortController;
}

/** Runs the operations of one tab one at a time, in arrival order, and those of different tabs side by side. */
export class BrowserOperationScheduler {
  private readonly maxConcurrent: number;
  private readonly maxQueueSize: number;
  private queue: ScheduledOperation[] = [];
  private readonly running = new Map<string, RunningOperation>();

  constructor({ maxConcurrent = Number.MAX_SAFE_INTEGER, maxQueueSize = DEFAULT_QUEUE_SIZE } = {}) {
    for (const [name, value] of Object.entries({ maxConcurrent, maxQueueSize })) {
      if (!Number.isInteger(value) || value <= 0) throw new Error(`${name} must be a positive integer`);
    }
    this.maxConcurrent = maxConcurrent;
    this.maxQueueSize = maxQueueSize;
  }

  get pendingCount(): number {
    return this.queue.length;
  }

  get runningCount(): number {
    return this.running.size;
  }

  /** The time-out counts from the operation's start. The operation must stop when its signal is aborted. */
  async run<Result>(
    tabKey: string,
    timeoutMs: number,
    operation: (signal: AbortSignal) => Result | Promise<Result>,
    signal?: AbortSignal,
  ): Promise<Result> {
    if (!tabKey) throw invalidRequest('tabKey is required');
    if (!Number.isFinite(timeoutMs) || timeoutMs <= 0) throw invalidRequest('timeoutMs must be positive');
    if (this.queue.length >= this.maxQueueSize) {
      throw new BrowserAutomationError('QUEUE_FULL', 'Browser operation queue is full', {
        retryAfterMs: QUEUE_RETRY_MS,
      });
    }
    if (signal?.aborted) throw cancelledError();
    return new Promise((resolve, reject) => {
      const onAbort = () => this.cancel((each) => each === scheduled, cancelledError());
      const scheduled: ScheduledOperation = {
        tabKey,
        timeoutMs,
        perform: async (stop) => resolve(await operation(stop)),
        reject,
        stopListening: () => signal?.removeEventListener('abort', onAbort),
      };
      signal?.addEventListener('abort', onAbort, { once: true });
      this.queue.push(scheduled);
      this.drain();
    });
  }

  /** Fails the waiting and running operations of a tab, and gives their number. */
  cancelTab(tabKey: string, error: Error): number {
    return this.cancel((each) => each.tabKey === tabKey, error);
  }

  cancelRuntime(runtimeId: string, error: Error): number {
    return this.cancel((each) => isTabOfRuntime(each.tabKey, runtimeId), error);
  }

  private cancel(matches: (operation: ScheduledOperation) => boolean, error: Error): number {
    const waiting = this.queue.filter(matches);
    this.queue = this.queue.filter((each) => !matches(each));
    for (const scheduled of waiting) {
      scheduled.stopListening();
      scheduled.reject(error);
    }
    const running = [...this.running.values()].filter(({ scheduled }) => matches(scheduled));
    for (const { scheduled, controller } of running) {
      scheduled.reject(error);
      controller.abort(error);
    }
    return waiting.length + running.length;
  }

  private drain(): void {
    while (this.running.size < this.maxConcurrent) {
      const next = this.queue.find(({ tabKey }) => !this.running.has(tabKey));
      if (!next) return;
      this.queue.splice(this.queue.indexOf(next), 1);
      void this.start(next);
    }
  }

  /** A cancel or a time-out answers the caller at once, but the tab stays busy until the operation has settled. */
  private async start(scheduled: ScheduledOperation): Promise<void> {
    const { tabKey, timeoutMs } = scheduled;
    const controller = new AbortController();
    this.running.set(tabKey, { scheduled, controller });
    const timer = setTimeout(() => this.cancel((each) => each === scheduled, timeoutError(timeoutMs)), timeoutMs);
    try {
      // An operation never starts inside the call that queued it or ended another.
      await Promise.resolve();
      if (!controller.signal.aborted) await scheduled.perform(controller.signal);
    } catch (error) {
      scheduled.reject(error);
    }
    clearTimeout(timer);
    scheduled.stopListening();
    this.running.delete(tabKey);
    this.drain();
  }
}

function timeoutError(timeoutMs: number): BrowserAutomationError {
  return new BrowserAutomationError('TIMEOUT', `Browser operation timed out after ${timeoutMs}ms`, {
    suggestedAction: 'retry_operation',
  });
}
