/*
 * Runs the lock against real sockets in throwaway folders. The contenders are several locks inside
 * this one process; only the owner that gets killed is a process of its own. Helpers create
 * folders and locks and register their cleanup, which Vitest runs in reverse order, so locks are
 * released before their folder goes.
 */
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { SingleInstance } from './single-instance.ts';

function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'velmor-lock-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

function lockOf(folder: string, onSecondInstance = vi.fn((_argv: string[]) => true)): SingleInstance {
  const lock = new SingleInstance(folder, onSecondInstance);
  onTestFinished(() => lock.release());
  return lock;
}

test.each([
  ['short', 'data'],
  ['longer than a socket’s may be', 'long'.repeat(50)],
])('the owner of a folder whose path is %s gets the command line of a second start', async (_name, name) => {
  const folder = join(temporaryFolder(), name);
  const onSecondInstance = vi.fn(() => true);
  const first = lockOf(folder, onSecondInstance);
  expect(await first.acquire(['first'])).toBe(true);
  expect(statSync(join(folder, 'instance.sock')).mode & 0o077).toBe(0);

  // An empty argument, a space, a line break and non-ASCII text must all survive the trip through
  // the socket.
  const argv = ['node', '', 'velmor://open?名=a b\n'];
  expect(await lockOf(folder).acquire(argv)).toBe(false);
  expect(onSecondInstance.mock.calls).toEqual([[argv]]);
  first.release();
  expect(readdirSync(folder)).toEqual([]);
});

test('starts during the end of the owner wait for it, and one of them takes its place', async () => {
  const folder = temporaryFolder();
  const onSecondInstance = vi.fn(() => false);
  const first = lockOf(folder, onSecondInstance);
  await first.acquire(['first']);
  const starts = [1, 2].map(() => lockOf(folder).acquire(['start']));
  // Both starts must have reached the owner before it is released; otherwise one could find the
  // folder free and never wait.
  await vi.waitFor(() => expect(onSecondInstance).toHaveBeenCalledTimes(2));
  first.release();
  // Sorted because either may win. The loser hands its arguments to the winner, whose default
  // callback accepts them.
  expect((await Promise.all(starts)).toSorted()).toEqual([false, true]);
});

test('of several starts that find the lock of a killed process, exactly one takes it', async () => {
  const folder = temporaryFolder();
  const die = `net.createServer().listen('instance.sock', () => process.kill(process.pid, 'SIGKILL'))`;
  // SIGKILL leaves the process no chance to remove its socket file.
  spawnSync(process.execPath, ['-e', die], { cwd: folder });
  expect(readdirSync(folder)).toEqual(['instance.sock']);

  const answers = await Promise.all([1, 2, 3, 4].map(() => lockOf(folder).acquire(['start'])));
  expect(answers.filter(Boolean)).toHaveLength(1);
});
