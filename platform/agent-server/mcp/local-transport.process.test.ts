/*
 * Runs `LocalTransport` on a real child process to check that neither a line that is not JSON nor
 * a throwing handler stops the messages after it.
 */
import { spawn } from 'node:child_process';
import { expect, onTestFinished, test } from 'vitest';
import { until } from '../../../shared/testing/until.ts';
import { LocalTransport } from './local-transport.ts';

test('skips a banner, and reports a failing message handler without losing the next message', async () => {
  const lines = ['Welcome!', '{"jsonrpc":"2.0","method":"first"}', '{"jsonrpc":"2.0","method":"second"}'];
  // `cat` sends back whatever is written to it, so the test itself decides what the server says.
  const child = spawn('cat', { detached: true });
  const transport = new LocalTransport({ child, forget() {} }, (text) => text);
  onTestFinished(() => transport.close());
  const heard: string[] = [];
  transport.onerror = ({ message }) => heard.push(message);
  transport.onmessage = (message) => {
    if ('method' in message && message.method === 'first') throw new Error('handler failed');
    heard.push('second');
  };
  await transport.start();
  child.stdin.write(`${lines.join('\n')}\n`);
  await until('the second message', () => heard.includes('second'));
  // The exact list also shows that the banner was not reported as an error.
  expect(heard).toEqual(['handler failed', 'second']);
});
