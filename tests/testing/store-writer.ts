import { writeSync } from 'node:fs';
import { openStores, stores } from './written-stores.ts';

// Writes numbered values of growing length into every store, until each has failed once. Prints "<store> <number>"
// after each write, and "<store> <error code>" after a failure.

const MAX_WRITES = 1000;
const GROWTH_BYTES = 1024;

const [folder = '', first] = process.argv.slice(2);
const opened = openStores(folder);
const working = new Set(stores);

for (let count = 0; count < MAX_WRITES && working.size > 0; count += 1) {
  const number = Number(first) + count;
  for (const store of working) {
    try {
      opened[store].write(`${number} ${'x'.repeat(count * GROWTH_BYTES)}.`);
      writeSync(1, `${store} ${number}\n`);
    } catch (error) {
      working.delete(store);
      writeSync(1, `${store} ${error instanceof Error && 'code' in error ? error.code : error}\n`);
    }
  }
}
