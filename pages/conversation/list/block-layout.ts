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
  /** The blocks of the initial items have the ids from 0 to this one, in order. New blocks have higher ids. */
  readonly lastInitialId: number;
  private readonly initialKeys: Set<string>;
  private readonly blockIds = new Map<string, number>();
  private nextId: number;
  private lowestId = 0;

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

  /** The id of the first block. */
  get firstId(): number {
    return this.lowestId;
  }

  /** Whether the item was in the list from the start, or before that. */
  isInitial(key: string): boolean {
    return this.initialKeys.has(key);
  }

  /**
   * The beginning of a long list is loaded after its end. It gets blocks with ids below 0, which can wait for their turn
   * like the initial ones.
   */
  placeEarlier(items: readonly { key: string }[]): void {
    const count = items.findIndex(({ key }) => this.blockIds.has(key));
    if (count <= 0) return;
    for (const [index, { key }] of items.slice(0, count).entries()) {
      this.blockIds.set(key, this.lowestId - Math.ceil((count - index) / BLOCK_SIZE));
      this.initialKeys.add(key);
    }
    this.lowestId -= Math.ceil(count / BLOCK_SIZE);
  }

  arrange<Item extends { key: string }>(items: readonly Item[]): Block<Item>[] {
    this.placeEarlier(items);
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
