/*
 * Tests the agent's events from the HTTP stream to the messages that pages receive. `listen`
 * starts a real local server, connects the real `AgentEvents` to it and replaces the rest of the
 * host with one recording object. A test writes events with `send` or `write`, then looks at the
 * stores or at what `told` returns for an action. The cases cover the connection itself, the
 * activity of sessions, and the queue and rules of permissions.
 */
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { ServiceInfo } from '@velmor/shared/actions/halden';
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { WorkspaceState } from '../../agent-config/workspaces/workspace-state.ts';
import { hostLogger as log } from '../../core/base/host-logger.ts';
import { AgentEvents } from './agent-events.ts';
import { EventBlocks } from './event-blocks.ts';
import { wireAgentEvents } from './event-wiring.ts';

const directory = '/projects/报告';

/** The host's side of the events, on a stream that the test writes. */
async function listen() {
  // The newest stream comes first, so `streams[0]` is the current connection and the length counts
  // how often the host has connected.
  const streams: ServerResponse[] = [];
  // Any status other than 0 is the answer to every request from then on.
  const refusals = { status: 0 };
  /** What the server says of its sessions, and the answers that wait for the test. */
  const active = { ids: [] as string[], answers: [] as (() => void)[] };
  const server = createServer((request, response) => {
    if (refusals.status || request.headers.authorization !== 'Bearer t') {
      response.writeHead(refusals.status || 401).end();
      return;
    }
    if (request.url === '/workspaces') {
      response.end(JSON.stringify({ items: [{ id: 'ws_1', path: directory }] }));
      return;
    }
    if (request.url?.endsWith('/active')) {
      // The list is fixed when the request arrives, but sent only when the test calls the stored
      // function. That lets a test slip events in between.
      const data = Object.fromEntries(active.ids.map((id) => [id, { type: 'busy' }]));
      active.answers.push(() => response.end(JSON.stringify({ data })));
      return;
    }
    // Sends the headers at once. Node would otherwise hold them until the first write, and the
    // host would not see the stream open.
    response.flushHeaders();
    streams.unshift(response);
  });
  // Port 0 lets the system choose a free port.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const access = { baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, token: 't', hostToken: 'h' };
  const events = new AgentEvents(log);
  const messages: [string, unknown][] = [];
  // One object plays the service, the pages, the task notifier and the workspaces, so a test finds
  // all calls in one place.
  const host = {
    postPermissionReply: vi.fn(async () => {}),
    getServiceInfo: () => access as ServiceInfo,
    onTaskCompleted: vi.fn(),
    removePinnedSession: vi.fn(),
    getWorkspaceByPath: (path: string) => (path === directory ? ({ id: 'ws_1' } as never) : undefined),
    broadcastToLiveWindows: (action: string, params: unknown) => void messages.push([action, params]),
  };
  wireAgentEvents(events, { service: host, pages: host, taskNotifier: host, workspaces: () => host, log });
  events.onStart(access);
  // Waits for the first connection, so that `streams[0]` exists when the test begins.
  await events.globalSse.settled();
  onTestFinished(() => {
    // Stops the host first, as an open stream would keep the server from finishing its close.
    events.onStop();
    server.close();
  });

  /** Writes to the stream, and waits until the host has read an event from it and told the pages. */
  const write = async (text: string | Buffer) => {
    // The text must complete at least one event, or the wait below does not end. The listener is
    // added in the same turn as the write, so the event cannot slip past it.
    streams[0]?.write(text);
    await once(events.globalSse, 'event');
    // The activity store sends its changes in a `setImmediate`; this one is queued later and so
    // resolves after it.
    await nextTurn();
  };
  // Joins the events into one write, so that the host can read them together and report them as
  // one change.
  const send = (...list: [type: string, properties: object][]) => write(list.map((each) => block(...each)).join(''));
  const told = (action: string) => messages.filter(([name]) => name === action).map(([, params]) => params);
  return { events, host, streams, refusals, active, write, send, told };
}

/**
 * The blank line at the end is what closes an event in the stream's format.
 */
function block(type: string, properties: object): string {
  return `data: ${JSON.stringify({ directory, payload: { type, properties } })}\n\n`;
}

const busy = (sessionID: string): [string, object] => ['session.status', { sessionID, status: { type: 'busy' } }];
const idle = (sessionID: string): [string, object] => ['session.idle', { sessionID }];
const child = (id: string, parentID: string): [string, object] => ['session.created', { info: { id, parentID } }];
const asked = (sessionID: string, id: string, patterns = ['ls']): [string, object] => [
  'permission.asked',
  { sessionID, id, permission: 'bash', patterns },
];
const question = (sessionID: string, id: string): [string, object] => [
  'question.asked',
  { sessionID, id, questions: [] },
];

