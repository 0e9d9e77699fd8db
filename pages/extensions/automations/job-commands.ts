/*
 * Sends the user's job actions to the host through cronClient and turns the replies into toasts. A
 * reply counts as successful when its code is 0. Apart from runJobNow, the commands return the
 * outcome, so that a view knows whether to reload its list or keep its form open.
 */
import type { CronJob } from '@velmor/shared/actions/cron';
import { momentOfOneTimeJob } from '@velmor/shared/one-time-job';
import { i18n } from '../../shell/base/translation.ts';
import { toast } from '../../shell/kit/toast.ts';
import { faultOfJobForm, inputOfJobForm, type JobForm, patchOfJobForm } from '../model/cron/job-form.ts';
import { cronClient } from '../model/cron-client.ts';

// The commands of the views to the scheduler. Each shows its outcome in a toast.

/** Creates a job, or changes the edited one. Resolves to nothing when the form has to stay open. */
export async function saveJob(form: JobForm, edited?: CronJob): Promise<CronJob | undefined> {
  // Faults of the form are found first, without a request to the host.
  const fault = faultOfJobForm(form);
  if (fault) {
    toast.warning(i18n.t(fault));
    return undefined;
  }
  const input = inputOfJobForm(form);
  const check = await cronClient.validateCron(input.cron);
  // Stops only when the host has answered and calls the cron invalid. If the check itself failed,
  // the save goes on and its own reply decides.
  if (check.code === 0 && !check.data?.valid) {
    toast.error(i18n.t('halden.automations.cronInvalid', { error: check.data?.error ?? '' }));
    return undefined;
  }

  const { code, data, msg } = await (edited
    ? cronClient.updateJob(edited, patchOfJobForm(form, edited))
    : cronClient.createJob(form.workspaceId, input));
  // A successful code without a job in the reply counts as a failure too. A job that comes back
  // switched off although the form had it on was still saved, so it is returned, but with a
  // warning in place of the success message.
  const job = code === 0 ? data?.job : undefined;
  if (job && form.enabled && !job.enabled) toast.warning(i18n.t('halden.automations.updatedButOff'));
  else if (job) toast.success(i18n.t(edited ? 'halden.automations.updated' : 'halden.automations.created'));
  else toast.error(msg || i18n.t(edited ? 'halden.automations.updateFailed' : 'halden.automations.createFailed'));
  return job;
}

export async function runJobNow(workspaceId: string, id: string): Promise<void> {
  const { code, data } = await cronClient.runNow(workspaceId, id);
  if (code !== 0) return;
  if (data?.sessionId) toast.success(i18n.t('halden.automations.queuedForRun'));
  else toast.warning(i18n.t('halden.automations.notStarted'));
}

export async function toggleJob(job: CronJob, enabled: boolean): Promise<boolean> {
  // The run time of a one-time job takes precedence over validUntil, which can be later. With a
  // run at 9:00 and validUntil at 9:01, switching on at 9:00:30 is already refused. Switching off
  // is possible at any time, and a job with neither limit is not checked.
  const end = momentOfOneTimeJob(job)?.getTime() ?? job.validUntil;
  if (enabled && end && end <= Date.now()) {
    toast.warning(i18n.t('halden.automations.proposal.unsupported.schedule'));
    return false;
  }
  const { code, msg } = await cronClient.toggleJob(job, enabled);
  if (code !== 0) toast.error(msg || i18n.t('halden.automations.toggleFailed'));
  return code === 0;
}

export async function deleteJob({ workspaceId, id }: CronJob): Promise<boolean> {
  const { code, msg } = await cronClient.deleteJob(workspaceId, id);
  if (code === 0) toast.success(i18n.t('halden.automations.jobDeleted'));
  else toast.error(msg || i18n.t('halden.automations.deleteFailed'));
  return code === 0;
}
