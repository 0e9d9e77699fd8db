/** Stores results by their input text. Above the size limit it removes those that were used least recently. */
export class TextCache {
  private readonly entries = new Map<string, string>();
  private characters = 0;

  constructor(private readonly maxCharacters: number) {}

  get(key: string, compute: () => string): string {
    const known = this.entries.get(key);
    const value = known ?? compute();
    if (known === undefined) this.characters += key.length + value.length;
    // A map keeps the order of insertion, so the oldest entry comes first.
    this.entries.delete(key);
    this.entries.set(key, value);
    if (this.characters > this.maxCharacters) this.evict();
    return value;
  }

  private evict(): void {
    for (const [key, value] of this.entries) {
      if (this.characters <= this.maxCharacters) return;
      this.entries.delete(key);
      this.characters -= key.length + value.length;
    }
  }
}
