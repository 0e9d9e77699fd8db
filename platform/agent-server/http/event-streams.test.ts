/*
 * Opens two real HTTP streams and checks that a reader which stops reading is cut off while the
 * other goes on undisturbed. Only the interval is faked, so heartbeats come when the test moves
 * the clock, while the sockets run in real time.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { EventHub } from '../events/event-hub.ts';
import { EventReader } from '../testing/event-reader.ts';
import { EventStreams } from './event-streams.ts';

test('a quiet stream gets heartbeats, and a reader that has stopped reading is cut off alone', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const hub = new EventHub();
  const log = { info: vi.fn(), warn: vi.fn(), error: vi.fn() };
  const streams = new EventStreams(hub, log);
  // The path serves as the workspace ID, so the large event below goes to one reader only.
  const server = createServer((request, response) => streams.open(response, request.url)).listen(0, '127.0.0.1');
  onTestFinished(async () => {
    await streams.close();
    server.close();
    vi.useRealTimers();
  });
  await once(server, 'listening');
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const [quiet, stuck] = await Promise.all([
    EventReader.open(`${origin}/quiet`, {}),
    EventReader.open(`${origin}/stuck`, {}),
  ]);

  stuck.response.pause();
  // About 20 MB: less than the burst limit of 80 MiB, but more than the 1 MiB allowed at a
  // heartbeat.
  const payload = { type: 'server.instance.disposed', properties: { directory: 'x'.repeat(20_000_000) } } as const;
  hub.send({ workspaceID: '/stuck', envelope: { payload } });
  // The first heartbeat only marks the reader as lagging; the second cuts it off.
  for (const cutOff of [0, 1]) {
    vi.advanceTimersByTime(10_000);
    await quiet.next('server.heartbeat');
    expect(log.warn).toHaveBeenCalledTimes(cutOff);
  }
  stuck.response.resume();
  await stuck.ended;
  expect(quiet.all.map(({ type }) => type)).toEqual(['server.connected', 'server.heartbeat', 'server.heartbeat']);
});
