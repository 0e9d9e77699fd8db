/** What a file named "*.bench.ts" exports. */
export interface Bench {
  title: string;
  measure(): AsyncIterable<Figure>;
}

/** One line of `npm run bench`. Times of different runs do not compare, so a figure sets two of one run side by side. */
export interface Figure {
  name: string;
  result: string;
  /** The measurements behind the result. */
  detail: string;
  goal?: { text: string; met: boolean };
}

export interface Pair {
  ours: number;
  bare: number;
  unit: string;
}

/** How many times the bare thing ours takes. */
export function ratio(name: string, pair: Pair, goal?: { atMost: number } | { atLeast: number }): Figure {
  const value = pair.ours / pair.bare;
  const figure = { name, result: `${value.toFixed(2)} ×`, detail: detailOf(pair) };
  if (!goal) return figure;
  return 'atMost' in goal
    ? { ...figure, goal: { text: `at most ${goal.atMost}`, met: value <= goal.atMost } }
    : { ...figure, goal: { text: `at least ${goal.atLeast}`, met: value >= goal.atLeast } };
}

/** How much ours adds to the bare thing. */
export function surplus(name: string, pair: Pair, atMost: number): Figure {
  const value = pair.ours - pair.bare;
  return {
    name,
    result: `${value >= 0 ? '+' : ''}${rounded(value)} ${pair.unit}`,
    detail: detailOf(pair),
    goal: { text: `at most ${atMost} ${pair.unit}`, met: value <= atMost },
  };
}

export function median(samples: readonly number[]): number {
  return percentile(samples, 50);
}

export function percentile(samples: readonly number[], percent: number): number {
  const sample = samples.toSorted((a, b) => a - b)[Math.ceil((samples.length * percent) / 100) - 1];
  if (sample === undefined) throw new Error('Nothing was measured.');
  return sample;
}

function detailOf({ ours, bare, unit }: Pair): string {
  return `${rounded(ours)} against ${rounded(bare)} ${unit}`;
}

function rounded(value: number): string {
  return value.toFixed(Math.abs(value) < 10 ? 2 : 0);
}
