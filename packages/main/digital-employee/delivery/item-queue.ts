import { setImmediate as nextTurn } from 'node:timers/promises';

/** Runs one task per work item at a time, and the tasks of only a few items at once. */
export class ItemQueue {
  private readonly tasks = new Map<string, Promise<void>>();
  private readonly waiting: (() => void)[] = [];
  private running = 0;

  constructor(private readonly limit: number) {}

  /** Returns the promise of the item's earlier task while that one waits or runs. */
  run(id: string, task: () => Promise<void>): Promise<void> {
    const known = this.tasks.get(id);
    if (known !== undefined) return known;
    const promise = this.runInTurn(task).finally(() => this.tasks.delete(id));
    this.tasks.set(id, promise);
    return promise;
  }

  private async runInTurn(task: () => Promise<void>): Promise<void> {
    if (this.running < this.limit) this.running += 1;
    // A task that ends leaves its place to the next one that waits, so `running` does not change.
    else await new Promise<void>((start) => this.waiting.push(start));
    try {
      // Tasks begin with synchronous work; two of them must not block the event loop in one go.
      await nextTurn();
      await task();
    } finally {
      const next = this.waiting.shift();
      if (next) next();
      else this.running -= 1;
    }
  }
}
