import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Logger } from '../base/host-logger.ts';
import { ProcessLifecycleCleanup } from './process-lifecycle-cleanup.ts';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

function setUp() {
  const lines: string[] = [];
  const write = (first: unknown) => void lines.push(String(first).replace('[ProcessLifecycle] ', ''));
  const log: Logger = { info: write, warn: write, error: write, debug: write };
  return { cleanup: new ProcessLifecycleCleanup(log), lines };
}

test('a service that hangs and steps that fail do not delay the others', async () => {
  const { cleanup, lines } = setUp();
  const fail = (message: string) => () => {
    throw new Error(message);
  };
  cleanup.addServiceStop('cronScheduler.stop', () => new Promise(() => {}));
  cleanup.addServiceStop('haldenManager.stop', fail('no server'));
  cleanup.addServiceStop('browserAutomationGateway.stop', () => lines.push('gateway stopped'));
  cleanup.addStep('destroying-views', 'taskCompletionNotifier.stop', () => lines.push('notifier stopped'));
  cleanup.addStep('closing-browser', 'browserRuntimeRegistry.destroyAll', fail('no browser'));
  cleanup.setSidecarKiller(() => 2);

  const done = cleanup.run({ onStage: (stage) => lines.push(`stage ${stage}`) });
  await vi.advanceTimersByTimeAsync(5000);
  await done;

  expect(lines).toEqual([
    'cleanup started timeoutMs=5000',
    'stage stopping-services',
    'gateway stopped',
    'haldenManager.stop failed: no server',
    'cronScheduler.stop timed out after 5000ms',
    'stage closing-browser',
    'browserRuntimeRegistry.destroyAll failed: no browser',
    'stage destroying-views',
    'notifier stopped',
    'stage finalizing',
    'sidecar fallback cleanup complete, killed=2',
    'cleanup finished durationMs=5000',
  ]);
});

test('a call during a run joins it, a later one runs again', async () => {
  const { cleanup } = setUp();
  const stop = vi.fn();
  cleanup.addServiceStop('service.stop', stop);
  await Promise.all([cleanup.run(), cleanup.run()]);
  expect(stop).toHaveBeenCalledTimes(1);
  await cleanup.run();
  expect(stop).toHaveBeenCalledTimes(2);
});
