/* Takes back chosen styles. The browser's own undo knows only what was typed. */
import { noteChange, page, restoreStyle, type StyleStep } from './edit-marks.ts';
import { storedElement } from './edited-document.ts';

export function noteTyping(): void {
  page.__velmorBrowserEditSteps ??= [];
  const steps = page.__velmorBrowserEditSteps;
  if (steps.at(-1) !== 'typing') steps.push('typing');
}

export function noteStyle(step: StyleStep): void {
  page.__velmorBrowserEditSteps ??= [];
  const steps = page.__velmorBrowserEditSteps;
  const last = steps.at(-1);
  // The colour picker sends many values while the user is choosing one.
  if (last && last !== 'typing' && last.element === step.element && last.property === step.property) return;
  steps.push(step);
}

/** Gives the element whose style it has taken back, or null when it is the browser's turn. */
export function undoStyle(): Element | null {
  const steps = page.__velmorBrowserEditSteps ?? [];
  if (steps.at(-1) === 'typing' && document.queryCommandEnabled('undo')) return null;
  while (steps.at(-1) === 'typing') steps.pop();
  const step = steps.pop();
  if (!step || step === 'typing') return null;
  const stored = storedElement(step.element);
  if (!stored) return null;
  restoreStyle(step.element, step.shown);
  restoreStyle(stored, step.stored);
  noteChange();
  return step.element;
}
