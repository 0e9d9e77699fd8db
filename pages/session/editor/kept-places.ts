import { offsetAt, rangeBetween } from './field-content.ts';

/**
 * Where files that are still being read belong in a field, in the order in which they were added. The browser moves these
 * ranges with the user's edits, and loses them when a script replaces the text around them.
 */
export class KeptPlaces {
  private places: Range[] = [];

  constructor(private readonly root: HTMLElement) {}

  add(offset: number): Range {
    const place = rangeBetween(this.root, offset, offset);
    this.places.push(place);
    return place;
  }

  remove(place: Range): void {
    this.places = this.places.filter((each) => each !== place);
  }

  offsetOf(place: Range): number {
    return offsetAt(this.root, place.startContainer, place.startOffset);
  }

  /** Keeps the places over a change by a script. `follow` gives the new offset of each. */
  during(change: () => void, follow: (offset: number, place: Range) => number): void {
    const offsets = this.places.map((place) => this.offsetOf(place));
    change();
    for (const [index, place] of this.places.entries()) this.put(place, follow(offsets[index] ?? 0, place));
  }

  /** Inserts content of the given length at a place. What was added earlier stays before it. */
  insert(place: Range, insert: () => void, length: number): void {
    const at = this.offsetOf(place);
    const later = this.places.slice(this.places.indexOf(place));
    this.during(insert, (offset, each) =>
      offset > at || (offset === at && later.includes(each)) ? offset + length : offset,
    );
  }

  private put(place: Range, offset: number): void {
    const { startContainer, startOffset } = rangeBetween(this.root, offset, offset);
    place.setStart(startContainer, startOffset);
    place.collapse(true);
  }
}
