/*
 * Calls the logger against a test host and checks the `log:write` messages that reach it: how
 * mixed values become one line, which lines are dropped, and how an error is serialised.
 */
import { expect, test } from 'vitest';
import { installTestHost } from '../testing/test-host.ts';
import { rendererLogger } from './page-logger.ts';

const circular: Record<string, unknown> = {};
// `JSON.stringify` throws on a cycle, so `textOf` falls back to `String(value)`, which gives
// `[object Object]`.
circular.self = circular;

// In the last row `undefined` becomes an empty text, so the joined line is two spaces, trims to
// nothing and is not sent.
test.each<[unknown[], string[]]>([
  [['[Tag]', { a: 1 }, 2], ['[Tag] {"a":1} 2']],
  [['[Tag]', circular], ['[Tag] [object Object]']],
  [[{}], []],
  [[undefined, ' '], []],
])('%j is written as %j', (values, messages) => {
  const host = installTestHost();
  rendererLogger.warn(...values);
  expect(host.got('log:write')).toEqual(
    messages.map((message) => ({ level: 'warn', message, source: 'renderer', category: 'general' })),
  );
});

test('an error is written with its stack, its cause and its own fields', () => {
  const host = installTestHost();
  rendererLogger.error(Object.assign(new TypeError('outer', { cause: new Error('inner') }), { status: 502 }));
  const [line] = host.got('log:write') as [{ message: string }];
  expect(JSON.parse(line.message)).toMatchObject({
    name: 'TypeError',
    message: 'outer',
    stack: expect.stringContaining('page-logger.test.ts'),
    cause: { message: 'inner' },
    status: 502,
  });
});
