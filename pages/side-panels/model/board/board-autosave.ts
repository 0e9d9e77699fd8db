type Timer = ReturnType<typeof setTimeout>;

/** Says when to save: after a pause in the changes, at the latest `maxMs` after the first, or when a stroke ends. */
export class BoardAutosaveScheduler {
  private debounceTimer: Timer | undefined;
  private maxTimer: Timer | undefined;

  constructor(
    private readonly flush: () => void,
    private readonly debounceMs = 800,
    private readonly maxMs = 3000,
  ) {}

  markDirty(): void {
    clearTimeout(this.debounceTimer);
    this.debounceTimer = setTimeout(() => this.run(), this.debounceMs);
    this.maxTimer ??= setTimeout(() => this.run(), this.maxMs);
  }

  pointerUp(): void {
    if (this.debounceTimer || this.maxTimer) this.run();
  }

  cancel(): void {
    clearTimeout(this.debounceTimer);
    clearTimeout(this.maxTimer);
    this.debounceTimer = undefined;
    this.maxTimer = undefined;
  }

  private run(): void {
    this.cancel();
    this.flush();
  }
}
