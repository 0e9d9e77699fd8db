/*
 * Runs EditMode against a fake host on fake timers. `editing` starts a stay on TAB, lets the first
 * pick answer and hands back the means to steer what follows: `answers` replaces a reply while the
 * test runs, and `sent` records the order in which four kinds of request began. Tests then move
 * the clock, since the automatic save fires at each 250 ms, and compare requests, view state and
 * toasts. Replies held back with `lateAnswer` show which steps wait for one another.
 */
import { EDIT_FAILURES } from '@velmor/shared/page-editing';
import { expect, onTestFinished, test, vi } from 'vitest';
import { failure, installTestHost, lateAnswer, success, toasts } from '../../../shell/testing/test-host.ts';
import { EditMode } from './edit-mode.ts';

/**
 * Holds the three fields by which EditMode tells one session from another; changing one of them
 * counts as another session.
 */
const SCOPE = { workspacePath: '/work', workspaceId: 'w', sessionId: 's' };
const TAB = { id: 'tab', url: 'file:///work/a.html', isLoading: false, agentControlled: false };
/**
 * Surroundings that match the start of the stay, so `follow(SHOWN)` ends nothing. Tests spread a
 * single change over it.
 */
const SHOWN = { scope: SCOPE, browserVisible: true, activeTab: TAB, browserTabs: [TAB] };
/**
 * The kind has to be `container`, because the markup in the view is patched for that kind alone.
 */
const PICKED = { selector: 'button', kind: 'container', outerHtml: '<button></button>', style: {} };

/** Edit mode on a host that answers success unless `answers` holds something else for the moment. */
async function editing(firstPick: unknown = success(PICKED)) {
  // Has to come before `mode.start`, which creates the save interval; an interval on the real
  // clock would not react to the advances below.
  vi.useFakeTimers();
  const sent: string[] = [];
  // Looked up at each request, so a test can change a reply in mid-stay, and undefined brings
  // success back.
  const answers: Record<string, (() => unknown) | undefined> = {};
  /** Tabs whose pages hold text that would be lost. */
  const unsavedTabs = new Set<string>();
  // Holds one reply. Later picks stay unanswered, because EditMode asks for the next element as
  // soon as one is picked, and a host that kept answering would keep that going without end.
  const picks = [firstPick];
  const names = ['ApplyStyle', 'AutoSaveHtml', 'FinishElement', 'CancelPicker'];
  const handlers = names.map((name) => {
    const handler = () => {
      // Noted before the reply is made, so requests that fail or still wait are in the list too.
      sent.push(name);
      return answers[name]?.() ?? success();
    };
    return [`browser:edit${name}`, handler];
  });
  const host = installTestHost({
    ...Object.fromEntries(handlers),
    'browser:editPickElement': () => picks.shift() ?? lateAnswer().handler(),
    'browser:holdsUnsentText': (params) => {
      const { tabId } = params as { tabId: string };
      return success({ holdsText: unsavedTabs.has(tabId) });
    },
  });
  const onTabGone = vi.fn();
  // The user agrees unless a test queues one refusal with `mockResolvedValueOnce(false)`.
  const mayDiscard = vi.fn(async () => true);
  const mode = new EditMode(onTabGone, mayDiscard);
  onTestFinished(() => void vi.useRealTimers());
  mode.start(TAB, SCOPE);
  // Zero milliseconds let the first pick's reply arrive but stay short of the first save at 250
  // ms, so tests begin with `sent` empty.
  await vi.advanceTimersByTimeAsync(0);
  return { mode, host, sent, answers, unsavedTabs, onTabGone, mayDiscard, view: mode.view.getState };
}

