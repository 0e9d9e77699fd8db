/*
 * A child process takes the lock and holds it until it is killed, while this process asks for the
 * same name and must get its turn only afterwards.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { oneAtATime } from './one-at-a-time.mjs';

test('work waits for the same work of another process, and no longer than that process lives', async () => {
  const name = `velmor-test-${process.pid}`;
  const module = JSON.stringify(fileURLToPath(new URL('one-at-a-time.mjs', import.meta.url)));
  const script = `import { oneAtATime } from ${module};
    await oneAtATime('${name}', () => { console.log('working'); return new Promise((done) => setTimeout(done, 1e9)); });`;
  const other = spawn(process.execPath, ['--input-type=module', '--eval', script]);
  await once(other.stdout, 'data');

  let ended = false;
  // The flag is read when the work runs, so work that did not wait would give false.
  const own = oneAtATime(name, () => ended);
  await new Promise((resolve) => setTimeout(resolve, 300));
  ended = true;
  other.kill('SIGKILL');

  expect(await own).toBe(true);
});
