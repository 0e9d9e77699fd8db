/*
 * Drives the coordinator with a mock page to pin down how operations queue, time out and get
 * cancelled, how leases expire and change hands, and how a page session treats hanging commands,
 * stale references and long records. Tests get a claimed tab from `heldTab` and send work through
 * its `run`, which turns a failure into a plain payload, so results and errors are compared the
 * same way. The clock is fake and moves when a test advances it, so the order of starting work and
 * advancing time decides what is queued, running or expired.
 */
import { fieldsOf } from '@velmor/shared/is-record';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { frameTree, testView } from '../testing/test-view.ts';
import { BrowserAutomationCoordinator } from './automation-coordinator.ts';
import { toBrowserErrorPayload } from './automation-errors.ts';
import type { BrowserPageSession } from './page-session.ts';
import { tabKeyOf } from './tab-key.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * Stays pending, so an operation made of it can end just by a refusal, a time-out, a cancellation
 * or the loss of its tab.
 */
const never = () => new Promise<never>(() => {});

/**
 * Makes a new page per call. With the coordinator of an earlier call it claims a second tab beside
 * the first, or the same tab again once its lease is gone.
 */
function heldTab(coordinator = new BrowserAutomationCoordinator(), tabId = 'tab') {
  const page = testView();
  const lease = coordinator.claim('rt', tabId, 'client', page);
  /** Gives the result, or the failure as a client sees it. */
  const run = (
    operation: (session: BrowserPageSession, signal: AbortSignal) => Promise<unknown>,
    { timeoutMs = 8000, externalSignal = undefined as AbortSignal | undefined } = {},
  ) => coordinator.run({ lease, webContents: page, timeoutMs, externalSignal, operation }).catch(toBrowserErrorPayload);
  return { coordinator, page, lease, run };
}

/**
 * Takes no notice of the abort signal, so the work runs to its end and calls `then` even after its
 * caller has been told of a time-out.
 */
const lasting =
  (ms: number, then: () => unknown = () => 'done') =>
  async () => {
    await new Promise((resolve) => setTimeout(resolve, ms));
    return then();
  };

test('a tab runs one operation at a time, also past its time-out, while another tab goes ahead', async () => {
  const { coordinator, run } = heldTab();
  const ended: string[] = [];
  const cancel = new AbortController();
  const slow = run(
    lasting(5000, () => ended.push('slow')),
    { timeoutMs: 1000 },
  );
  // Queued behind `slow` and aborted before its turn, so its text must not appear in `ended`.
  const cancelled = run(async () => ended.push('cancelled'), { externalSignal: cancel.signal });
  void run(async () => ended.push('next'));
  // Awaited without moving the clock, which would hang if this tab had to wait for `slow`.
  await heldTab(coordinator, 'other').run(async () => ended.push('other tab'));
  cancel.abort();

  // At 1000 ms the caller of `slow` has its time-out, but the work itself goes on until 5000 ms.
  // `next` must not start in between, or two operations would act on one tab.
  await vi.advanceTimersByTimeAsync(1000);
  expect(await cancelled).toEqual({ code: 'CANCELLED', message: 'Browser operation was cancelled', retryable: false });
  expect(await slow).toMatchObject({ code: 'TIMEOUT', retryable: true, suggestedAction: 'retry_operation' });
  expect(ended).toEqual(['other tab']);
  await vi.advanceTimersByTimeAsync(4000);
  expect(ended).toEqual(['other tab', 'slow', 'next']);
});

test('64 operations may wait beside the running one, and a refused one does not keep the lease alive', async () => {
  const { coordinator, run } = heldTab();
  const expired = vi.fn();
  coordinator.leases.onExpired(expired);
  // One runs and 64 wait, so the next call is the 66th and is refused. The 65 take about 65 ms
  // together, and 122 s leaves room for the 120 s of the lease after them.
  for (let count = 0; count < 65; count++) void run(lasting(1));
  expect(await run(never)).toMatchObject({ code: 'QUEUE_FULL', retryAfterMs: 500 });
  await vi.advanceTimersByTimeAsync(122_000);
  expect(expired).toHaveBeenCalled();
});

