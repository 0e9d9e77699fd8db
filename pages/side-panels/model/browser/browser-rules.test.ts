/*
 * Checks the rules behind the built-in browser: what a typed address means, how load errors are
 * sorted, where the floating window lies, and how a session's messages drive tab binding and
 * browser tasks. The first tests call pure functions with tables of input. The last two feed
 * growing message lists to one `AgentBrowsing` each and count the calls that reach a test host, so
 * the order of their steps matters.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { SessionMessage } from '../../../session/model/runtime/message-model.ts';
import { rendererLogger } from '../../../shell/host/page-logger.ts';
import { failure, installTestHost, success } from '../../../shell/testing/test-host.ts';
import { AgentBrowsing } from './agent-browsing.ts';
import { classifyLoadError, destinationOf } from './browser-address.ts';
import { lastTurnBrowserPageHandles } from './browser-turn.ts';
import { clampFloatingRect, defaultFloatingRect } from './floating-rect.ts';

const scope = { workspacePath: '/work', workspaceId: 'ws', sessionId: 'A' };
const prompt = (id: string) => ({ info: { id, role: 'user' }, parts: [] }) as unknown as SessionMessage;
/**
 * The default tool name counts as a browser tool, so even an empty output makes the turn one that
 * used the browser.
 */
const call = (output: string, tool = 'velmor-browser_open') =>
  ({ info: { role: 'assistant' }, parts: [{ type: 'tool', tool, state: { output } }] }) as unknown as SessionMessage;
const boundsOf = (width: number, height: number) => ({ left: 0, top: 0, right: width, bottom: height, width, height });

// Four numbers are an IP address only when the host ends there, so "1.1.1.1.a.test" gets https. A
// space or a missing dot leads to a search, of which only the query is compared because the search
// page is configurable.
test.each([
  ['a.test/x', { url: 'https://a.test/x' }],
  ['192.168.1.5:8080/x', { url: 'http://192.168.1.5:8080/x' }],
  ['1.1.1.1.a.test', { url: 'https://1.1.1.1.a.test' }],
  ['FILE:///a b.html', { url: 'FILE:///a b.html' }],
  ['about:blank', { url: 'about:blank' }],
  ['/srv/site/a.html', { path: '/srv/site/a.html' }],
  ['C:/a.html', { path: 'C:/a.html' }],
  ['\\\\server\\a.html', { path: '\\\\server\\a.html' }],
  ['a.b & c', { url: expect.stringMatching(/\?q=a\.b%20%26%20c$/) }],
  ['localhost:3000', { url: expect.stringMatching(/\?q=localhost%3A3000$/) }],
])('the typed address %s leads to %j', (text, destination) => {
  expect(destinationOf(text)).toEqual(destination);
});

test('load errors are recognised in any letter case and after a prefix', () => {
  const errors = ['net::err_cert_date_invalid', 'ERR_CONNECTION_TIMED_OUT', 'ERR_NETWORK_CHANGED', 'Load failed (-2)'];
  expect(errors.map((error) => classifyLoadError(error))).toEqual(['certificate', 'timeout', 'offline', 'generic']);
  expect(classifyLoadError('Browser renderer stopped (killed)')).toBe('stopped');
  expect(classifyLoadError('ERR_FILE_NOT_FOUND')).toBe('missing');
  // The refusal decides here, as the text "Host" alone would be "generic".
  expect(classifyLoadError('Host', { key: 'localFileMissing', values: { path: '/a' } })).toBe('missing');
  expect(classifyLoadError('ERR_TOO_MANY_REDIRECTS')).toBe('answered');
  expect(classifyLoadError('ERR_CACHE_MISS')).toBe('notKept');
});

