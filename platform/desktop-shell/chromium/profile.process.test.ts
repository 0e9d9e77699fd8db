/*
 * Runs prepareProfile against two real processes that carry a browser's switch, one for the
 * profile's folder and one for a folder whose name only starts the same. Just the first may be
 * killed.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { prepareProfile } from './profile.ts';

/** A process with a browser's command line that has not locked the profile and does not exit. */
async function startingBrowser(folder: string) {
  const script = 'console.log("started"); setInterval(() => {}, 1000)';
  const child = spawn(process.execPath, ['-e', script, '--', `--user-data-dir=${folder}`]);
  onTestFinished(() => void child.kill('SIGKILL'));
  await once(child.stdout, 'data');
  return child;
}

it.runIf(process.platform === 'linux')('ends a leftover browser without a lock, and no other profile’s', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'velmor profile-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [leftover, neighbour] = await Promise.all([startingBrowser(folder), startingBrowser(`${folder}-2`)]);
  // Listens before the call, since the exit can come while prepareProfile still runs.
  const ended = once(leftover, 'exit');

  // Takes about three seconds: the leftover never leaves by itself, so it is killed at the
  // deadline.
  await prepareProfile(folder, {});

  expect(await ended).toEqual([null, 'SIGKILL']);
  expect(neighbour.signalCode).toBeNull();
});
