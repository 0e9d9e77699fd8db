import type { Span } from './field-content.ts';

const MAX_STEPS = 200;

export interface FieldSnapshot {
  content: DocumentFragment;
  selection: Span;
}

/** Undo and redo of the field. The browser's own history knows nothing of chips that a script inserts or removes. */
export class EditHistory {
  private past: FieldSnapshot[] = [];
  private future: FieldSnapshot[] = [];

  /** Call with the state before an edit. */
  record(snapshot: FieldSnapshot): void {
    this.add(snapshot);
    this.future = [];
  }

  /** Call with the state before a change that comes by itself. It must not take away what the user can redo. */
  add(snapshot: FieldSnapshot): void {
    this.past = [...this.past.slice(1 - MAX_STEPS), snapshot];
  }

  /** Gives the state to go to, if there is one. */
  step(direction: 'undo' | 'redo', current: FieldSnapshot): FieldSnapshot | undefined {
    const [from, to] = direction === 'undo' ? [this.past, this.future] : [this.future, this.past];
    let target = from.pop();
    // A cancelled composition, or Backspace in an empty field, left a step that changes nothing.
    while (target?.content.isEqualNode(current.content)) target = from.pop();
    if (target) to.push(current);
    return target;
  }

  contents(): DocumentFragment[] {
    return [...this.past, ...this.future].map(({ content }) => content);
  }

  clear(): void {
    this.past = [];
    this.future = [];
  }
}
