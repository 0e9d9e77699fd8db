export type RequestPriority = 'normal' | 'high';

interface QueueEntry {
  id: string;
  priority: RequestPriority;
  /** Runs the task and settles its caller's promise. */
  run(): Promise<void>;
}

/** Limits list requests to three at a time, so that the browser keeps connections free for prompts and replies. */
export class RequestQueue {
  private readonly maxConcurrent = 3;
  private readonly queue: QueueEntry[] = [];
  private inFlight = 0;
  private nextId = 0;

  enqueue<Result>(task: () => Promise<Result>, priority: RequestPriority = 'normal'): Promise<Result> {
    return new Promise((resolve, reject) => {
      const run = async () => {
        try {
          resolve(await task());
        } catch (error) {
          reject(error);
        }
      };
      this.queue.push({ id: `req_${++this.nextId}`, priority, run });
      this.dispatch();
    });
  }

  getStats(): { inFlight: number; queued: number; total: number } {
    return { inFlight: this.inFlight, queued: this.queue.length, total: this.inFlight + this.queue.length };
  }

  private dispatch(): void {
    if (this.inFlight >= this.maxConcurrent) return;
    const firstHigh = this.queue.findIndex(({ priority }) => priority === 'high');
    const [entry] = this.queue.splice(Math.max(firstHigh, 0), 1);
    if (!entry) return;
    this.inFlight++;
    void entry.run().then(() => {
      this.inFlight--;
      this.dispatch();
    });
  }
}
