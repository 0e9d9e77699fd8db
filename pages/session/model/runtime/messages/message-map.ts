import type { SessionMessage } from '../message-model.ts';
import { isPendingQuestionTool } from './part-rules.ts';

/**
 * A session's messages by id, in the order in which they entered. Messages are replaced, never changed, and the sorted
 * list is patched instead of sorted again, so that a streamed token costs one array copy however long the session is.
 */
export class MessageMap {
  private readonly entries = new Map<string, SessionMessage>();
  private readonly withWaitingQuestion = new Set<string>();
  private list: readonly SessionMessage[] = [];
  /** Each message's place in `list`; null when the order has to be worked out again. */
  private places: Map<string, number> | null = new Map();
  private readonly replaced = new Map<number, SessionMessage>();

  get hasWaitingQuestion(): boolean {
    return this.withWaitingQuestion.size > 0;
  }

  get(id: string): SessionMessage | undefined {
    return this.entries.get(id);
  }

  /** In the order in which the messages were added. */
  values(): SessionMessage[] {
    return [...this.entries.values()];
  }

  set(message: SessionMessage): void {
    const { id } = message.info;
    const known = this.entries.get(id);
    const place = this.places?.get(id);
    if (known && place !== undefined && createdAt(known) === createdAt(message)) this.replaced.set(place, message);
    else this.places = null;
    this.entries.set(id, message);
    if (message.parts.some(isPendingQuestionTool)) this.withWaitingQuestion.add(id);
    else this.withWaitingQuestion.delete(id);
  }

  delete(id: string): boolean {
    if (!this.entries.delete(id)) return false;
    this.withWaitingQuestion.delete(id);
    this.places = null;
    return true;
  }

  /** Those that were created from `start` on and before `end`. */
  between(start: number, end: number): SessionMessage[] {
    return this.sortedMessages().filter((message) => createdAt(message) >= start && createdAt(message) < end);
  }

  /** By creation time; equal times keep the order of entry. The same array until something changes. */
  sortedMessages(): readonly SessionMessage[] {
    if (!this.places) {
      this.list = this.values().sort((a, b) => createdAt(a) - createdAt(b));
      this.places = new Map(this.list.map(({ info }, place) => [info.id, place]));
    } else if (this.replaced.size > 0) {
      const list = this.list.slice();
      for (const [place, message] of this.replaced) list[place] = message;
      this.list = list;
    }
    this.replaced.clear();
    return this.list;
  }
}

export function createdAt({ info }: SessionMessage): number {
  return info.time?.created ?? 0;
}
