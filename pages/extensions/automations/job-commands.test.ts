/*
 * Checks, against a simulated host, which toasts the job commands show and which requests they
 * send when a job's state is not what the user expects.
 */
import type { CronJob } from '@velmor/shared/actions/cron';
import { expect, test } from 'vitest';
import { installTestHost, success, toasts } from '../../shell/testing/test-host.ts';
import { fillJobForm } from '../model/cron/job-form.ts';
import { saveJob, toggleJob } from './job-commands.ts';

test('whoever saves a job that another program has switched off meanwhile learns that it is off', async () => {
  // Enabled in the form, but the simulated update returns it switched off. The save itself
  // succeeds, so the warning must be the only toast.
  const job = { id: 'j', workspaceId: 'a', name: 'a', prompt: 'b', cron: '0 9 * * *', enabled: true } as CronJob;
  installTestHost({
    'cron:validateCron': () => success({ valid: true }),
    'cron:updateJob': () => success({ job: { ...job, enabled: false } }),
  });
  await saveJob({ ...fillJobForm(job, 'a'), name: 'c' }, job);
  expect(toasts()).toEqual([expect.stringContaining('请查看后再启用')]);
});

test('a one-time job that is over is not switched on, since it could not run', async () => {
  const host = installTestHost({ 'cron:toggleJob': () => success() });
  // The cron has no year, so validUntil, one minute after the run, ties it to 2026. The moment has
  // to be in the past when the test runs.
  const moment = new Date(2026, 0, 30, 9);
  const job = { id: 'j', workspaceId: 'a', cron: '0 9 30 1 *', validUntil: moment.getTime() + 60_000 } as CronJob;
  expect([await toggleJob(job, true), await toggleJob(job, false)]).toEqual([false, true]);
  expect(toasts()).toEqual([expect.stringContaining('请重新设置')]);
  // Only switching off reached the host. The refusal happens before any request.
  expect(host.got('cron:toggleJob')).toMatchObject([{ enabled: false }]);
});
