/*
 * Measures on a fake clock how long `started` holds up runs when a server's connection never
 * settles, first for a run with a user and one without at the same time, then for a later one.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { McpEntry } from '../configuration/configuration-contract.ts';
import { FolderServers } from './folder-servers.ts';
import type { McpConnection } from './mcp-connection.ts';
import { StartQueue } from './start-queue.ts';

afterEach(() => void vi.useRealTimers());

test('a server that never starts delays only the first of the runs without a user', async () => {
  vi.useFakeTimers();
  const entry: McpEntry = { name: 'silent', source: 'config.global', config: { type: 'local', command: ['silent'] } };
  const servers = new FolderServers('workspace', new StartQueue(1));
  const silent = { entry, state: { is: 'connecting' }, settled: new Promise(() => {}) } as unknown as McpConnection;
  expect(servers.follow([entry], () => silent)).toEqual([]);
  const delayOf = async (isPatient: boolean) => {
    const start = Date.now();
    const started = servers.started(isPatient).then(() => Date.now() - start);
    await vi.runAllTimersAsync();
    return started;
  };
  // Both waits begin before the clock moves, so they share the server's turn: about 8000 ms and
  // 68,000 ms.
  const [user, job] = [delayOf(false), delayOf(true)];
  expect(await user).toBeLessThan(10_000);
  expect(await job).toBeGreaterThan(60_000);
  // Both limits have passed by now, and their promises stay resolved.
  expect(await delayOf(true)).toBe(0);
});
