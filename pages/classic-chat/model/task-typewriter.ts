import type { WorkTaskMessage } from '@velmor/shared/actions/work-task';

export const REVEAL_INTERVAL_MS = 20;

const FRESH_MS = 15_000;

/** A fresh answer appears as if it were typed. */
export function isFreshMessage(message: WorkTaskMessage, isLast: boolean, now = Date.now()): boolean {
  return isLast && message.role === 'assistant' && now - message.timestamp < FRESH_MS;
}

/** The number of visible characters after the next tick. A text that has become shorter is shown completely. */
export function typewriterReveal(shown: number, length: number): number {
  const left = length - shown;
  const step = left > 400 ? 12 : left > 200 ? 8 : left > 80 ? 4 : 1;
  return Math.min(shown + step, length);
}
