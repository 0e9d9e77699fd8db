/** A block is rendered, laid out and skipped as a whole. One block about fills a window and takes less than a frame. */
export const BLOCK_SIZE = 8;

export interface Block<Item> {
  id: number;
  /** Lets blocks be the items of larger blocks. */
  key: string;
  items: Item[];
}

/**
 * Divides a list into blocks. An item stays in its block while others come and go: in another block, React would mount
 * it anew, and whatever the user has opened in it would close.
 */
export class BlockLayout {
  /** The blocks of the first items have the ids from 0 to this one, in order. Later blocks have higher ids. */
  readonly lastInitialId: number;
  private readonly initialKeys: ReadonlySet<string>;
  private readonly blockIds = new Map<string, number>();
  private nextId: number;

  /** The last block is the full one, since it is what an opened session shows first. */
  constructor(initialItems: readonly { key: string }[]) {
    this.nextId = Math.ceil(initialItems.length / BLOCK_SIZE);
    this.lastInitialId = this.nextId - 1;
    const missing = this.nextId * BLOCK_SIZE - initialItems.length;
    for (const [index, { key }] of initialItems.entries()) {
      this.blockIds.set(key, Math.floor((index + missing) / BLOCK_SIZE));
    }
    this.initialKeys = new Set(this.blockIds.keys());
  }

  isInitial(key: string): boolean {
    return this.initialKeys.has(key);
  }

  arrange<Item extends { key: string }>(items: readonly Item[]): Block<Item>[] {
    const blocks: Block<Item>[] = [];
    const usedIds = new Set<number>();
    for (const item of items) {
      const last = blocks.at(-1);
      let id = this.blockIds.get(item.key);
      // A new item, or one that the sorting has moved away from the rest of its block.
      if (id === undefined || (id !== last?.id && usedIds.has(id))) {
        id = last && last.items.length < BLOCK_SIZE ? last.id : this.nextId++;
        this.blockIds.set(item.key, id);
      }
      if (id === last?.id) last.items.push(item);
      else {
        blocks.push({ id, key: String(id), items: [item] });
        usedIds.add(id);
      }
    }
    return blocks;
  }
}
