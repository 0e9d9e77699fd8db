/*
 * Bundles the firing program, runs it again and again on one folder and kills each process at a
 * random moment after its awaited output. A last process then recovers the folder and exits by
 * itself. The printed lines and the JSON records on disk together show whether jobs, fires and run
 * states survived.
 */
import { spawn, spawnSync } from 'node:child_process';
import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'rolldown';
import { expect, onTestFinished, test } from 'vitest';
import { readJson, writeFiles } from '../../agent-config/testing/test-host.ts';
import { testFolder } from '../../core/testing/test-folder.ts';

const KILLS = 100;
/** These rounds are killed right after a scheduled fire, so that the next process starts within the same second. */
const FIRING_ROUND = 10;

test(`${KILLS} kills while jobs fire lose no job, double no fire and leave no run running`, async () => {
  const tick = {
    id: 't',
    slug: 'tick',
    workspaceId: 'a',
    name: 'tick',
    cron: '* * * * * *',
    prompt: 'p',
    enabled: true,
  };
  const folder = writeFiles(testFolder(), { '.zarn/scheduler/jobs/tick.json': tick });
  const program = join(testFolder(), 'program.mjs');
  const input = fileURLToPath(new URL('./testing/firing-program.ts', import.meta.url));
  await build({ input, platform: 'node', output: { file: program } });

  let output = '';
  for (let round = 1; round <= KILLS; round += 1) {
    const child = spawn(process.execPath, [program, folder, `job${round}`]);
    onTestFinished(() => void child.kill('SIGKILL'));
    // Rounds 10, 20 and so on wait for a fire after the creation; the `s` flag lets the pattern
    // cross line breaks.
    const awaited = round % FIRING_ROUND === 0 ? /created.*fired/s : /created/;
    let own = '';
    child.stderr.on('data', (text) => (output += `PROBLEM ${text}`));
    child.stdout.on('data', (text) => {
      // A chunk can end in the middle of a line, so the pattern is tested on all text so far.
      own += text;
      if (awaited.test(own)) setTimeout(() => child.kill('SIGKILL'), randomInt(40));
    });
    // "close" comes after the output streams have ended, so `own` is complete here. The null exit
    // code proves that the kill ended the process.
    expect(await once(child, 'close')).toEqual([null, 'SIGKILL']);
    // On a busy machine a late fire shares its second with the next one of the same process.
    output += [...new Set(own.split('\n'))].join('\n').concat('\n');
  }
  // Without a job name the program starts the scheduler, stops it and ends.
  const last = spawnSync(process.execPath, [program, folder], { encoding: 'utf8' });
  expect([last.status, last.stderr, output.match(/PROBLEM.*/g)]).toEqual([0, '', null]);

  const fires = output.match(/fired \d+/g) ?? [];
  expect(fires.length).toBeGreaterThanOrEqual(KILLS / FIRING_ROUND);
  // A second that appears twice would mean that two processes fired for the same time.
  expect(fires).toEqual([...new Set(fires)]);

  const recordsIn = (name: string) => {
    const path = join(folder, '.zarn/scheduler', name);
    const files = readdirSync(path, { recursive: true, encoding: 'utf8' });
    return files.filter((file) => file.endsWith('.json')).map((file) => readJson(path, file));
  };
  const [jobs, runs] = [recordsIn('jobs'), recordsIn('runs')];
  // One job per round plus "tick" makes 101.
  expect(jobs).toHaveLength(KILLS + 1);
  // Run records carry `status`, job records `lastRunStatus`.
  expect([...jobs, ...runs].filter(({ status, lastRunStatus }) => (status ?? lastRunStatus) === 'running')).toEqual([]);
  expect(runs.map(({ error }) => error)).toContain('程序在任务完成前已退出');
});
