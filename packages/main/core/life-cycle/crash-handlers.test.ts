import { EventEmitter } from 'node:events';
import { expect, test } from 'vitest';
import { hostLogger } from '../base/host-logger.ts';
import { CrashHandlers, isNetworkRecoverableError } from './crash-handlers.ts';

test.for<[event: string, thrown: unknown, box: string | null]>([
  ['uncaughtException', new Error('broken'), '发生了一个意外错误，请重启应用。\n\nbroken'],
  ['uncaughtException', new Error('connect ECONNREFUSED 127.0.0.1:1'), null],
  ['unhandledRejection', new Error('broken'), '发生了一个未处理的异步错误，请重启应用。\n\nbroken'],
  ['unhandledRejection', 'only a text', '发生了一个未处理的异步错误，请重启应用。\n\nonly a text'],
  ['unhandledRejection', new Error('read ETIMEDOUT'), null],
])('%s: %s', ([event, thrown, box]) => {
  const program = new EventEmitter();
  const crashes: unknown[] = [];
  const boxes: string[] = [];
  const logManager = { error: (...entry: unknown[]) => void crashes.push(entry) };
  new CrashHandlers(logManager, hostLogger, { showError: (_title, text) => boxes.push(text) }).install(program);

  program.emit(event, thrown);

  const message = thrown instanceof Error ? thrown.message : thrown;
  expect(crashes).toEqual([['main', 'crash', message, { stack: expect.any(String) }]]);
  expect(boxes).toEqual(box === null ? [] : [box]);
});

test('only errors with a message can be network failures', () => {
  expect([undefined, null, 'ECONNRESET', {}, { message: 'net::ERR_FAILED' }].map(isNetworkRecoverableError)).toEqual([
    false,
    false,
    false,
    false,
    true,
  ]);
});
