// npm run check: runs every check side by side and prints what each has found, so that one run tells it all.
import { spawn } from 'node:child_process';
import { delimiter, join } from 'node:path';
import { root } from './set-up.mjs';

const CHECKS = [
  'biome check',
  'node scripts/check-imports.mjs',
  'tsc -p .',
  'tsc -p pages',
  'tsc -p tests/session/runtime',
  'knip',
  // Every declared action has its handler, and every text the same placeholders in both languages.
  'vitest run tests/core/host-channel.test.ts pages/shell/catalogues',
];

const env = {
  ...process.env,
  PATH: join(root, 'node_modules/.bin') + delimiter + process.env.PATH,
  // The test runner colours its output even in a file.
  ...(!process.stdout.isTTY && { NO_COLOR: '1' }),
};
const results = await Promise.all(CHECKS.map(run));
const failed = CHECKS.filter((_, index) => !results[index]);
console.log(failed.length === 0 ? 'All checks passed.' : `Failed: ${failed.join(', ')}`);
process.exitCode = failed.length === 0 ? 0 : 1;

/** @param {string} check */
async function run(check) {
  const child = spawn(check, { cwd: root, env, shell: true, stdio: ['ignore', 'pipe', 'pipe'] });
  let output = '';
  for (const stream of [child.stdout, child.stderr]) stream.setEncoding('utf8').on('data', (text) => (output += text));
  const code = await new Promise((resolve) => child.on('close', resolve));
  if (code !== 0) console.error(`\n${check}\n${output.trim()}\n`);
  return code === 0;
}