test('a lease is renewed by its use, outlasts its operations, and then expires without any call', async () => {
  const { coordinator, page, lease, run } = heldTab();
  const expired = vi.fn();
  coordinator.leases.onExpired(expired);
  await vi.advanceTimersByTimeAsync(100_000);
  // The lease lasts 120 s from the claim, so at 100 s a new claim is told to wait another 20 s,
  // even though it comes from the same client.
  expect(() => coordinator.claim('rt', 'tab', 'client', page)).toThrow(
    expect.objectContaining({ code: 'TAB_BUSY', retryAfterMs: 20_000 }),
  );
  expect(() => coordinator.validate(lease.pageHandle, 'stranger')).toThrow('belongs to another MCP client');
  // Runs from 100 s to 230 s. Even counted from its start, the 120 s would be over at 220 s, yet
  // the lease holds at 229 s and expires as soon as the work ends.
  const long = run(lasting(130_000), { timeoutMs: 200_000 });
  await vi.advanceTimersByTimeAsync(129_000);
  expect(expired).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1000);
  expect([await long, expired.mock.calls.length]).toEqual(['done', 1]);

  const second = heldTab(coordinator);
  await second.run((session, signal) => session.readConsole(false, signal));
  await vi.advanceTimersByTimeAsync(119_000);
  // The heartbeat finds nothing to renew: it gives 0, and the lease still ends 120 s after its
  // last use.
  expect(coordinator.leases.heartbeat('client')).toBe(0);
  await vi.advanceTimersByTimeAsync(1000);
  expect(expired).toHaveBeenLastCalledWith(expect.objectContaining({ pageHandle: second.lease.pageHandle }));
  expect([second.page.debugger.isAttached(), vi.getTimerCount()]).toEqual([false, 0]);

  // Its client gets the tab back, unless another one has taken it.
  expect(await second.run(async () => 'back')).toBe('back');
  // Lets the regained lease lapse, so that the other client's claim succeeds and the old handle
  // stops working.
  await vi.advanceTimersByTimeAsync(121_000);
  coordinator.claim('rt', 'tab', 'other', second.page);
  expect(await second.run(never)).toMatchObject({ code: 'LEASE_EXPIRED', suggestedAction: 'claim_tab' });
});

test('a client that started later takes the runtime over; one that is as old, or has no start time, does not', async () => {
  const { coordinator, run } = heldTab();
  coordinator.assertClient('rt', 'client', 100);
  const running = run(never);
  expect(() => coordinator.assertClient('rt', 'twin', 100)).toThrow('fenced by a newer process');
  // Neither call may throw or end the running operation: without a start time a client displaces
  // nobody, and start times are compared within one runtime.
  coordinator.assertClient('rt', 'timeless', undefined);
  coordinator.assertClient('rt2', 'elsewhere', 300);
  expect(coordinator.scheduler.runningCount).toBe(1);

  coordinator.assertClient('rt', 'newer', 200);
  expect(await running).toMatchObject({ code: 'TAB_CLOSED', retryable: true });
  expect(await run(never)).toMatchObject({ code: 'LEASE_EXPIRED' });
  expect(() => coordinator.assertClient('rt', 'client', 100)).toThrow('fenced by a newer process');
  // Releasing the runtime also drops the start time of 200, so the older client is accepted again.
  coordinator.releaseRuntime('rt', new Error('released'));
  coordinator.assertClient('rt', 'client', 100);
});

test('an operation that waited checks the user and the page again', async () => {
  const { coordinator, run } = heldTab();
  void run(lasting(1000));
  const duringQuietPeriod = run(never);
  await vi.advanceTimersByTimeAsync(0);
  coordinator.userActivity.record(tabKeyOf('rt', 'tab'));
  // The first operation ends after 1000 ms, and the waiting one is then told to retry in 500 ms.
  // Advancing 1500 ms also gets past that wait, so the operations below are not refused for it.
  await vi.advanceTimersByTimeAsync(1500);
  expect(await duringQuietPeriod).toMatchObject({ code: 'USER_ACTIVE', retryAfterMs: 500 });

  // Gives the tab another page while the next operation, queued with the old page, still waits.
  void run(lasting(1000, () => coordinator.attachTab('rt', 'tab', testView())));
  const forReplacedPage = run(never);
  await vi.advanceTimersByTimeAsync(1000);
  expect(await forReplacedPage).toMatchObject({ code: 'RENDERER_GONE' });
});

// The limit of 7000 ms for a command lies below the 8000 ms that `run` grants an operation, so the
// error can name the command that hung.
test.each(['Runtime.enable', 'Input.dispatchKeyEvent'])(
  'a hanging %s fails after 7000 ms and detaches; the next operation attaches anew',
  async (hanging) => {
    const { page, run } = heldTab();
    const press = () => run((session, signal) => session.pressKey('Enter', { site: 'about:' }, signal));
    page.debugger.sendCommand.mockImplementation(async (method) => (method === hanging ? never() : frameTree()));
    const pressed = press();
    await vi.advanceTimersByTimeAsync(7000);
    expect(await pressed).toMatchObject({ code: 'TIMEOUT', message: `${hanging} timed out after 7000ms` });
    expect(page.debugger.isAttached()).toBe(false);

    page.debugger.sendCommand.mockResolvedValue(frameTree());
    expect([await press(), page.debugger.isAttached()]).toEqual([undefined, true]);
  },
);

