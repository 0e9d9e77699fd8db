/*
 * Runs the recovery against a real child process, a shell script that takes the place of the agent
 * program. What the script prints to stderr and how it exits decide the diagnosis, so a test
 * steers the recovery through its script. The repair, pending files and messages are the real
 * classes; the broadcast to the pages, the two resets and the template are stubs. Tests answer a
 * question by passing the broadcast's `requestId` back to `messages`.
 */
import { chmodSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { testLog, writeFiles } from '../testing/test-host.ts';
import { runZarnDebugConfig } from './config-check.ts';
import { ConfigRecovery, type FixOptions } from './config-recovery.ts';
import { ConfigRepair } from './config-repair.ts';
import { PendingEntryFiles } from './pending-config-entries.ts';
import { RecoveryMessages } from './recovery-messages.ts';

/**
 * `$PWD` is the workspace that the check passes on, so the printed path matches the one the parser
 * searches for. A syntax error yields no automatic fix, which leads straight to the question.
 */
const SYNTAX_ERROR = 'echo "Config file at $PWD/.zarn/zarn.jsonc is not valid JSON" >&2; exit 1';

/** @param script Replaces the agent program. */
function setUp(script: string) {
  // Only timeouts are faked: the child process runs in real time, while a limit passes only when a
  // test advances the clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const workspace = writeFiles(testFolder(), { zarn: `#!/bin/sh\n${script}` });
  const target = { zarnBin: join(workspace, 'zarn'), workspace, env: { PATH: process.env.PATH ?? '' } };
  chmodSync(target.zarnBin, 0o755);
  const log = testLog();
  const pages = { broadcastToWindows: vi.fn() };
  // Settles at the first broadcast. A test that sets its own implementation replaces this one and
  // must not await `asked`.
  const asked = new Promise((resolve) => pages.broadcastToWindows.mockImplementation(resolve));
  const messages = new RecoveryMessages(pages, log);
  const recovery = new ConfigRecovery({
    configDir: testFolder(),
    repair: new ConfigRepair({ buildConfig: () => null }, new PendingEntryFiles(log), log),
    messages,
    configuration: { resetGlobalConfig: () => false, resetWorkspaceConfig: () => false },
    log,
  });
  return { target, recovery, messages, pages, asked };
}

// Stderr text counts even with exit code 0. The healthy case also gives false, because no repair
// has happened since the call.
test.each([
  ['echo healthy', null, false],
  ['echo Warning >&2', 'Warning\n', false],
  ['exit 3', 'zarn debug config exited with code 3', false],
])('the check %j returns %j without a question to the user', async (script, output, usable) => {
  const { target, recovery, pages } = setUp(script);
  expect([await runZarnDebugConfig(target), await recovery.autoFixAndContinue(target)]).toEqual([output, usable]);
  expect(pages.broadcastToWindows).not.toHaveBeenCalled();
});

test('a check that hangs or cannot start is reported', async () => {
  // With `exec` the sleep replaces the shell, so the kill reaches it directly.
  const { target } = setUp('exec sleep 600');
  const hanging = runZarnDebugConfig(target);
  vi.advanceTimersByTime(10_000);
  expect(await hanging).toBe('zarn debug config timed out after 10s');
  expect(await runZarnDebugConfig({ ...target, zarnBin: '/missing' })).toMatch(/^failed to spawn .*ENOENT/);
});

test.each<[string, (start: AbortController) => unknown]>([
  ['after five minutes', () => vi.advanceTimersByTime(300_000)],
  ['with its start', (start) => start.abort()],
])('an unanswered question ends %s', async (_, end) => {
  const { target, recovery, pages, asked } = setUp(SYNTAX_ERROR);
  const start = new AbortController();
  // The controller itself serves as the options, since it has a `signal`.
  const usable = recovery.autoFixAndContinue(target, start);
  // Advancing the clock before the question is out would trip the check's own ten-second limit
  // instead.
  await asked;
  expect(recovery.isRepairing(target.workspace)).toBe(true);
  end(start);
  expect([await usable, recovery.isRepairing(target.workspace)]).toEqual([false, false]);
  expect([pages.broadcastToWindows.mock.calls.length, vi.getTimerCount()]).toEqual([1, 0]);
});

test('a refused question is only repeated for a changed file, or when the user asks for the repair', async () => {
  const { target, recovery, messages, pages } = setUp(SYNTAX_ERROR);
  pages.broadcastToWindows.mockImplementation((_, { requestId }) =>
    messages.resolveRecoveryRequest(requestId, 'cancel'),
  );
  const questions = async (options: FixOptions) => {
    pages.broadcastToWindows.mockClear();
    await recovery.autoFixAndContinue(target, options);
    return pages.broadcastToWindows.mock.calls.length;
  };
  writeFiles(target.workspace, { '.zarn/zarn.jsonc': '{' });
  const mayRepeat = () => false;
  // A withdrawn question is no refusal.
  expect(await questions({ mayRepeat, signal: AbortSignal.abort() })).toBe(0);
  // The first refusal stores the file's version, the second call finds it unchanged, and the third
  // has no `mayRepeat` to hold it back.
  expect([await questions({ mayRepeat }), await questions({ mayRepeat }), await questions({})]).toEqual([1, 0, 1]);
  // The longer text changes the size, so the version differs even if both writes share a
  // modification time.
  writeFiles(target.workspace, { '.zarn/zarn.jsonc': '{ "a"' });
  expect(await questions({ mayRepeat })).toBe(1);
});

test('a file that was mended by hand at the last question can be used', async () => {
  const { target, recovery, messages, pages } = setUp(`[ -e mended ] || { ${SYNTAX_ERROR}; }`);
  pages.broadcastToWindows.mockImplementation((_, { requestId, attempt }) => {
    // A retry changes nothing itself; the check that follows the second and last answer finds the
    // file mended.
    if (attempt === 2) writeFiles(target.workspace, { mended: '' });
    messages.resolveRecoveryRequest(requestId, 'retry');
  });
  expect(await recovery.autoFixAndContinue(target)).toBe(true);
  expect(pages.broadcastToWindows).toHaveBeenCalledTimes(2);
});

test('two starts that fail on one file are both repeated after its repair', async () => {
  const { target, recovery, messages, pages, asked } = setUp(`[ -e mended ] || { ${SYNTAX_ERROR}; }`);
  // Both calls note a repair count of 0 before either runs. The first raises it to 1, so the
  // second, finding a healthy file, still returns true.
  const both = Promise.all([recovery.autoFixAndContinue(target), recovery.autoFixAndContinue(target)]);
  await asked;
  writeFiles(target.workspace, { mended: '' });
  messages.resolveRecoveryRequest(pages.broadcastToWindows.mock.calls[0]?.[1].requestId, 'retry');
  expect(await both).toEqual([true, true]);
});