afterEach(() => void vi.useRealTimers());

describe('the stream', () => {
  it('passes on the subscribed session, past nonsense and through a cut in the middle of a letter', async () => {
    const { events, write, told } = await listen();
    events.sessionEventBroker.subscribe('a');
    const last = Buffer.from(block('message.part.delta', { sessionID: 'a', delta: '你好' }));
    // Buffer offsets count bytes, and '好' takes three in UTF-8. The first part therefore ends
    // after one byte of the letter, and decoding each chunk by itself would spoil it.
    const cut = last.indexOf('好') + 1;
    // Broken JSON, a payload that is no object, and an event without data.
    const nonsense = 'data: {oops\n\ndata: {"payload": 3}\n\nid: 4\nevent: none\n\n';
    // The idle event of another session gives `write` a whole event to wait for. Nobody has
    // subscribed to it, so it must not show up below.
    await write(Buffer.concat([Buffer.from(nonsense + block(...idle('other'))), last.subarray(0, cut)]));
    await write(last.subarray(cut));

    const payload = { type: 'message.part.delta', properties: { sessionID: 'a', delta: '你好' } };
    expect(told('sessionEvent')).toEqual([{ sessionID: 'a', payload }]);
  });

  it('takes an event as large as the largest prompt without searching all of it at every chunk', () => {
    const blocks = new EventBlocks();
    const chunk = 'x'.repeat(64 * 1024);
    // 1024 chunks of 64 KiB make 64 MiB, and the closing blank line is itself split over two
    // chunks. Searching from the start each time would go through about 512 times that amount and
    // run into the test's time limit.
    const parts = ['data: ', ...Array(1024).fill(chunk), '\n', '\n'];
    const taken = parts.flatMap((part) => blocks.take(part));
    expect(taken.map(({ data }) => data.length)).toEqual([1024 * chunk.length]);
  });

  it('comes back after a cut and after silence, and tells the pages which sessions to read again', async () => {
    // `setImmediate` stays real, because the store's flush and `nextTurn` depend on it.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
    const { events, streams, told } = await listen();
    events.sessionEventBroker.subscribe('a');

    streams[0]?.destroy();
    await once(events.globalSse, 'disconnected');
    vi.advanceTimersByTime(500);
    await once(events.globalSse, 'connected');
    // 45 seconds of silence make the host drop the stream, and 500 ms later it tries again. The
    // delay is back at its first step because the last attempt succeeded.
    vi.advanceTimersByTime(45_000 + 500);
    await once(events.globalSse, 'connected');

    expect(told('sessionEventsReconnected')).toEqual([{ sessionIDs: ['a'] }, { sessionIDs: ['a'] }]);
  });

  it('gives up after twenty refusals, until the network recovers', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
    const { events, streams, refusals } = await listen();
    // Set before the stream ends, so that the first retry is already refused.
    refusals.status = 503;
    streams[0]?.end();
    const delays: number[] = [];
    // Each round fires the one waiting retry and waits for its refusal. When no timer is left, the
    // host has given up.
    for (await once(events.globalSse, 'disconnected'); vi.getTimerCount() > 0; ) {
      const before = Date.now();
      vi.advanceTimersToNextTimer();
      // `Date` is faked too, so the difference is exactly the delay the timer was set with.
      delays.push(Date.now() - before);
      await once(events.globalSse, 'disconnected');
    }
    // The delay doubles from 500 to 4000 and then stays at 5000 instead of reaching 8000: 4 and 16
    // make the twenty retries.
    expect(delays).toEqual([500, 1000, 2000, 4000, ...Array(16).fill(5000)]);

    refusals.status = 0;
    events.globalSse.recoverAfterNetwork();
    await once(events.globalSse, 'connected');
  });

  it('reaches every reader, also after one has failed', async () => {
    const { events, send, told } = await listen();
    const fail = () => {
      throw new Error('A reader failed');
    };
    // Prepended listeners run before the real ones. With a plain emitter their error would keep
    // the event from all later readers.
    events.globalSse.prependListener('event', fail);
    events.activityStore.prependListener('sessions-list-changed', fail);
    events.sessionEventBroker.subscribe('a');
    await send(['session.created', { sessionID: 'a' }]);

    expect(told('workspaceSessionsListChanged')).toEqual([{ directory }]);
    expect(told('sessionEvent')).toHaveLength(1);
  });

  it('stays closed while the machine sleeps', async () => {
    const { events, streams } = await listen();
    events.globalSse.pause();
    // A request to connect must not open a stream during the pause, so the count below stays at 1.
    events.globalSse.ensureConnected();
    await events.globalSse.settled();
    expect(streams).toHaveLength(1);

    events.globalSse.resume();
    await events.globalSse.settled();
    expect(streams).toHaveLength(2);
  });
});

