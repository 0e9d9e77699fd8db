/*
 * Runs the failure notice against a fake shell that collects notices in an array, so each case
 * compares what the user would have seen. The fake has no windows, since no case clicks a notice.
 */
import type { DesktopShell } from '@velmor/desktop-shell';
import { expect, test } from 'vitest';
import { testLog } from '../../agent-config/testing/test-host.ts';
import { notifyCronFailure, showCronNotice } from './cron-failure-notice.ts';

// The first text is one character over the limit of 140 and loses its last. An empty `bodies`
// demands that nothing was shown, because `toMatchObject` also compares the length of arrays.
test.for([
  { text: '错'.repeat(141), bodies: ['错'.repeat(140)] },
  { text: '', bodies: ['点击查看详情'] },
  { text: '错', inForeground: true, bodies: [] },
  { text: '错', supported: false, bodies: [] },
])('the notice of a failed job, case %$', ({ text, inForeground = false, supported = true, bodies }) => {
  const shown: Parameters<DesktopShell['system']['notify']>[0][] = [];
  const shell = {
    system: { notificationsSupported: () => supported, notify: (notice: (typeof shown)[0]) => void shown.push(notice) },
    windows: { all: () => [] },
  };
  const taskNotifier = { isApplicationInForeground: () => inForeground };
  notifyCronFailure({ shell, taskNotifier, log: testLog() }, { name: '日报' }, text);
  expect(shown).toMatchObject(bodies.map((body) => ({ title: '定时任务失败：日报', body, silent: false })));
  if (inForeground) {
    // A job that was not started leaves no session that the user could see.
    showCronNotice({ shell, log: testLog() }, { name: '日报' }, text);
    expect(shown).toMatchObject([{ body: text }]);
  }
});
