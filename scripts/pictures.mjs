// Takes pictures of the views of the running program, in both themes, languages and two widths, and prints what is
// wrong with them: node scripts/pictures.mjs --out <folder> [--quick] [name…]
import { join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { chromiumFlags, root, setUp } from './set-up.mjs';

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: { out: { type: 'string' }, quick: { type: 'boolean' } },
});
if (!values.out) {
  console.error('Name a folder for the pictures: --out <folder>');
  process.exit(1);
}

await setUp({ forTests: true });
process.env.VELMOR_CHROMIUM_FLAGS = chromiumFlags();
// Only now: on a fresh clone the set-up has just brought it.
const { runnerImport } = await import('vite');
const { module } = await runnerImport(join(root, 'tests/whole/testing/take-pictures.ts'), {
  root,
  environments: { inline: { resolve: { noExternal: [/^@velmor\//] } } },
});
const { takePictures } = /** @type {typeof import('../tests/whole/testing/take-pictures.ts')} */ (module);
await takePictures({
  folder: resolve(values.out),
  names: positionals,
  quick: values.quick,
  report: console.log,
});
