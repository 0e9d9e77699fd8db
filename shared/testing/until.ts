import { setTimeout as pause } from 'node:timers/promises';

/** Only ends a wait that hangs: a step of a test takes many times longer on an overloaded machine. */
export const WAIT_LIMIT_MS = 100_000;
const STEP_MS = 20;

/** Asks again and again until there is an answer. `what` names it in the failure. */
export async function until<Value>(
  what: string,
  ask: () => Value | Promise<Value>,
): Promise<Exclude<NonNullable<Value>, false>> {
  const deadline = Date.now() + WAIT_LIMIT_MS;
  for (;;) {
    const answer = await ask();
    if (answer) return answer as Exclude<NonNullable<Value>, false>;
    if (Date.now() > deadline) throw new Error(`Waited in vain for ${what}.`);
    await pause(STEP_MS);
  }
}