test('style changes show at once, go out one at a time, and are saved after the last', async () => {
  const { mode, sent, answers, view } = await editing();
  const first = lateAnswer();
  answers.ApplyStyle = first.handler;
  mode.applyEditStyle('fontSize', '20px');
  mode.applyEditStyle('fontSize', '24px');
  // No time has passed since the two calls: the view changes before the host replies, and the
  // second value replaces the first in the patched markup.
  expect(view().target).toMatchObject({
    style: { fontSize: '24px' },
    outerHtml: '<button style="font-size: 24px;"></button>',
  });
  // The save begun at 250 ms waits for the style queue, and the later ticks join it. That is why
  // one save, not four, follows the second style.
  await vi.advanceTimersByTimeAsync(1000);
  expect(sent).toEqual(['ApplyStyle']);
  first.give(success());
  await vi.advanceTimersByTimeAsync(0);
  expect(sent).toEqual(['ApplyStyle', 'ApplyStyle', 'AutoSaveHtml']);
});

test('leaving does not rely on a save that began before the last letters', async () => {
  const { mode, sent, answers } = await editing();
  const running = lateAnswer();
  answers.AutoSaveHtml = running.handler;
  // Starts the first save, which then hangs. The exit waits for it and sends its own, so the list
  // below has two saves before the requests that end the stay.
  await vi.advanceTimersByTimeAsync(250);
  const exit = mode.exitEditMode();
  running.give(success());
  expect(await exit).toBe(true);
  await vi.advanceTimersByTimeAsync(1000);
  expect(sent).toEqual(['AutoSaveHtml', 'AutoSaveHtml', 'FinishElement', 'CancelPicker']);
});

test('a quick return to edit mode waits until the host has ended the stay before it', async () => {
  const { mode, host, sent, answers } = await editing();
  const finish = lateAnswer();
  answers.FinishElement = finish.handler;
  // With `discard` the stay ends before the call returns, so `start` on the next line finds no
  // stay in its way and queues behind the unfinished requests.
  void mode.exitEditMode({ discard: true });
  mode.start(TAB, SCOPE);
  const picks = () => host.got('browser:editPickElement').length;
  const before = picks();
  await vi.advanceTimersByTimeAsync(1000);
  // After a second the new stay has sent neither a pick nor a save: both wait for FinishElement
  // and the CancelPicker after it.
  expect([sent, picks()]).toEqual([['FinishElement'], before]);
  finish.give(success());
  await vi.advanceTimersByTimeAsync(0);
  expect([sent[1], picks()]).toEqual(['CancelPicker', before + 1]);
});

test('a failure that can pass keeps edit mode on, however often the user tries to leave', async () => {
  const { mode, answers, view } = await editing();
  // Not one of the lasting failures, so `cannotSave` stays false. Neither the second toggle nor
  // the reload may then discard the edits.
  answers.AutoSaveHtml = () => failure('ENOSPC');
  await mode.exitByToggle();
  await mode.exitByToggle();
  expect(await mode.exitForCommand('reload', TAB.id)).toBe(false);
  expect(view()).toMatchObject({ isEditing: true, editError: 'ENOSPC' });
  // The picked element is still the target, so the message belongs in the edit panel and no toast
  // appears.
  expect(toasts()).toEqual([]);
  answers.AutoSaveHtml = undefined;
  await vi.advanceTimersByTimeAsync(250);
  expect(view().editError).toBeNull();
});

test('a reload asks before it discards typed text that can never be saved', async () => {
  const { mode, answers, unsavedTabs, mayDiscard, view } = await editing();
  answers.AutoSaveHtml = () => failure(EDIT_FAILURES.changedOutside);
  unsavedTabs.add(TAB.id);
  // Lets a save fail first. A reload discards only once a failed save has set `cannotSave`.
  await vi.advanceTimersByTimeAsync(250);
  mayDiscard.mockResolvedValueOnce(false);
  expect([await mode.exitForCommand('reload', TAB.id), view().isEditing]).toEqual([false, true]);
  expect([await mode.exitForCommand('reload', TAB.id), view().isEditing]).toEqual([true, false]);
  expect(mayDiscard).toHaveBeenCalledTimes(2);
});

