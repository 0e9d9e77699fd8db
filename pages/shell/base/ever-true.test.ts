/*
 * Rerenders one mounted hook with false, true and false again, and checks that the last false no
 * longer changes the result.
 */
import { renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { useEverTrue } from './ever-true.ts';

test('a condition that was true once stays so', () => {
  const { result, rerender } = renderHook(useEverTrue, { initialProps: false });
  // The result is read after each rerender, because the hook's state carries over from one to the
  // next.
  const seen = [false, true, false].map((condition) => {
    rerender(condition);
    return result.current;
  });
  expect(seen).toEqual([false, true, true]);
});
