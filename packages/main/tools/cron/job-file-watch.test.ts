/*
 * Drives a `JobFileWatch` with a one-millisecond interval over two real folders and checks which
 * workspace ids it reports after a change on disk. The watch asks for the workspaces once per
 * look, so the test counts those calls and waits on the count.
 */
import { mkdirSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { JobFileWatch } from './job-file-watch.ts';

test('every way to change a job file is noticed, and nothing else', async () => {
  const [a, b] = [testFolder(), testFolder()];
  const jobs = join(a, '.zarn/scheduler/jobs');
  mkdirSync(jobs, { recursive: true });
  const file = join(jobs, 'daily.json');
  const changed: string[] = [];
  let looks = 0;
  const workspaces = () => {
    looks += 1;
    return [a, b].map((path) => ({ id: path, path }));
  };
  const watch = new JobFileWatch(workspaces, (id) => changed.push(id), 1);
  onTestFinished(() => watch.stop());
  watch.start();
  // Waits for two more looks to begin: from 3 it needs 5. Look 3 may have read the folder before
  // the change, and look 4 has surely ended once look 5 begins.
  const nextLook = () =>
    vi.waitUntil(
      (
        (seen) => () =>
          looks > seen + 1
      )(looks),
    );
  await nextLook();
  expect(changed.splice(0)).toEqual([a, b]);

  const changes = {
    create: () => writeFileSync(file, '0 9'),
    edit: () => writeFileSync(file, '0 8 * * *'),
    // As an archive or a copy does that keeps the times.
    'replace by a file with an older time': () => {
      writeFileSync(`${file}.new`, '0 7');
      utimesSync(`${file}.new`, 1, 1);
      renameSync(`${file}.new`, file);
    },
    delete: () => rmSync(file),
  };
  for (const [what, change] of Object.entries(changes)) {
    change();
    await nextLook();
    // A look can fall between two steps of one change and report the id twice, hence the set.
    expect([what, ...new Set(changed.splice(0))]).toEqual([what, a]);
    await nextLook();
    expect(changed).toEqual([]);
  }
});