test('a page also asks before it is left when edit mode has ended without a save, also in a new panel', async () => {
  const { mode, answers, unsavedTabs, mayDiscard, view } = await editing();
  unsavedTabs.add(TAB.id);
  answers.AutoSaveHtml = () => failure(EDIT_FAILURES.changedOutside);
  await vi.advanceTimersByTimeAsync(250);
  await mode.exitByToggle();
  await mode.exitByToggle();
  expect(view().isEditing).toBe(false);
  mode.dispose();
  // Has no stay of its own, so its answers rest on what the host says about the tab's text.
  const next = new EditMode(vi.fn(), mayDiscard);
  expect(await next.exitForCommand('navigate', 'other')).toBe(true);
  mayDiscard.mockResolvedValueOnce(false);
  expect(await next.exitForCommand('navigate', TAB.id)).toBe(false);
  expect(await next.exitForCommand('navigate', TAB.id)).toBe(true);
  // The browser asks itself, if the step leaves the document.
  expect(await next.exitForCommand('goBack', TAB.id)).toBe(true);
  unsavedTabs.clear();
  expect(await next.exitForCommand('navigate', TAB.id)).toBe(true);
  // Both questions came from the new panel's first two attempts to navigate TAB. The toggle, the
  // tab without text, the step back and the cleared page asked nothing.
  expect(mayDiscard).toHaveBeenCalledTimes(2);
});

test('edits that can never be saved do not hold up the other tabs', async () => {
  const { mode, sent, answers, view } = await editing();
  // Without a target a failure is shown as a toast, which this test reads.
  mode.hideTarget();
  answers.AutoSaveHtml = () => failure(EDIT_FAILURES.changedOutside);
  const other = { ...TAB, id: 'other' };
  mode.follow({ ...SHOWN, activeTab: other, browserTabs: [TAB, other] });
  await vi.advanceTimersByTimeAsync(1000);
  // The last save fails for good and the tab is out of view, so the stay is discarded after a
  // single toast.
  expect([view().isEditing, toasts()]).toEqual([false, ['此 HTML 文件已在别处被修改，请刷新后再编辑']]);
  expect(sent.slice(-2)).toEqual(['FinishElement', 'CancelPicker']);
});

test('edits that cannot be saved now are kept, are mentioned once, and do not stop the commands of other tabs', async () => {
  const { mode, answers, view } = await editing();
  mode.hideTarget();
  answers.AutoSaveHtml = () => failure('ENOSPC');
  const other = { ...TAB, id: 'other' };
  const follow = async (url: string) => {
    mode.follow({ ...SHOWN, activeTab: { ...other, url }, browserTabs: [TAB, other] });
    await vi.advanceTimersByTimeAsync(250);
  };
  await follow('a');
  expect(toasts()).toEqual(['ENOSPC']);
  // Time for the first toast to go, so that the empty list below proves that no new one came. The
  // second `follow` finds the stay already marked as over and does not explain again.
  await vi.advanceTimersByTimeAsync(2000);
  await follow('b');
  expect([toasts(), view().isEditing]).toEqual([[], true]);
  expect(await mode.exitForCommand('navigate', 'other')).toBe(true);
  expect(await mode.exitForCommand('navigate', TAB.id)).toBe(false);
  answers.AutoSaveHtml = undefined;
  await follow('c');
  expect(view().isEditing).toBe(false);
});

test('a failed first pick is reported once, and the second click on the toggle ends the edit mode', async () => {
  const { mode, answers, view } = await editing(failure('EACCES'));
  // Set before the first save. Each save then fails for want of a session, but the pick's reason
  // stands in for that, so the same EACCES is not announced again.
  answers.AutoSaveHtml = () => failure(EDIT_FAILURES.sessionExpired);
  await vi.advanceTimersByTimeAsync(1000);
  expect(toasts()).toEqual(['EACCES']);
  await vi.advanceTimersByTimeAsync(2000);
  expect(toasts()).toEqual([]);
  await mode.exitByToggle();
  // A refused exit forgets what was announced, hence the second EACCES.
  expect([view().isEditing, toasts()]).toEqual([true, ['EACCES']]);
  await mode.exitByToggle();
  expect(view().isEditing).toBe(false);
});

