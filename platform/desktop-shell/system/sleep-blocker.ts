import type { SystemBus } from './system-bus.ts';

const SERVICE = {
  destination: 'org.freedesktop.ScreenSaver',
  path: '/org/freedesktop/ScreenSaver',
  interface: 'org.freedesktop.ScreenSaver',
};

/**
 * Keeps the display awake. The desktop holds a request for as long as the program stays on the bus, so one that crashes
 * leaves nothing behind.
 */
export class SleepBlocker {
  private readonly requests = new Map<number, Promise<unknown[] | null>>();
  private lastId = 0;

  constructor(
    private readonly bus: SystemBus,
    private readonly programName: string,
  ) {}

  start(): number {
    this.lastId += 1;
    const body = [this.programName, '任务正在运行'];
    this.requests.set(this.lastId, this.bus.call({ ...SERVICE, member: 'Inhibit', signature: 'ss', body }));
    return this.lastId;
  }

  isStarted(id: number): boolean {
    return this.requests.has(id);
  }

  stop(id: number): void {
    const request = this.requests.get(id);
    this.requests.delete(id);
    // The desktop may still be answering the request that is being taken back.
    void request?.then((answer) => {
      if (answer) return this.bus.call({ ...SERVICE, member: 'UnInhibit', signature: 'u', body: [answer[0]] });
    });
  }
}
