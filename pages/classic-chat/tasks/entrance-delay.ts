import type { CSSProperties } from 'react';

const FIRST_DELAY_S = 0.1;
const STEP_S = 0.05;
/** The entries after this one appear together, so that the user need not wait for the end of a long list. */
const MAX_STEPS = 8;

/** The delays with which the entries of a list appear one after another. */
export function entranceDelay(index: number): CSSProperties {
  return { transitionDelay: `${FIRST_DELAY_S + Math.min(index, MAX_STEPS) * STEP_S}s` };
}
