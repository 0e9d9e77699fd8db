// npm test: brings what is missing, checks the code, builds it and runs all tests. Further arguments go to the runner.
import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { chromiumFlags, root, setUp } from './set-up.mjs';

await setUp({ forTests: true });
const selection = process.argv.slice(2);
if (selection.length === 0) step('npm', ['run', '--silent', 'check']);
step(join(root, 'node_modules/.bin/vitest'), ['run', ...selection]);

/** @param {string} command @param {string[]} parameters */
function step(command, parameters) {
  const { status } = spawnSync(command, parameters, {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, VELMOR_CHROMIUM_FLAGS: chromiumFlags() },
  });
  if (status !== 0) process.exit(status ?? 1);
}