test('the floating window starts in the corner, keeps its shape and shrinks to fit', () => {
  const rect = defaultFloatingRect(boundsOf(1000, 800));
  expect(rect).toEqual({ x: 504, y: 424, width: 480, height: 360 });
  // The width is limited to 300, and 300 / (4 / 3) gives the height 225. The lowest y is then 600
  // - 225 = 375.
  expect(clampFloatingRect(rect, boundsOf(300, 600))).toEqual({ x: 0, y: 375, width: 300, height: 225 });
  // Here the height decides: 150 * 4 / 3 = 200 wide. x stays at 504, since 1000 - 200 leaves room
  // up to 800.
  expect(clampFloatingRect(rect, boundsOf(1000, 150))).toEqual({ x: 504, y: 0, width: 200, height: 150 });
  expect(clampFloatingRect({ ...rect, x: Number.NaN, y: -9 }, boundsOf(2000, 2000))).toEqual({ ...rect, x: 0, y: 0 });
});

test('page handles come from the browser calls of the last turn', () => {
  const messages = [
    call('pg_of_an_earlier_turn'),
    prompt('u'),
    call('pg_of_another_tool', 'click_here'),
    call('{"tabs":[{"a":"pg_nested_1"},"pg_nested_2"]}'),
    call('pg_short xpg_in_a_word pg_first_one- pg_second_one', 'click'),
    call('{ broken pg_nested_1'),
  ];
  // Only the first handle in a text counts, so "pg_second_one" is left out, while nested JSON
  // values are searched one by one. "pg_short" has fewer than eight characters after its prefix,
  // and the broken JSON only repeats a known handle.
  expect(lastTurnBrowserPageHandles(messages)).toEqual(['pg_nested_1', 'pg_nested_2', 'pg_first_one-']);
  expect(lastTurnBrowserPageHandles([call('pg_without_prompt')])).toEqual([]);
});

test('a handle is bound once; a refused one is tried again with the next message and never logged whole', async () => {
  const answers = [failure('not found', -1), success()];
  const host = installTestHost({ 'browser:bindHandleToSession': () => answers.shift() });
  const warn = vi.spyOn(rendererLogger, 'warn').mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  const browsing = new AgentBrowsing();
  const messages = [prompt('u'), call('pg_secret_abcdef')];
  const sent = [];
  for (const more of [0, 0, 1, 2]) {
    // The added calls name no handle and only raise the message count, which decides whether a
    // refused handle is tried again.
    browsing.bindPageHandles(scope, [...messages, ...Array(more).fill(call(''))]);
    // The answer must have been handled before the next round, or the handle would still count as
    // bound.
    await new Promise((resolve) => setTimeout(resolve));
    sent.push(host.got('browser:bindHandleToSession').length);
  }
  // Refused at two messages, skipped at the same count, bound at three, and skipped at four
  // because it is bound.
  expect(sent).toEqual([1, 1, 2, 2]);
  expect(warn.mock.calls).toEqual([[expect.any(String), expect.objectContaining({ pageHandle: 'abcdef' })]]);
});

test('a browser task lasts for its turn, and a prompt that has not arrived does not start the last one again', () => {
  const host = installTestHost();
  const browsing = new AgentBrowsing();
  const follow = (messages: SessionMessage[], busy: boolean) => {
    browsing.follow({ scope, messages, busy, agentControlled: true });
    const { browsingSessionId, dismissed } = browsing.values.getState();
    return [host.got('browser:aiTaskStart').length, host.got('browser:aiTaskEnd').length, browsingSessionId, dismissed];
  };
  const first = [prompt('u1'), call('')];
  expect(follow(first, true)).toEqual([1, 0, 'A', []]);
  browsing.dismiss('A');
  expect(follow(first, true)).toEqual([1, 0, 'A', ['A']]);
  expect(follow(first, false)).toEqual([1, 1, null, []]);
  browsing.noteSend('A', first);
  // The last prompt is still "u1", as noted at the send, so the old browser call starts no task
  // although the session is busy.
  expect(follow(first, true)).toEqual([1, 1, null, []]);
  expect(follow([...first, prompt('u2'), call('')], true)).toEqual([2, 1, 'A', []]);
});
