import { editBesideChip, isDeletion, repairAroundChips } from './chip-caret.ts';
import { isChip, releaseChipPreviews } from './chips.ts';
import { EditHistory, type FieldSnapshot } from './edit-history.ts';
import {
  CARET_STOP,
  CHIP_CHARACTER,
  contentOf,
  NO_BREAK_SPACE,
  offsetAt,
  outlineOf,
  rangeBetween,
  type Span,
} from './field-content.ts';
import { KeptPlaces } from './kept-places.ts';

/** A position in window coordinates. */
export interface Point {
  x: number;
  y: number;
}

/** Keys that follow each other within this time are undone together. */
const TYPING_PAUSE_MS = 1000;
/** Between two looks at whether the user is still composing a text. */
const COMPOSITION_CHECK_MS = 50;

/** `late`: the user may be typing elsewhere in the text. `typed`: the browser has edited it. */
export type ChangeKind = 'late' | 'typed' | 'edited';

/**
 * One text that is being written, in an element of its own, with its caret and its undo history. A view only shows that
 * element, so whatever arrives later, such as a file or a dictation, gets into the right text.
 */
export class EditorField {
  private readonly history = new EditHistory();
  /** Where the selection was when the field lost the focus. */
  private saved: Span | null = null;
  private lastInput: { type: string; time: number; caret: number } | null = null;
  /** For the browser's running deletion: where the caret belongs afterwards, given the outline's new length. */
  private caretAfterDeletion: ((length: number) => number) | null = null;
  /** An input method is composing a text. Any change of its text would end that. */
  isComposing = false;
  readonly root = document.createElement('div');
  private readonly places = new KeptPlaces(this.root);
  private readonly listeners = new Set<(kind: ChangeKind) => void>();

