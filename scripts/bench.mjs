// npm run bench: runs every "*.bench.ts" and prints its figures. Further arguments choose files by their path.
import { execFileSync } from 'node:child_process';
import { importTestCode } from './import-test-code.mjs';
import { root, setUp } from './set-up.mjs';

await setUp({ forTests: true });

const wanted = process.argv.slice(2);
const files = execFileSync('git', ['ls-files', '-co', '--exclude-standard', '*.bench.ts'], {
  cwd: root,
  encoding: 'utf8',
})
  .split('\n')
  .filter((file) => file !== '' && (wanted.length === 0 || wanted.some((text) => file.includes(text))));

// One after another: a figure taken beside another measurement would measure that one too.
for (const file of files) {
  const { title, measure } = /** @type {import('./figure.ts').Bench} */ (await importTestCode(file));
  console.log(`\n${title}`);
  for await (const figure of measure()) console.log(lineOf(figure));
}

/** @param {import('./figure.ts').Figure} figure */
function lineOf({ name, result, detail, goal }) {
  const verdict = goal ? `${goal.met ? 'meets' : 'MISSES'} ${goal.text}` : '';
  return `  ${name.padEnd(52)} ${result.padStart(10)}  ${verdict.padEnd(24)} ${detail}`;
}
