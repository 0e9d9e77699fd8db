/*
 * Connects the job scheduler to the rest of the host: the cron actions, the start of the agent
 * server, the list of workspaces and the stop of services. These reach it through one getter,
 * which builds it on first use, so they share its state. A file watch runs beside it and has it
 * reload a workspace whose job files were changed on disk.
 */
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { AgentConfigServices } from '../../agent-config/register.ts';
import type { AgentServerServices } from '../../agent-server/register.ts';
import { SessionApiClient } from '../../agent-server/sessions/session-api-client.ts';
import type { CoreServices } from '../../core/register.ts';
import { ConsentFile } from './consent-file.ts';
import { registerCronActions } from './cron-actions.ts';
import { notifyCronFailure, showCronNotice } from './cron-failure-notice.ts';
import { CronScheduler } from './cron-scheduler.ts';
import { JobFileWatch } from './job-file-watch.ts';

/** Builds the scheduler, which starts with the agent server and follows the list of workspaces. */
export function registerCron(
  { shell, actions, ready, cleanup, pages, settings, taskNotifier, log }: CoreServices,
  { workspaces, userManager }: AgentConfigServices,
  { service, registration }: AgentServerServices,
): void {
  let scheduler: CronScheduler | undefined;
  /** The only scheduler of the process. */
  const getCronScheduler = () => {
    scheduler ??= new CronScheduler({
      service,
      sessions: new SessionApiClient(service, settings),
      // Looked up at the time of the call, so a removed workspace counts as unlisted without any
      // message to the scheduler.
      isListed: (id) => workspaces().getWorkspace(id) !== undefined,
      isSignedOut() {
        // The server goes on after the end of a cloud session, and so do its jobs.
        const user = userManager.getCurrentUser().data;
        // All three conditions must hold. A visitor whose session has expired is therefore not
        // signed out here, and neither is anyone while the server runs.
        return !service.isRunning() && user?.isVisitor === true && !user.sessionExpired;
      },
      consentStore: new ConsentFile(join(shell.paths.userData, 'job-consents.json'), log),
      pages,
      notifyFailure: (job, text) => notifyCronFailure({ shell, taskNotifier, log }, job, text),
      notifySkip: (job, text) => showCronNotice({ shell, log }, job, text),
      pause: sleep,
      // Node gives seconds, so 2.5 becomes 2500 milliseconds.
      uptime: () => process.uptime() * 1000,
      log,
    });
    return scheduler;
  };
  registerCronActions(actions, getCronScheduler, log);
  const watch = new JobFileWatch(
    () => workspaces().listWorkspaces(),
    (workspaceId) => void getCronScheduler().reloadJobs(workspaceId),
  );
  const startScheduler = () => {
    log.info('[CronBridge] 启动定时任务调度器');
    // A repeated start is harmless for the watch, which keeps the timer it has. Its first look
    // reports every listed workspace, as it has nothing to compare with.
    watch.start();
    return getCronScheduler()
      .start()
      .catch((error) => {
        log.error('[CronBridge] scheduler.start failed:', error);
        // Thrown again after logging, so that whoever runs the step also learns of the failure.
        throw error;
      });
  };
  registration.addEarlyStep(startScheduler);
  registration.addFollowUps({ startScheduler });
  ready.add('workspaces', () =>
    workspaces().addListListener({
      onAdded: ({ id, path }) => getCronScheduler().addWorkspace(id, path),
      onRemoved: (id) => getCronScheduler().unregisterWorkspace(id),
    }),
  );
  cleanup.addServiceStop('cronScheduler.stop', () => {
    // Stopped first, so that no later look asks a stopped scheduler to reload. A stopped watch
    // cannot be started again.
    watch.stop();
    getCronScheduler().stop();
  });
}