  readonly subscribe = (listener: (kind: ChangeKind) => void): (() => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  /** Puts the field into a view. */
  show(parent: Element): void {
    parent.append(this.root);
  }

  /** Takes the field out of its view. Returns whether it had the focus. */
  hide(): boolean {
    const hadFocus = document.activeElement === this.root;
    this.saveSelection();
    // The browser ends a composition with the focus, and tells nobody.
    this.isComposing = false;
    // It also moves all ranges out of an element that leaves the page.
    this.places.during(
      () => this.root.remove(),
      (offset) => offset,
    );
    return hadFocus;
  }

  get isEmpty(): boolean {
    return this.outline.trim() === '';
  }

  get outline(): string {
    return outlineOf(this.root);
  }

  /** The selection inside the field, else the saved one, else the end of the text. */
  get selection(): Span {
    const selection = getSelection();
    const range = selection?.rangeCount ? selection.getRangeAt(0) : null;
    if (!range || !this.root.contains(range.commonAncestorContainer)) return this.saved ?? this.end;
    return this.spanOf(range);
  }

  /** The text position under a point; the end when there is none in the field. */
  spanAt(point?: Point): Span {
    const position = point && document.caretPositionFromPoint(point.x, point.y);
    if (!position || !this.root.contains(position.offsetNode)) return this.end;
    return caretAt(offsetAt(this.root, position.offsetNode, position.offset));
  }

  /** Puts the caret behind what was selected: the next key would replace a restored selection. */
  focus(): void {
    if (document.activeElement !== this.root) this.select(caretAt(this.selection.end));
  }

  saveSelection(): void {
    this.saved = this.selection;
  }

  /** Call before the browser inserts a dropped text, which belongs where it was dropped. */
  forgetSelection(): void {
    this.saved = null;
  }

  /**
   * The Tab key and a closed dialog give back the focus with the caret before the text. Anywhere else, a click or an added
   * file has put it.
   */
  restoreSelection(): void {
    const { saved } = this;
    if (saved && saved.end > 0 && this.selection.end === 0) this.select(saved);
  }

  /** One undo step: replaces a span by texts and chips, and puts the caret behind them. */
  replace(span: Span, ...content: (string | Node)[]): void {
    this.recordStep();
    const inserted = new DocumentFragment();
    inserted.append(...content);
    const caret = span.start + outlineOf(inserted).length;
    const range = rangeBetween(this.root, span.start, span.end);
    range.deleteContents();
    range.insertNode(inserted);
    // The caret has no place behind a chip or a line break at the very end, unless one more line break follows.
    const { outline } = this;
    if (caret === outline.length && (outline.endsWith('\n') || outline.endsWith(CHIP_CHARACTER)))
      this.root.append('\n');
    // A range follows the repair, where an offset would not.
    const behind = rangeBetween(this.root, caret, caret);
    repairAroundChips(this.root);
    this.select(caretAt(offsetAt(this.root, behind.startContainer, behind.startOffset)));
    this.onChange();
  }

  /**
   * Puts the caret at an offset, and keeps this place for content that takes a while, whatever the user writes or undoes
   * until then. Call `forgetPlace` in the end.
   */
  keepPlace(offset: number): Range {
    // An undo then takes back what is typed from now on, and not also what was typed before.
    this.recordStep();
    this.select(caretAt(offset));
    return this.places.add(offset);
  }

  forgetPlace(place: Range): void {
    this.places.remove(place);
  }

  /**
   * One undo step: inserts content at a place that was kept for it. The user goes on where they are, also in another field.
   * Only a caret that is still at the place gets behind the content.
   */
  insertAt(place: Range, ...content: (string | Node)[]): void {
    // What the user has undone since they added the content can still be redone.
    this.history.add(this.snapshot());
    this.lastInput = null;
    const at = this.places.offsetOf(place);
    const { start, end } = this.selection;
    const inserted = new DocumentFragment();
    inserted.append(...content);
    const { length } = outlineOf(inserted);
    this.places.insert(place, () => rangeBetween(this.root, at, at).insertNode(inserted), length);
    const follow = (offset: number) => (offset > at || start === at ? offset + length : offset);
    const selected = rangeBetween(this.root, follow(start), follow(end));
    repairAroundChips(this.root);
    if (document.activeElement !== this.root) {
      this.saved = this.spanOf(selected);
      // The page can still have a selection here, which would count instead. Changing it would take the focus.
      if (this.root.contains(getSelection()?.anchorNode ?? null)) getSelection()?.removeAllRanges();
    } else if (start === end || start === at) this.select(this.spanOf(selected));
    this.onChange('late');
  }

  replaceAll(...content: (string | Node)[]): void {
    this.replace({ start: 0, end: this.outline.length }, ...content);
  }

  /**
   * One undo step: adds lines at the end. Neither the focus nor the caret in a draft moves. But when these lines were in a
   * field that has just gone with the focus, the user writes on behind them as soon as this field gets the focus.
   */
  addLines(text: string): void {
    this.recordStep();
    const isEmpty = this.outline.trim() === '';
    const { start, end } = this.end;
    rangeBetween(this.root, start, end).insertNode(new Text(isEmpty ? text : `\n${text}`));
    repairAroundChips(this.root);
    if (isEmpty || document.activeElement === document.body) this.saved = null;
    if (isEmpty && document.activeElement === this.root) this.select(this.end);
    this.onChange();
  }

  /** Puts content that was stored earlier into the empty field. The focus does not change. */
  fill(stored: readonly unknown[]): void {
    this.root.replaceChildren(...contentOf(stored));
    if (document.activeElement === this.root) this.select(this.end);
    this.onChange();
  }

  /** Puts a text that could not be sent above what was written since. */
  addAbove(content: (string | Node)[]): void {
    const place = this.places.add(0);
    this.insertAt(place, ...content, ...(this.isEmpty ? [] : ['\n']));
    this.places.remove(place);
  }

  /** Resolves when no input method is composing a word here. */
  async wordEnd(): Promise<void> {
    while (this.isComposing) await new Promise((resolve) => setTimeout(resolve, COMPOSITION_CHECK_MS));
  }

  /** Copies what is selected. The chips of the copy and of the field share their files, which are kept from now on. */
  copySelected(): DocumentFragment {
    const { start, end } = this.selection;
    const range = rangeBetween(this.root, start, end);
    for (const chip of this.root.querySelectorAll<HTMLElement>('[data-mention-temp]')) {
      if (range.intersectsNode(chip)) delete chip.dataset.mentionTemp;
    }
    return range.cloneContents();
  }

  /** One undo step: removes chips, each with the no-break space behind it. The focus stays where it is. */
  removeChips(chips: readonly Element[]): void {
    if (chips.length === 0) return;
    this.recordStep();
    for (const chip of chips) {
      const next = chip.nextSibling;
      if (next instanceof Text && next.data.startsWith(NO_BREAK_SPACE)) next.deleteData(0, 1);
      chip.remove();
    }
    repairAroundChips(this.root);
    this.onChange();
  }

  removeSlashes(): void {
    this.removeChips([...this.root.querySelectorAll('[data-mention-kind="slash"]')]);
  }

  /** Removes a chip from the history, so that undo cannot restore a file that no longer exists. */
  forgetChip(chip: Element): void {
    for (const content of this.history.contents()) {
      for (const node of [...content.childNodes]) if (isChip(node) && node.isEqualNode(chip)) node.remove();
    }
  }

  /** Removes the content, also from the history. The focus does not change. */
  discard(): void {
    this.releaseUnshownPreviews(rangeBetween(this.root, 0, this.outline.length).extractContents());
    this.root.replaceChildren();
    this.forgetHistory();
    this.saved = null;
    this.lastInput = null;
    this.onChange();
  }

  private forgetHistory(): void {
    for (const content of this.history.contents()) this.releaseUnshownPreviews(content);
    this.history.clear();
  }

  /** Call before the browser edits the field. Takes over the edits that the browser gets wrong beside a chip. */
  beforeInput(event: InputEvent): void {
    const { inputType, timeStamp } = event;
    // The caret moves inside a composition, which is one step however long it takes.
    if (inputType === 'insertCompositionText') return;
    const { start, end } = this.selection;
    const { outline } = this;
    const own = editBesideChip(event, outline, { start, end });
    if (own) {
      event.preventDefault();
      this.replace(own.span, own.text);
      return;
    }
    const forward = start === end && inputType.endsWith('Forward');
    this.caretAfterDeletion = (length) => (forward ? start : length - (outline.length - end));
    const last = this.lastInput;
    const continues =
      last?.type === inputType && timeStamp - last.time < TYPING_PAUSE_MS && start === end && start === last.caret;
    if (!continues) this.recordStep();
  }

  /** Call after the browser has edited the field. */
  afterInput({ inputType, timeStamp, isComposing }: InputEvent): void {
    this.isComposing = isComposing;
    if (!isComposing) repairAroundChips(this.root);
    if (isDeletion(inputType) && this.caretAfterDeletion) {
      // A deletion that ends at a chip leaves the browser's caret inside it.
      const { outline } = this;
      const caret = this.caretAfterDeletion(outline.length);
      if (outline[caret] === CHIP_CHARACTER || outline[caret] === CARET_STOP) this.select(caretAt(caret));
    }
    this.lastInput = { type: inputType, time: timeStamp, caret: this.selection.end };
    this.onChange('typed');
  }

  afterComposition(): void {
    this.isComposing = false;
    repairAroundChips(this.root);
    // After a cancelled one, the browser may have lost its place beside a chip.
    if (getSelection()?.isCollapsed) this.select(this.selection);
  }

  /** The End key or a click can put the caret inside a chip, where keys do nothing. */
  leaveChip(): void {
    const { isCollapsed, focusNode } = getSelection() ?? {};
    const element = focusNode instanceof Element ? focusNode : focusNode?.parentElement;
    if (isCollapsed && element?.closest('[data-mention-kind]')) this.select(this.selection);
  }

  recordStep(): void {
    this.history.record(this.snapshot());
    this.lastInput = null;
  }

  step(direction: 'undo' | 'redo'): void {
    const target = this.history.step(direction, this.snapshot());
    if (!target) return;
    const before = this.outline;
    const after = outlineOf(target.content);
    this.places.during(
      () => this.root.replaceChildren(target.content),
      (offset) => offsetAfterChange(before, after, offset),
    );
    this.lastInput = null;
    this.select(target.selection);
    this.onChange();
  }

  private onChange(kind: ChangeKind = 'edited'): void {
    for (const listener of this.listeners) listener(kind);
  }

  /** Before the line break that only holds the last line open. */
  private get end(): Span {
    const { outline } = this;
    return caretAt(outline.length - (outline.endsWith('\n') ? 1 : 0));
  }

  private spanOf(range: Range): Span {
    const start = offsetAt(this.root, range.startContainer, range.startOffset);
    return { start, end: range.collapsed ? start : offsetAt(this.root, range.endContainer, range.endOffset) };
  }

  private snapshot(): FieldSnapshot {
    const content = new DocumentFragment();
    for (const node of this.root.childNodes) content.append(node.cloneNode(true));
    content.normalize();
    return { content, selection: this.selection };
  }

  private select({ start, end }: Span): void {
    // A draft that is not shown has no selection in the page.
    if (!this.root.isConnected) {
      this.saved = { start, end };
      return;
    }
    const range = rangeBetween(this.root, start, end);
    this.root.focus({ preventScroll: true });
    getSelection()?.setBaseAndExtent(range.startContainer, range.startOffset, range.endContainer, range.endOffset);
    this.reveal(range, end);
  }

  /** The browser follows the caret only for its own edits. */
  private reveal(range: Range, caret: number): void {
    const { root } = this;
    if (root.scrollHeight <= root.clientHeight) return;
    const line = range.getBoundingClientRect();
    const frame = root.getBoundingClientRect();
    if (caret >= this.end.end) root.scrollTop = root.scrollHeight;
    else if (line.bottom > frame.bottom) root.scrollTop += line.bottom - frame.bottom;
    else if (line.height > 0 && line.top < frame.top) root.scrollTop -= frame.top - line.top;
  }

  private releaseUnshownPreviews(content: DocumentFragment): void {
    const shown = [...this.root.children];
    for (const node of [...content.children]) if (shown.some((chip) => chip.isEqualNode(node))) node.remove();
    releaseChipPreviews(content);
  }
}

const caretAt = (offset: number): Span => ({ start: offset, end: offset });

/** Where an offset lies after one stretch of a text has changed. Within that stretch, it moves to the start of it. */
function offsetAfterChange(before: string, after: string, offset: number): number {
  let same = 0;
  while (same < offset && before[same] === after[same]) same += 1;
  const behind = before.slice(offset);
  return same < offset && after.slice(same).endsWith(behind) ? after.length - behind.length : same;
}
