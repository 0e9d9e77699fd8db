import { expect, it, onTestFinished, vi } from 'vitest';
import { until } from '../../../../shared/testing/until.ts';
import { testLog } from '../../agent-config/testing/test-host.ts';
import { WorkspaceRegistration } from './workspace-registration.ts';

it('runs the follow-up steps in order after the registration, past one that fails and those that never end', async () => {
  const ran: string[] = [];
  const record =
    (step: string, result: () => Promise<unknown> = async () => {}) =>
    async () => {
      ran.push(step);
      await result();
    };
  const forever = () => new Promise(() => {});
  vi.stubGlobal('fetch', async () => Response.json({ at: ran.push('register') }));
  onTestFinished(() => void vi.unstubAllGlobals());
  const workspaces = [{ id: 'ws_a', name: 'A', path: '/a', workspaceType: 'local', preset: 'science' }];
  const log = testLog();
  const registration = new WorkspaceRegistration({
    service: { ensureWorkspacesFresh: record('refresh') },
    workspaces: () => ({ bootstrap: () => ({ workspaces }) as never }),
    configuration: { bringUpToDate() {} },
    log,
  });
  registration.addEarlyStep(record('early', forever));
  registration.addFollowUps({
    startScheduler: record('scheduler'),
    restoreSharingWorkspaces: record('sharing', forever),
  });
  registration.addFollowUps({
    injectPresets: record('presets', () => Promise.reject(new Error('disk full'))),
    checkAndPrompt: record('upgrade', forever),
  });

  void registration.registerWorkspacesAfterStart({ baseUrl: 'http://server', token: 't', hostToken: 'h' });
  await until('the scheduler', () => ran.includes('scheduler'));
  expect(ran).toEqual(['early', 'register', 'presets', 'upgrade', 'refresh', 'sharing', 'scheduler']);
  expect(log.text).toContain('Preset injection loop failed');
});