describe('activity', () => {
  it('sends the changes of one read as one delta, and notices only the end of a top-level run', async () => {
    const { events, host, send, told } = await listen();
    // 'sub' ends, but its root is another session, and 'never-busy' ends without having been seen
    // busy. Both become unread, and neither counts as a completed task.
    await send(child('sub', 'root'), busy('root'), busy('sub'), idle('sub'), idle('never-busy'));
    expect(told('workspaceActivityChanged')).toMatchObject([
      {
        deltas: [
          {
            changed: ['runningSessionIds', 'idleUnreadSessionIds'],
            state: { directory, runningSessionIds: ['root'], idleUnreadSessionIds: ['sub', 'never-busy'] },
          },
        ],
      },
    ]);
    expect(host.onTaskCompleted).not.toHaveBeenCalled();
    expect(events.isBusy()).toBe(true);

    await send(idle('root'));
    events.activityStore.markSessionRead(directory, 'sub');
    expect(host.onTaskCompleted).toHaveBeenCalledOnce();
    // The idle event put 'root' behind 'sub' and 'never-busy', and reading 'sub' took it out.
    expect(events.activityStore.snapshot()[0]?.idleUnreadSessionIds).toEqual(['never-busy', 'root']);
    expect(events.isBusy()).toBe(false);
  });

  it('tells which unread runs have failed, until they are read or run again', async () => {
    const { events, send } = await listen();
    const failed = (sessionID: string): [string, object] => ['session.idle', { sessionID, outcome: 'failed' }];
    // The new run of 'b' clears its unread mark and with it the failure; its second end brings
    // back only the mark. Reading 'c' clears both, which leaves 'a' as the one failure.
    await send(busy('a'), busy('b'), busy('c'), failed('a'), failed('b'), failed('c'), busy('b'), idle('b'));
    events.activityStore.markSessionRead(directory, 'c');
    const [record] = events.activityStore.snapshot();
    expect(record).toMatchObject({ idleUnreadSessionIds: ['a', 'b'], failedSessionIds: ['a'] });
  });

  it('is right again after a gap in the stream, in which runs have begun and ended', async () => {
    const { events, active, send } = await listen();
    await send(busy('ended'), asked('ended', 'p'), busy('goes on'));
    events.globalSse.pause();
    // 'ended' is missing from the answer and so has finished during the gap, while 'begun' is new
    // to the host.
    active.ids = ['begun', 'goes on', 'ends now'];
    events.globalSse.resume();
    // The request must have arrived before the next event is sent, or the answer would not be the
    // older of the two.
    await vi.waitFor(() => expect(active.answers).toHaveLength(1));
    // The server has answered before this event, and the host reads the answer after it.
    await send(idle('ends now'));
    // The answer still lists 'ends now' as active. The store has heard from that session since it
    // asked, so it keeps the newer idle state.
    active.answers[0]?.();
    await vi.waitFor(() =>
      expect(events.activityStore.snapshot()).toMatchObject([
        {
          runningSessionIds: ['goes on', 'begun'],
          pendingApprovalSessionIds: [],
          idleUnreadSessionIds: ['ends now', 'ended'],
        },
      ]),
    );
  });

  it('takes the pin and the open question of a deleted session', async () => {
    const { host, send, told } = await listen();
    // The second question waits behind the first without a message of its own. The reply to 'q1'
    // brings it forward, and the deletion then leaves null.
    await send(question('a', 'q1'), question('a', 'q2'), ['question.replied', { sessionID: 'a', requestID: 'q1' }]);
    // The id stands in `info` here, not in `sessionID`, and must be found there too.
    await send(['session.deleted', { info: { id: 'a' } }]);

    expect(host.removePinnedSession).toHaveBeenCalledWith('ws_1', 'a');
    expect(told('workspacePendingQuestionChanged')).toMatchObject([
      { question: { id: 'q1' } },
      { question: { id: 'q2' } },
      { question: null },
    ]);
  });

  it.each(['onStop', 'onReplaced'] as const)('takes back what ran and waited, at %s', async (hook) => {
    const { events, send, told } = await listen();
    await send(busy('a'), asked('a', 'p'), question('b', 'q'));
    // Runs the hook without any closing events from the server, so the stores have to report the
    // end themselves.
    await events[hook]();
    await nextTurn();

    expect(told('workspacePendingPermissionChanged').at(-1)).toMatchObject({ sessionID: 'a', permission: null });
    expect(told('workspacePendingQuestionChanged').at(-1)).toMatchObject({ sessionID: 'b', question: null });
    expect(told('workspaceActivityChanged').at(-1)).toMatchObject({
      deltas: [{ state: { runningSessionIds: [], pendingApprovalSessionIds: [] } }],
    });
  });
});

