/*
 * Holds the program's instance in this process, runs start.mjs as a child, and checks that the
 * child hands over its arguments and ends.
 */
import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { expect, onTestFinished, test, vi } from 'vitest';
import { SingleInstance } from '../platform/desktop-shell/single-instance.ts';

const START = fileURLToPath(new URL('start.mjs', import.meta.url));

test('npm start shows the window of a program that runs already, and builds nothing', async () => {
  const home = mkdtempSync(join(tmpdir(), 'velmor-start-'));
  const onSecondInstance = vi.fn((_argv: string[]) => true);
  const running = new SingleInstance(join(home, 'Velmor'), onSecondInstance);
  onTestFinished(() => {
    running.release();
    rmSync(home, { recursive: true });
  });
  await running.acquire([]);

  const env = { ...process.env, XDG_CONFIG_HOME: home };
  // Must not be a synchronous call: the running instance answers from this process's event loop,
  // which that would block. A non-zero exit code rejects and fails the test.
  const { stdout } = await promisify(execFile)(process.execPath, [START, 'velmor://open'], { env });
  // The exact match also rules out any line printed by an install or build.
  expect(stdout).toBe('Quit Velmor, then run npm start again for the new version\n');
  expect(onSecondInstance.mock.calls).toEqual([[[process.execPath, START, 'velmor://open']]]);
});
