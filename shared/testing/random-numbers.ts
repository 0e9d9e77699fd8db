/** Whole numbers below a limit. The same seed gives the same sequence, so that a failure can be repeated. */
export function randomNumbers(seed: number): (limit: number) => number {
  let state = seed * 7919;
  return (limit) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % limit;
  };
}