describe('permissions', () => {
  // Carries no session, so the queue has to be found by the id of the request.
  const replied = (requestID: string): [string, object] => ['permission.replied', { requestID }];

  // Each row gives an event, the messages it adds after the first, and the requests left in the
  // queue. Pages are shown the head of the queue alone: a reply to 'p2' changes nothing for them,
  // while a reply to 'p1' brings 'p2' forward.
  it.each<[string, [string, object], object[], string[]]>([
    ['a reply to the second', replied('p2'), [], ['p1']],
    ['a reply to the first', replied('p1'), [{ permission: { id: 'p2' }, repliedRequestID: 'p1' }], ['p2']],
    ['the end of the sub-agent', idle('sub'), [], ['p1']],
    ['the deletion of the sub-agent', ['session.deleted', { sessionID: 'sub' }], [], ['p1']],
    ['the end of the root', idle('root'), [{ permission: null }], []],
    ['the same request again', asked('root', 'p1'), [], ['p1', 'p2']],
  ])('keeps one queue for a session and its sub-agents: %s', async (_, event, changes, left) => {
    const { events, send, told } = await listen();
    await send(child('sub', 'root'), asked('root', 'p1'), asked('sub', 'p2'), event);

    // The request of 'sub' is filed under 'root', so every message names the root session.
    const all = [{ permission: { id: 'p1' } }, ...changes].map((change) => ({
      directory,
      sessionID: 'root',
      ...change,
    }));
    expect(told('workspacePendingPermissionChanged')).toMatchObject(all);
    expect(events.pendingPermissionStore.snapshot().map(({ permission }) => permission.id)).toEqual(left);
  });

  // A rule answers only if it covers all the patterns asked for: 'git status' does not carry 'rm
  // -r x' along. A rule without patterns answers a request without patterns and no other.
  it.each([
    [['git status'], ['git status'], true],
    [['git status', 'ls'], ['ls'], true],
    [['git status'], ['git status', 'rm -r x'], false],
    [[], [], true],
    [[], ['rm -r x'], false],
  ])('a rule for %j answers a request for %j: %s', async (allowed, wanted, answers) => {
    const { events, host, send } = await listen();
    events.alwaysAllowStore.addRule(directory, 'bash', allowed);
    await send(asked('a', 'p', wanted));

    // The first value is the id generated from the folder, not the 'ws_1' that the server and
    // `getWorkspaceByPath` use.
    const answer = [WorkspaceState.generateId(directory), 'a', 'p', 'always'];
    expect(host.postPermissionReply.mock.calls).toEqual(answers ? [answer] : []);
  });

  // A rule for 'edit' also answers 'write' on the same path, but not 'file_delete'. An
  // 'external_directory' rule reaches below its folder only if it ends in a separator, so '/p/'
  // covers '/p/src/a' but not '/p-2/a'. A match on the checkout pattern alone is enough for 'grep'
  // but not for 'bash', where the full command has to match.
  it.each([
    ['edit', '/p', 'write', ['/p'], undefined, true],
    ['write', '/p/a', 'edit', ['/p'], undefined, false],
    ['edit', '/p', 'file_delete', ['/p'], undefined, false],
    ['bash', 'git push', 'bash', ['cd * && git push'], 'git push', false],
    ['bash', 'cd * && git push', 'bash', ['cd * && git push'], 'git push', true],
    ['grep', 'a', 'grep', ['*: a'], 'a', true],
    ['bash', 'cd * && ls', 'bash', ['ls'], undefined, false],
    ['external_directory', '/p/', 'external_directory', ['/p/src/a'], undefined, true],
    ['external_directory', 'C:\\p\\', 'external_directory', ['C:\\p\\src\\'], undefined, true],
    ['external_directory', '/p/', 'external_directory', ['/p-2/a'], undefined, false],
    ['external_directory', '/p', 'external_directory', ['/p/a'], undefined, false],
    ['external_directory', '/p/', 'edit', ['/p/a'], undefined, false],
  ] as const)('a rule for %s %s answers %s %j (in the checkout %s): %s', async (...row) => {
    const [allowed, rule, permission, patterns, checkoutPattern, answers] = row;
    const { events, host, send } = await listen();
    events.alwaysAllowStore.addRule(directory, allowed, [rule]);
    const [type, properties] = asked('a', 'p', [...patterns]);
    // `JSON.stringify` drops an undefined `checkoutPattern`, so those rows send an event without
    // the field.
    await send([type, { ...properties, permission, checkoutPattern }]);
    expect(host.postPermissionReply).toHaveBeenCalledTimes(answers ? 1 : 0);
  });
});
