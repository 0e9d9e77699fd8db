/**
 * Lets a few local servers start at a time. Jobs that are due in the same minute want hundreds of them, and if all
 * started at once, none would be ready in time.
 */
export class StartQueue {
  private taken = 0;
  private readonly waiting: (() => void)[] = [];

  constructor(private readonly atOnce: number) {}

  /** Calls `start` when its turn has come. The turn ends when the returned promise resolves. */
  async inTurn(start: () => Promise<void>): Promise<void> {
    if (this.taken < this.atOnce) this.taken += 1;
    else await new Promise<void>((resolve) => this.waiting.push(resolve));
    try {
      await start();
    } finally {
      // The latest goes first: a prompt that the user sends now must not wait for all the jobs before it.
      const next = this.waiting.pop();
      if (next) next();
      else this.taken -= 1;
    }
  }
}
