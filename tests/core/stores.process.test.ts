import { spawn, spawnSync } from 'node:child_process';
import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'rolldown';
import { expect, onTestFinished, test } from 'vitest';
import { testFolder } from '../../packages/main/core/testing/test-folder.ts';
import { openStores, stores } from '../testing/written-stores.ts';

const KILLS = 100;

/** Stores with some content, and the program that writes to them. */
async function prepare() {
  const [folder, spare] = [testFolder(), testFolder()];
  const opened = openStores(folder);
  for (const store of stores) {
    opened[store].prepare();
    opened[store].write('0 .');
  }
  const writer = join(spare, 'writer.mjs');
  const input = fileURLToPath(new URL('../testing/store-writer.ts', import.meta.url));
  await build({ input, platform: 'node', output: { file: writer } });
  return { folder, spare, writer };
}

/** For each store, the number in its value, which must be complete, and the other value, which must not change. */
function storedNumbers(folder: string): number[] {
  const opened = openStores(folder);
  return stores.map((store) => {
    const [kept, value] = opened[store].read();
    expect([store, kept, /^\d+ x*\.$/.test(value ?? '')]).toEqual([store, 'kept', true]);
    return Number.parseInt(value ?? '', 10);
  });
}

/** For each store, the number of the last completed write; 0 without any. */
function acknowledged(output: string): number[] {
  return stores.map((store) => Number([...output.matchAll(new RegExp(`^${store} (\\d+)\\n`, 'gm'))].at(-1)?.[1] ?? 0));
}

test(`${KILLS} kills at random moments leave every store intact, with all acknowledged writes`, async () => {
  const { folder, writer } = await prepare();
  let killsInsideAWrite = 0;
  for (let round = 1; round <= KILLS; round += 1) {
    const child = spawn(process.execPath, [writer, folder, `${round}0000`], { stdio: ['ignore', 'pipe', 'inherit'] });
    onTestFinished(() => void child.kill('SIGKILL'));
    let output = '';
    child.stdout.on('data', (text) => {
      const wasWriting = output.includes('secrets');
      output += text;
      // The first secret waits until its key has been derived. After that, the program only writes.
      if (!wasWriting && output.includes('secrets')) setTimeout(() => child.kill('SIGKILL'), randomInt(25));
    });
    expect(await once(child, 'close')).toEqual([null, 'SIGKILL']);

    const returned = acknowledged(output);
    // A write may have been completed before its number was printed.
    for (const [index, number] of storedNumbers(folder).entries()) {
      expect(number - (returned[index] ?? 0)).toBeOneOf([0, 1]);
    }
    if (readdirSync(folder).some((name) => name.endsWith('.tmp'))) killsInsideAWrite += 1;
  }
  expect(killsInsideAWrite).toBeGreaterThan(0);
});

// The scripts get the folder, an empty folder, and the command of the writer.
const SMALL_DISK = `cp -a "$0" "$1/before" && mount -t tmpfs -o size=256k disk "$0" && cp -a "$1/before/." "$0" &&
  "$2" "$3" "$0" 1 && cp -a "$0" "$1/after" && umount "$0" && cp -a "$1/after/." "$0"`;
const SIZE_LIMIT = 'ulimit -f 64 && exec "$2" "$3" "$0" 1';
const mayMount = spawnSync('unshare', ['-rm', 'mount', '-t', 'tmpfs', 'disk', '/mnt']).status === 0;

test.for([
  { code: 'ENOSPC', command: 'unshare', words: ['-rm', 'sh', '-c', SMALL_DISK], possible: mayMount },
  { code: 'EFBIG', command: 'sh', words: ['-c', SIZE_LIMIT], possible: true },
])('on a full or failing disk, the write fails with $code and nothing is lost', async (disk, { skip }) => {
  skip(!disk.possible, 'this machine lets the test mount no disk of its own');
  const { folder, spare, writer } = await prepare();
  const run = spawnSync(disk.command, [...disk.words, folder, spare, process.execPath, writer], { encoding: 'utf8' });

  expect([run.status, run.stderr]).toEqual([0, '']);
  for (const store of stores) expect(run.stdout).toContain(`${store} ${disk.code}\n`);
  expect(storedNumbers(folder)).toEqual(acknowledged(run.stdout));
  expect(readdirSync(folder).sort()).toEqual(['.zarn', 'secrets.json', 'settings.json', 'workspaces.json']);
});
