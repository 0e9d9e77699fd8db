import { setTimeout as pause } from 'node:timers/promises';

/**
 * The limit of a wait in a test. It only ends a wait that hangs: a step takes many times longer on an overloaded
 * machine. `VELMOR_TEST_WAIT` gives the waits fewer seconds while a test is written.
 */
export function waitLimit(ms: number): number {
  const seconds = Number(process.env.VELMOR_TEST_WAIT);
  return seconds > 0 ? seconds * 1000 : ms;
}

/** The limit while the program starts, which `VELMOR_TEST_WAIT` leaves as it is. */
export const START_LIMIT_MS = 100_000;
export const WAIT_LIMIT_MS = waitLimit(START_LIMIT_MS);
const STEP_MS = 20;

/** Asks again and again until there is an answer. `what` names it in the failure. */
export async function until<Value>(
  what: string,
  ask: () => Value | Promise<Value>,
  limitMs = WAIT_LIMIT_MS,
): Promise<Exclude<NonNullable<Value>, false>> {
  const deadline = Date.now() + limitMs;
  for (;;) {
    const answer = await ask();
    if (answer) return answer as Exclude<NonNullable<Value>, false>;
    if (Date.now() > deadline) throw new Error(`Waited in vain for ${what}.`);
    await pause(STEP_MS);
  }
}
