/*
 * Runs a separate writer program against a board file, to test that accepted changes survive a
 * second writer, kills and a lack of space. prepare creates an empty board and bundles the writer,
 * which prints the id of a change only after the board service has accepted it. The tests then
 * compare the printed ids with those that readBoardFile finds in the file. The writer lies in a
 * second folder, so that a file left behind next to the board can be noticed.
 */
import { spawn, spawnSync } from 'node:child_process';
import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, readdirSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'rolldown';
import { expect, onTestFinished, test } from 'vitest';
import { readBoardFile } from '../../packages/main/browser/boards/board-file.ts';
import { BoardService } from '../../packages/main/browser/boards/board-service.ts';
import { testFolder } from '../../packages/main/core/testing/test-folder.ts';

const KILLS = 100;
const CHANGES_EACH = 150;

/** An empty board, and the program that writes to it. */
async function prepare() {
  const [folder, spare] = [testFolder(), testFolder()];
  const path = join(folder, 'plan.vboard');
  await new BoardService().create({ path, title: 'Plan' });
  const writer = join(spare, 'writer.mjs');
  const input = fileURLToPath(new URL('testing/board-writer.ts', import.meta.url));
  await build({ input, platform: 'node', output: { file: writer } });

  function startWriter(name: string, count: number) {
    const child = spawn(process.execPath, [writer, path, name, `${count}`, '10'], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    onTestFinished(() => void child.kill('SIGKILL'));
    let output = '';
    child.stdout.on('data', (text) => (output += text));
    // The close event comes after the output has ended, so no printed id is missed, even after a
    // kill.
    return { child, accepted: once(child, 'close').then(() => linesOf(output)) };
  }

  /** Fails unless the file is a valid board with one element for each change. */
  async function storedIds() {
    const { revision, canvas } = await readBoardFile(path);
    // A new board has revision 1, and a change adds one to it along with one text, so revision 301
    // goes with 300 elements.
    expect(canvas.document.elements).toHaveLength(revision - 1);
    return canvas.document.elements.map(({ id }) => id);
  }
  return { folder, spare, path, writer, startWriter, storedIds };
}

/**
 * Drops what follows the last line break: an empty string, or an id that a kill has cut off.
 */
const linesOf = (output: string) => output.split('\n').slice(0, -1);

test('while two processes change one board, it is always valid and contains every accepted change', async () => {
  const { startWriter, storedIds } = await prepare();
  let accepted: string[] | undefined;
  const writing = Promise.all(['a', 'b'].map((name) => startWriter(name, CHANGES_EACH).accepted)).then((lists) => {
    accepted = lists.flat();
  });
  // Reads again and again while the writers run, so a half-written file would fail the test.
  while (!accepted) await storedIds();
  await writing;
  expect(accepted).toHaveLength(2 * CHANGES_EACH);
  expect((await storedIds()).sort()).toEqual(accepted.sort());
});

test(`${KILLS} kills at random moments leave a valid board with every accepted change`, async () => {
  const { path, startWriter, storedIds } = await prepare();
  let killsUnderTheLock = 0;
  for (let round = 1; round <= KILLS; round += 1) {
    const before = await storedIds();
    const { child, accepted } = startWriter(`round${round}`, Number.POSITIVE_INFINITY);
    // The first output shows that the writer is at work. The kill follows 0 to 24 ms later,
    // wherever the writer then is.
    child.stdout.once('data', () => setTimeout(() => child.kill('SIGKILL'), randomInt(25)));
    const expected = [...before, ...(await accepted)];
    // The count is infinite, so a writer that ended by itself has failed.
    expect(child.signalCode).toBe('SIGKILL');

    const stored = await storedIds();
    expect(stored.slice(0, expected.length)).toEqual(expected);
    // One change may have been stored without its id being printed.
    expect(stored.length - expected.length).toBeOneOf([0, 1]);
    if (!existsSync(`${path}.lock`)) continue;
    killsUnderTheLock += 1;
    // Removes the lock, so that the next writer need not wait 15 seconds to take it over.
    utimesSync(`${path}.lock`, 0, 0);
  }
  expect(killsUnderTheLock).toBeGreaterThan(0);
});

// The scripts get the folder, an empty folder, and the command of the writer.
const WRITE = '"$2" "$3" "$0/plan.vboard" text 100 8000';
/**
 * The content of the disk is lost with umount, so the result is first copied to the second folder.
 * 100 texts of 8000 characters make 800,000 bytes, far more than the 262,144 of the disk.
 */
const SMALL_DISK = `cp -a "$0" "$1/before" && mount -t tmpfs -o size=256k disk "$0" && cp -a "$1/before/." "$0" &&
  ${WRITE} && cp -a "$0" "$1/after" && umount "$0" && cp -a "$1/after/." "$0"`;
const mayMount = spawnSync('unshare', ['-rm', 'mount', '-t', 'tmpfs', 'disk', '/mnt']).status === 0;

test.for([
  { code: 'ENOSPC', command: 'unshare', words: ['-rm', 'sh', '-c', SMALL_DISK], possible: mayMount },
  { code: 'EFBIG', command: 'sh', words: ['-c', `ulimit -f 256 && exec ${WRITE}`], possible: true },
])('on a full or failing disk, the change fails with $code and only the board remains', async (disk, { skip }) => {
  skip(!disk.possible, 'this machine lets the test mount no disk of its own');
  const { folder, spare, writer, storedIds } = await prepare();
  const run = spawnSync(disk.command, [...disk.words, folder, spare, process.execPath, writer], { encoding: 'utf8' });

  expect([run.status, run.stderr]).toEqual([0, '']);
  expect(run.stdout).toMatch(/^text-0\n/);
  // The writer catches the error and exits with 0, so the failure shows only in its last line.
  expect(linesOf(run.stdout)).toEqual([...(await storedIds()), `failed ${disk.code}`]);
  expect(readdirSync(folder)).toEqual(['plan.vboard']);
});
