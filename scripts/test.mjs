// npm test: brings what is missing, checks the code, runs all tests. Further arguments go to the runner.
// The runner builds the program when a chosen test starts it.
import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { chromiumFlags, installPackages, installSystemPackages, root } from './set-up.mjs';

await installPackages();
installSystemPackages(true);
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
