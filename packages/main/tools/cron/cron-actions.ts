/*
 * Connects the `cron:` requests of the channel to the scheduler, the templates and the expression
 * check. Params arrive untyped, so the helpers at the end first turn them into a workspace id or a
 * pair of workspace and job id, and refuse a request that lacks one before the scheduler is
 * called. Requests that need the scheduler are registered through `serve`, each with its own
 * failure text. Those for templates and expressions need no scheduler, so they go straight to the
 * dispatcher and wrap their own results.
 */
import type { CronJobInput } from '@velmor/shared/actions/cron';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import type { Logger } from '../../core/base/host-logger.ts';
import { trimmedText } from '../../core/base/json-texts.ts';
import type { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import { Refusal, success } from '../../core/channel/action-results.ts';
import { serving } from '../../core/channel/request-handlers.ts';
import { validateCronExpression } from './cron-expression.ts';
import type { CronScheduler } from './cron-scheduler.ts';
import { cronTemplates, findCronTemplate, renderCronTemplate } from './cron-templates.ts';

/**
 * The scheduler comes as a function that is called anew for each request, so registering the
 * actions does not require one yet.
 */
export function registerCronActions(
  actions: ActionDispatcher,
  getCronScheduler: () => CronScheduler,
  log: Logger,
): void {
  const serve = serving(actions, 'CronBridge', log);

  serve('cron:listJobs', 'listJobs failed', async (params) => ({
    items: await getCronScheduler().listJobs(workspaceOf(params)),
  }));
  serve('cron:createJob', 'createJob failed', async (params) => {
    const workspaceId = workspaceOf(params);
    if (!isRecord(params.input)) throw new Refusal('input 不能为空');
    // The scheduler checks the fields.
    return { job: await getCronScheduler().createJob(workspaceId, params.input as unknown as CronJobInput) };
  });
  serve('cron:updateJob', 'updateJob failed', async (params) => ({
    job: await getCronScheduler().updateJob(...addressOf(params), fieldsOf(params.patch), shownPromptOf(params)),
  }));
  serve('cron:deleteJob', 'deleteJob failed', async (params) => {
    await getCronScheduler().deleteJob(...addressOf(params));
    return { ok: true };
  });
  // A missing `enabled` counts as false, so such a request switches the job off.
  serve('cron:toggleJob', 'toggleJob failed', async (params) => ({
    job: await getCronScheduler().toggleJob(...addressOf(params), Boolean(params.enabled), shownPromptOf(params)),
  }));
  serve('cron:runNow', 'runNow failed', async (params) => ({
    sessionId: await getCronScheduler().runNow(...addressOf(params)),
  }));
  // A limit of another type, such as the text "5", is dropped and not converted.
  serve('cron:listRuns', 'listRuns failed', async (params) => ({
    items: await getCronScheduler().listRuns(
      ...addressOf(params),
      typeof params.limit === 'number' ? params.limit : undefined,
    ),
  }));

  actions.on('cron:listTemplates', () => success({ items: cronTemplates }));
  actions.on('cron:validateCron', (params) => success(validateCronExpression(trimmedText(fieldsOf(params).expr))));
  // An unknown template is answered with a returned 404 result, where the helpers below throw a
  // `Refusal`.
  actions.on('cron:previewTemplate', (params) => {
    const { templateId, fields } = fieldsOf(params);
    const template = findCronTemplate(trimmedText(templateId));
    if (!template) return { code: 404, data: null, msg: '模板不存在' };
    return success({ template, ...renderCronTemplate(template, fieldsOf(fields)) });
  });
}

function workspaceOf(params: unknown): string {
  const workspaceId = trimmedText(fieldsOf(params).workspaceId);
  if (!workspaceId) throw new Refusal('workspaceId 不能为空');
  return workspaceId;
}

/**
 * Keeps an empty prompt that was shown ('') apart from no shown prompt (undefined).
 */
function shownPromptOf({ shownPrompt }: { shownPrompt?: unknown }): string | undefined {
  return typeof shownPrompt === 'string' ? shownPrompt : undefined;
}

/**
 * Callers spread the pair into the scheduler's leading arguments, so the workspace must stay first
 * and the job's id second.
 */
function addressOf(params: unknown): [workspaceId: string, id: string] {
  const { workspaceId, id } = fieldsOf(params);
  if (!trimmedText(workspaceId) || !trimmedText(id)) throw new Refusal('workspaceId/id 不能为空');
  return [String(workspaceId), String(id)];
}
