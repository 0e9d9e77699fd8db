/*
 * Freezes the server process, sends it a complete request and hangs up, then lets it continue and
 * checks that no session came of that request.
 */
import { once } from 'node:events';
import { connect } from 'node:net';
import { expect, test } from 'vitest';
import { startedServer } from '../testing/server-for-test.ts';

test('does not carry out what a caller has given up while the process was blocked', async () => {
  const server = await startedServer();
  // The system still accepts connections and buffers their bytes for a stopped process, so the
  // request waits there until SIGCONT.
  process.kill(server.pid, 'SIGSTOP');
  const body = JSON.stringify({ title: 'Given up' });
  const headers = { Host: '127.0.0.1', 'Content-Length': body.length, ...server.headers() };
  const lines = Object.entries(headers).map(([name, value]) => `${name}: ${value}`);
  const caller = connect(server.port, '127.0.0.1');
  caller.end([`POST ${server.agent}/session HTTP/1.1`, ...lines, '', body].join('\r\n'));
  await once(caller, 'finish');
  process.kill(server.pid, 'SIGCONT');
  await once(caller.resume(), 'close');

  // Creating this session afterwards also shows that the server still carries out live requests.
  await server.createSession({ title: 'Repeated' });
  const { items } = await server.ok('GET', `${server.managing}/sessions`);
  expect(items.map(({ title }: { title: string }) => title)).toEqual(['Repeated']);
});
