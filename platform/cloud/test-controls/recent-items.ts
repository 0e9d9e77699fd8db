const MOST_ITEMS = 500;
const MOST_BYTES = 32 * 1024 * 1024;

/** The latest events for a test. The oldest are removed when there are too many or they are too large. */
export class RecentItems<T> {
  private kept: { item: T; bytes: number }[] = [];
  private bytes = 0;

  add(item: T, bytes: number): void {
    this.kept.push({ item, bytes });
    this.bytes += bytes;
    while (this.kept.length > MOST_ITEMS || this.bytes > MOST_BYTES) this.bytes -= this.kept.shift()?.bytes ?? 0;
  }

  /** Oldest first. */
  all(): T[] {
    return this.kept.map(({ item }) => item);
  }

  clear(): void {
    this.kept = [];
    this.bytes = 0;
  }
}
