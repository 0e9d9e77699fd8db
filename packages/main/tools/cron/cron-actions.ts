import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import type { Logger } from '../../core/base/host-logger.ts';
import { trimmedText } from '../../core/base/json-texts.ts';
import type { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import { Refusal, resultOf, success } from '../../core/channel/action-results.ts';
import { validateCronExpression } from './cron-expression.ts';
import type { CronScheduler } from './cron-scheduler.ts';
import { cronTemplates, findCronTemplate, renderCronTemplate } from './cron-templates.ts';

export function registerCronActions(
  actions: ActionDispatcher,
  getCronScheduler: () => CronScheduler,
  log: Logger,
): void {
  const answer = <Data>(operation: string, run: () => Promise<Data>) =>
    resultOf(run, `${operation} failed`, (error) => log.error(`[CronBridge] ${operation} error:`, error));

  actions.on('cron:listJobs', (params) =>
    answer('listJobs', async () => ({ items: await getCronScheduler().listJobs(workspaceOf(params)) })),
  );
  actions.on('cron:createJob', (params) =>
    answer('createJob', async () => {
      const workspaceId = workspaceOf(params);
      if (!isRecord(params.input)) throw new Refusal('input 不能为空');
      return { job: await getCronScheduler().createJob(workspaceId, params.input) };
    }),
  );
  actions.on('cron:updateJob', (params) =>
    answer('updateJob', async () => ({
      job: await getCronScheduler().updateJob(...addressOf(params), fieldsOf(params.patch)),
    })),
  );
  actions.on('cron:deleteJob', (params) =>
    answer('deleteJob', async () => {
      await getCronScheduler().deleteJob(...addressOf(params));
      return { ok: true };
    }),
  );
  actions.on('cron:toggleJob', (params) =>
    answer('toggleJob', async () => ({
      job: await getCronScheduler().toggleJob(...addressOf(params), Boolean(params.enabled)),
    })),
  );
  actions.on('cron:runNow', (params) =>
    answer('runNow', async () => ({ sessionId: await getCronScheduler().runNow(...addressOf(params)) })),
  );
  actions.on('cron:listRuns', (params) =>
    answer('listRuns', async () => ({
      items: await getCronScheduler().listRuns(...addressOf(params), params.limit ?? undefined),
    })),
  );

  actions.on('cron:listTemplates', () => success({ items: cronTemplates }));
  actions.on('cron:validateCron', (params) => success(validateCronExpression(trimmedText(fieldsOf(params).expr))));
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

function addressOf(params: unknown): [workspaceId: string, id: string] {
  const { workspaceId, id } = fieldsOf(params);
  if (!trimmedText(workspaceId) || !trimmedText(id)) throw new Refusal('workspaceId/id 不能为空');
  return [String(workspaceId), String(id)];
}
