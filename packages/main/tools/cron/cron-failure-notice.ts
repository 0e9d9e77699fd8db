/*
 * Shows a desktop notice for a failed job and brings a window forward when it is clicked.
 * `notifyCronFailure` adds the foreground check and hands over to `showCronNotice`, which callers
 * use directly when the notice must appear in any case.
 */
import type { DesktopShell } from '@velmor/desktop-shell';
import type { Logger } from '../../core/base/host-logger.ts';
import type { TaskNotifier } from '../../core/windows/task-notifier.ts';

const MAX_BODY_LENGTH = 140;

export interface NoticeNeeds {
  shell: {
    system: Pick<DesktopShell['system'], 'notificationsSupported' | 'notify'>;
    windows: Pick<DesktopShell['windows'], 'all'>;
  };
  taskNotifier: Pick<TaskNotifier, 'isApplicationInForeground'>;
  log: Logger;
}

/** Notifies a user who works in another program that a run has failed. In this one, its session is in sight. */
export function notifyCronFailure(needs: NoticeNeeds, job: { name: string }, text: string): void {
  if (!needs.taskNotifier.isApplicationInForeground()) showCronNotice(needs, job, text);
}

export function showCronNotice(
  { shell, log }: Pick<NoticeNeeds, 'shell' | 'log'>,
  job: { name: string },
  text: string,
): void {
  // An error while showing the notice is only logged, so the caller can carry on.
  try {
    if (!shell.system.notificationsSupported()) return;
    shell.system.notify({
      title: `定时任务失败：${job.name}`,
      body: text.slice(0, MAX_BODY_LENGTH) || '点击查看详情',
      silent: false,
      onClick() {
        // Windows are looked up at the click, since those open when the notice appeared may be
        // gone by then.
        const window = shell.windows.all().find((each) => !each.isDestroyed());
        if (window?.isMinimized()) window.restore();
        window?.show();
        window?.focus();
      },
    });
  } catch (error) {
    log.warn('[cron/notify] failed to show notification:', error);
  }
}
