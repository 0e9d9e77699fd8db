import { setImmediate as nextTurn } from 'node:timers/promises';

const SLICE_MS = 15;

/** Lets a long loop of synchronous work share the event loop: await `pause()` after each step. */
export class TimeSlices {
  private start = performance.now();

  async pause(): Promise<void> {
    if (performance.now() - this.start < SLICE_MS) return;
    await nextTurn();
    this.start = performance.now();
  }
}
