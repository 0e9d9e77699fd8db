import type { PageTarget } from '../chromium/page-target.ts';

export const BLANK = 'about:blank';

/**
 * Finds the places to which "back" and "forward" lead. The browser's history also has entries to which the user never
 * went, and "back" would get stuck at them.
 */
export class ViewHistory {
  /** The ids of the history's entries to which "back" and "forward" lead. */
  neighbours: { back?: number; forward?: number } = {};
  /** Whether the user went to each entry. The others come from frames that go on by themselves. */
  private readonly steps = new Map<number, boolean>();
  /** The entries whose page has gone on by itself. It would do so again, and the user could not get past it. */
  private readonly movedOn = new Set<number>();
  /** The entry to which the last reading has led, and all those before it. */
  private currentEntry = 0;
  private readonly reached = new Set<number>();

  constructor(private readonly target: PageTarget) {}

  /** Call this when the user or the agent has used the page: where it goes from now on is no accident. */
  noteUse(): void {
    this.movedOn.delete(this.currentEntry);
  }

  /**
   * Call this after each step of the page or of one of its frames. `asked`: a frame took the step because of a link or a
   * form. `byItself`: the page has another place, and nobody had used it before.
   */
  async read({ asked, byItself }: { asked: boolean; byItself: boolean }): Promise<void> {
    // The title cannot be read when the page has closed.
    const history = await this.target.sendBetweenDocuments('Page.getNavigationHistory').catch(() => null);
    if (!history) return;
    const { entries, currentIndex } = history;
    const idAt = (index: number) => entries[index]?.id ?? 0;

    // The page may have gone on again since this step, so the entries are followed one by one.
    const left = Math.max(
      0,
      entries.findIndex(({ id }) => id === this.currentEntry),
    );
    const isNewEntry = left < currentIndex && !this.reached.has(idAt(left + 1));
    if (isNewEntry && byItself) this.movedOn.add(idAt(left));
    this.currentEntry = idAt(isNewEntry ? left + 1 : currentIndex);
    this.reached.add(this.currentEntry);

    for (const [index, { id, url }] of entries.entries()) {
      const isStep = (asked && index === currentIndex) || url !== entries[index - 1]?.url;
      if (!this.steps.has(id)) this.steps.set(id, isStep);
    }
    const isPassedOver = (index: number) => this.steps.get(idAt(index)) === false;
    const before = (index: number): number => (isPassedOver(index) ? before(index - 1) : index - 1);
    let previous = before(currentIndex);
    while (this.movedOn.has(idAt(previous))) previous = before(previous);
    let next = currentIndex + 1;
    while (isPassedOver(next)) next += 1;
    // Every view begins on an empty page, which is nothing to go back to.
    const isAtFirstPage = previous === 0 && entries[0]?.url === BLANK;
    this.neighbours = { back: isAtFirstPage ? undefined : entries[previous]?.id, forward: entries[next]?.id };
  }
}