test('a change that would damage its file can be undone, and does not keep the user in edit mode', async () => {
  const { mode, answers, view } = await editing();
  answers.AutoSaveHtml = () => failure('Failed to serialize HTML');
  await vi.advanceTimersByTimeAsync(250);
  expect(view().editError).toContain('请撤销它，或刷新页面');
  // A save that succeeds also clears the memory of a refused exit, so leaving below takes two
  // clicks once more.
  answers.AutoSaveHtml = undefined;
  await vi.advanceTimersByTimeAsync(250);
  expect(view()).toMatchObject({ isEditing: true, editError: null });

  answers.AutoSaveHtml = () => failure('Failed to serialize HTML');
  await mode.exitByToggle();
  expect(view().isEditing).toBe(true);
  await mode.exitByToggle();
  expect(view().isEditing).toBe(false);
});

// The requests show how each ending differs: a page that still exists gets a last save, a crashed
// one has nothing left to save, and a closed tab has nobody to ask.
test.each([
  ['the browser is hidden', { browserVisible: false }, ['AutoSaveHtml', 'FinishElement', 'CancelPicker']],
  ['the address changes', { activeTab: { ...TAB, url: 'x' } }, ['AutoSaveHtml', 'FinishElement', 'CancelPicker']],
  [
    'the session changes',
    { scope: { ...SCOPE, sessionId: 'next' } },
    ['AutoSaveHtml', 'FinishElement', 'CancelPicker'],
  ],
  ['the page crashes', { browserTabs: [{ ...TAB, error: 'crashed' }] }, ['FinishElement', 'CancelPicker']],
  ['the tab is closed', { browserTabs: [] }, []],
])('edit mode ends when %s', async (_, change, requests) => {
  const { mode, host, sent, view } = await editing();
  // Unchanged surroundings come first, to show that the change alone ends the stay.
  mode.follow(SHOWN);
  await vi.advanceTimersByTimeAsync(0);
  expect(view().isEditing).toBe(true);
  mode.follow({ ...SHOWN, ...change });
  await vi.advanceTimersByTimeAsync(1000);
  expect([view().isEditing, sent]).toEqual([false, requests]);
  // Even after a change of session, the request carries the scope in which the stay began. For the
  // closed tab the loop has nothing to check.
  for (const params of host.got('browser:editCancelPicker'))
    expect(params).toEqual({ ...SCOPE, tabId: 'tab', exit: true });
});

test.each<[string, (mode: EditMode) => void]>([
  ['another session is shown', (mode) => mode.follow({ ...SHOWN, scope: { ...SCOPE, sessionId: 'next' } })],
  ['the panel goes away', (mode) => mode.dispose()],
])('the last letters are saved although a save still runs when %s', async (_, leave) => {
  const { mode, sent, answers } = await editing();
  const running = lateAnswer();
  answers.AutoSaveHtml = running.handler;
  await vi.advanceTimersByTimeAsync(250);
  // Neither way of leaving waits for the running save; the second one goes out beside it.
  leave(mode);
  running.give(success());
  await vi.advanceTimersByTimeAsync(1000);
  // FinishElement is left out because `dispose` does not send it, while a change of session does.
  expect(sent.filter((name) => name !== 'FinishElement')).toEqual(['AutoSaveHtml', 'AutoSaveHtml', 'CancelPicker']);
});

test('a tab that the host no longer knows ends edit mode without a message', async () => {
  // The failure arrives with the first pick, inside `editing`, so the stay is already over here.
  const { onTabGone, view } = await editing(failure('Browser tab not found'));
  expect([view().isEditing, toasts(), onTabGone.mock.calls.length]).toEqual([false, [], 1]);
});