test('a key that has waited for the next page is not pressed there', async () => {
  const { page, run } = heldTab();
  const press = () => run((session, signal) => session.pressKey('Enter', { site: 'about:' }, signal));
  page.debugger.sendCommand.mockImplementation(async (method) => {
    // The document goes away while the key press waits for the frame tree. The answer is the same
    // tree with which other tests get their key through, so comparing the site would not notice
    // the change.
    if (method === 'Page.getFrameTree') page.tell('message', { method: 'Runtime.executionContextsCleared' });
    return frameTree();
  });
  expect(await press()).toMatchObject({ code: 'STALE_REF' });
  expect(page.debugger.sendCommand).not.toHaveBeenCalledWith('Input.dispatchKeyEvent', expect.anything());
});

test('a key that finds no shown page leaves the tab usable', async () => {
  const { page, run } = heldTab();
  page.debugger.sendCommand.mockImplementation(async (method) =>
    method === 'Page.getFrameTree' ? never() : { data: 'AA==' },
  );
  const pressed = run((session, signal) => session.pressKey('Enter', { site: 'about:' }, signal));
  await vi.advanceTimersByTimeAsync(7000);
  expect(await pressed).toMatchObject({ code: 'TIMEOUT' });
  // Unlike the hanging commands above, this one must not cost the tab its debugger, and the
  // screenshot shows that commands still work.
  expect(page.debugger.isAttached()).toBe(true);
  expect(await run((session, signal) => session.captureScreenshot('png', 80, signal))).toHaveLength(1);
});

test('a click in a page that is busy times out, as other commands do', async () => {
  const { page, run } = heldTab();
  const nodes = [{ nodeId: '1', role: { value: 'button' }, backendDOMNodeId: 1 }];
  const object = { objectId: '1' };
  // One object carries the fields that the various commands read, so the mock has to single out
  // just the command that hangs.
  page.debugger.sendCommand.mockImplementation(async (method) =>
    method === 'DOM.getBoxModel' ? never() : { nodes, documents: [], strings: [], object, result: {}, ...frameTree() },
  );
  const { text } = (await run((session, signal) => session.snapshot(signal))) as { text: string };
  const clicked = run((session, signal) => session.click(/e_\w+/.exec(text)?.[0] ?? '', signal));
  await vi.advanceTimersByTimeAsync(7000);
  expect(await clicked).toMatchObject({ code: 'TIMEOUT' });
});

test('a reference belongs to the document of its snapshot, and so do the keys that its field gets', async () => {
  const { page, run } = heldTab();
  let shown = 'first';
  const field = { object: { objectId: '1' }, result: { value: 'keys' } };
  const nodes = [{ nodeId: '1', role: { value: 'spinbutton' }, backendDOMNodeId: 1 }];
  const pressed: unknown[] = [];
  page.debugger.sendCommand.mockImplementation(async (_, params) => {
    const { type, key } = fieldsOf(params);
    if (type === 'keyDown') pressed.push(key);
    // Swaps the document in the middle of typing `123`: the reference was good when the call
    // began, yet `3` must not reach the new page.
    if (key === '2') shown = 'second';
    return { nodes, documents: [], strings: [], ...field, ...frameTree(shown) };
  });
  const take = async () => {
    const { text } = (await run((session, signal) => session.snapshot(signal))) as { text: string };
    return /e_\w+/.exec(text)?.[0] ?? '';
  };
  const type = (ref: string, text: string) => run((session, signal) => session.type(ref, text, true, false, signal));
  const stale = { code: 'STALE_REF', message: expect.stringContaining('is stale or unknown') };

  const ref = await take();
  // The view may report its document only after the snapshot.
  page.tell('did-navigate', { url: 'about:blank' });
  expect(await type(ref, '123')).toMatchObject(stale);
  expect(await type(ref, '4')).toMatchObject(stale);
  expect(pressed).toEqual(['1', '2']);
  const newer = await take();
  // The frame tree still reports `second` here, so it is the event alone that makes the newer
  // reference stale.
  page.tell('did-navigate-in-page');
  expect(await type(newer, '5')).toMatchObject(stale);

  // The session ends, as after a time-out. In the next one, no other element may have the same reference.
  page.tell('destroyed');
  await take();
  expect(await type(ref, '6')).toMatchObject(stale);
  expect(pressed).toHaveLength(2);
});

test('the records keep the latest entries, cut to their limit', async () => {
  const { page, run } = heldTab();
  const read = () => run((session, signal) => session.readConsole(false, signal));
  await read();
  // One message more than the 200 that are kept, so the first is dropped and the list starts with
  // `2`.
  for (let count = 1; count <= 201; count++) {
    const args = [{ value: count }, { description: 'x'.repeat(2000) }];
    page.tell('message', { method: 'Runtime.consoleAPICalled', params: { args } });
  }
  const { entries } = (await read()) as { entries: unknown[] };
  expect(entries).toHaveLength(200);
  // `2`, a space and 2000 letters make 2002 characters. The cut at 2000 leaves 1998 letters, and
  // the dots come on top. The time matches exactly because the fake clock has not moved.
  expect(entries[0]).toEqual({ timestamp: Date.now(), level: 'log', text: `2 ${'x'.repeat(1998)}...` });
});
