// Takes pictures of the views of the running program, in both themes, languages and two widths, and prints what is
// wrong with them: node scripts/pictures.mjs --out <folder> [--quick] [name…]
import { resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { importTestCode } from './import-test-code.mjs';
import { setUp } from './set-up.mjs';

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: { out: { type: 'string' }, quick: { type: 'boolean' } },
});
if (!values.out) {
  console.error('Name a folder for the pictures: --out <folder>');
  process.exit(1);
}

await setUp({ forTests: true });
const { takePictures } = /** @type {typeof import('../tests/whole/testing/take-pictures.ts')} */ (
  await importTestCode('tests/whole/testing/take-pictures.ts')
);
await takePictures({
  folder: resolve(values.out),
  names: positionals,
  quick: values.quick,
  report: console.log,
});
