/*
 * Drives a started agent server through its HTTP routes while a scripted provider plays the model,
 * and checks what a client sees in answers, snapshots and the event stream. The tests that prompt
 * set the provider's replies first, because the run asks for them as soon as the prompt is
 * accepted. They then wait for an event or poll with `until` before asserting, since a run goes on
 * after its request has been answered. Session state is read back through the server's own routes.
 */
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startAgent } from './testing/agent-activity.ts';
import { livingProcesses, localEntry } from './testing/mcp-fixtures.ts';
import { until, writeTestFile } from './testing/running-server.ts';

test.each(['openai', 'anthropic'] as const)(
  'a prompt in a newly registered folder creates a file (%s)',
  async (protocol) => {
    const { server, provider, events } = await startAgent({ protocol });
    // The space and the non-ASCII characters must survive JSON bodies, events and the diff, all of
    // which carry this path below.
    const folderPath = join(server.root, '我的 project');
    const file = join(folderPath, 'hello.txt');
    writeTestFile(join(folderPath, '.zarn', 'zarn.jsonc'), { permission: 'ask' });
    // Two model answers make up one run: the first ends in a tool call, and 'Done' follows once
    // the tool has its result. The snapshot therefore holds two assistant messages with the same
    // parent.
    provider.reply(
      [{ text: 'Writing' }, { call: 'write', input: { filePath: 'hello.txt', content: 'Hello\n' } }],
      'Done',
    );

    const { workspace } = await server.ok('POST', '/workspaces/local', {
      folderPath,
      name: 'Project',
      preset: 'default',
    });
    const { id } = await server.ok('POST', `/w/${workspace.id}/zarn/session`, {});
    const session = `/w/${workspace.id}/zarn/session/${id}`;
    const prompt = { messageID: 'msg_1', parts: [{ type: 'text', text: 'Greet me' }] };
    // 204 only says that the prompt was accepted. What the run does has to be awaited on the event
    // stream.
    expect((await server.call('POST', `${session}/prompt_async`, prompt)).status).toBe(204);

    const asked = await events.next('permission.asked', id);
    const request = { directory: folderPath, patterns: [folderPath], metadata: { path: file } };
    expect(asked).toMatchObject({ folder: folderPath, properties: request });
    // The run is held at the question, so nothing may have been written before the reply.
    expect(existsSync(file)).toBe(false);
    // A function, because it is asked twice: the session is listed as busy while the permission is
    // pending, and the list is empty after the run.
    const active = () => server.ok('GET', `/workspace/${workspace.id}/zarn2/api/session/active`);
    expect(await active()).toEqual({ data: { [id]: { type: 'busy' } } });
    await server.ok('POST', `${session}/permissions/${asked.properties.id}`, { response: 'once' }, { as: 'client' });
    await events.next('session.idle', id);

    expect(readFileSync(file, 'utf8')).toBe('Hello\n');
    expect(await active()).toEqual({ data: {} });
    expect((await server.ok('GET', `/workspace/${workspace.id}/sessions/${id}/snapshot?limit=300`)).item).toMatchObject(
      {
        session: { id, outcome: 'completed' },
        status: { type: 'idle' },
        messages: [
          { info: { id: 'msg_1', role: 'user' }, parts: [{ text: 'Greet me' }] },
          {
            info: { parentID: 'msg_1' },
            parts: [{ text: 'Writing' }, { tool: 'write', state: { status: 'completed' } }],
          },
          { info: { parentID: 'msg_1' }, parts: [{ text: 'Done' }] },
        ],
      },
    );
    expect(await server.ok('GET', `${session}/diff?messageID=msg_1`)).toMatchObject([{ file, status: 'added' }]);
    // The `message.` events are dropped and the order of the rest is compared exactly, so a new or
    // moved event on this path fails here.
    expect(events.of(id).flatMap(({ type }) => (type.startsWith('message.') ? [] : type))).toEqual([
      ...['session.created', 'session.status', 'session.updated', 'permission.asked', 'permission.replied'],
      ...['file.edited', 'file.watcher.updated', 'session.updated', 'session.status', 'session.idle'],
    ]);
    // This looks at the events of every session, so nothing at all may have followed the end of
    // the run.
    expect(events.all.at(-1)?.type).toBe('session.idle');
  },
);

test('a stream that opens just after a quick run in a worktree still reports its end', async () => {
  const { server, provider, events } = await startAgent();
  const worktree = join(server.workspace, 'worktree');
  mkdirSync(worktree);
  const { id } = await server.createSession({}, { headers: { 'x-zarn-directory': worktree } });
  provider.otherwise = 'Done';
  // An attempt counts only if prompt, run and opening the stream took less than 3000 ms together.
  // After 3200 ms, say, the repeat might be over, so `until` gets undefined and the next attempt
  // prompts again.
  const { idle, late } = await until(async () => {
    const before = performance.now();
    await server.prompt(id, 'Go');
    const idle = await events.next('session.idle', id);
    const late = await server.events(`${server.agent}/event`);
    // The server repeats the end of a run for three seconds.
    return performance.now() - before < 3000 ? { idle, late } : undefined;
  });

  // The event is filed under the worktree, while its properties name the workspace to which the
  // session belongs.
  expect(idle).toMatchObject({ folder: worktree, properties: { directory: server.workspace } });
  expect((await late.next('session.idle')).properties).toEqual(idle.properties);
  const listed = async (query: string) => (await server.ok('GET', `${server.managing}/sessions?${query}`)).items.length;
  // The plain list has only the session that `startAgent` made. The one in the worktree joins it
  // when it is named, which makes 2.
  expect([await listed('roots=false'), await listed(`includeSessionId=${id}`)]).toEqual([1, 2]);
  // Of these 3001 ids only the first exists. They travel in the body, and the unknown ones must
  // neither fail the request nor add items.
  const includeSessionIds = [id, ...Array.from({ length: 3000 }, (_, number) => `${id}${number}`)];
  const named = await server.ok('POST', `${server.managing}/sessions/list?roots=true`, { includeSessionIds });
  expect(named.items).toHaveLength(2);
});

test('a busy session is forked as it stands, keeps its messages, and is deleted after its run has ended', async () => {
  const agent = await startAgent();
  const { server, events, id } = agent;
  const todos = [{ id: '1', content: 'Wait', status: 'in_progress' }];
  // The second answer stops after 'Half' and never finishes, which keeps the session busy for the
  // steps below.
  agent.provider.reply([{ call: 'todowrite', input: { todos } }], [{ text: 'Half' }, 'silence']);
  await agent.prompt('Go', { messageID: 'msg_1' });
  // Message 0 is the prompt, 1 the tool call and 2 the unfinished answer. A missing message or an
  // empty part list makes `until` try again.
  await until(async () => (await server.snapshot(id)).messages[2]?.parts.length);

  expect((await server.snapshot(id)).todos).toEqual(todos);
  // A message cannot be deleted while its session is running. The same request succeeds on the
  // fork further down, where no run is active.
  expect((await server.call('DELETE', `${server.agent}/session/${id}/message/msg_1`)).status).toBe(409);
  const fork = await agent.post('fork');
  await server.ok('DELETE', `${server.managing}/sessions/${id}`);
  await events.next('session.deleted', id);

  // Deleting has to end the run first, so the idle event comes before the deletion.
  expect(events.of(id).slice(-2)).toMatchObject([{ type: 'session.idle' }, { type: 'session.deleted' }]);
  expect((await server.call('GET', `${server.managing}/sessions/${id}/snapshot`)).body.code).toBe('session_not_found');
  const { messages } = await server.snapshot(fork.id);
  // No run continues in the fork, so its copy of the half answer is marked as aborted but keeps
  // its text.
  expect(messages[2]).toMatchObject({ info: { error: { name: 'MessageAbortedError' } }, parts: [{ text: 'Half' }] });
  await server.ok('DELETE', `${server.agent}/session/${fork.id}/message/${messages[2]?.info.id}`);
  expect((await server.snapshot(fork.id)).messages).toHaveLength(2);
});

test("one request deletes many sessions, as if each were deleted alone, and none of another project's", async () => {
  const agent = await startAgent();
  const { server, events, id: busy } = agent;
  const folderPath = join(server.root, 'other');
  mkdirSync(folderPath);
  const { workspace } = await server.ok('POST', '/workspaces/local', { folderPath });
  const other = await server.ok('POST', `/w/${workspace.id}/zarn/session`, {});
  const idle = await server.createSession();
  const kept = await server.createSession();
  agent.provider.reply([{ text: 'Half' }, 'silence']);
  await agent.prompt('Go');
  await until(async () => (await server.snapshot(busy)).messages[1]?.parts.length);

  // An unknown id and one of another workspace are mixed in: they must be skipped without failing
  // the request for the other two.
  const sessionIds = ['ses_gone', other.id, busy, idle.id];
  await server.ok('POST', `${server.managing}/sessions/delete`, { sessionIds });
  // The busy session stands before the idle one in the list, and the next check relies on its
  // deletion having been reported by now.
  await events.next('session.deleted', idle.id);
  expect(events.of(busy).slice(-2)).toMatchObject([{ type: 'session.idle' }, { type: 'session.deleted' }]);
  const { items } = await server.ok('GET', `${server.managing}/sessions`);
  expect(items).toMatchObject([{ id: kept.id }]);
  expect((await server.ok('GET', `/workspace/${workspace.id}/sessions`)).items).toHaveLength(1);
});

test('SIGTERM ends the runs, reports that on the stream, and also kills programs that ignore it', async () => {
  const agent = await startAgent();
  const { server, events, id } = agent;
  const pids = join(server.root, 'pids');
  writeTestFile(server.globalFile, { ...agent.provider.configuration(), mcp: { local: localEntry(pids, 'stubborn') } });
  agent.provider.reply([
    { call: 'todowrite', input: { todos: [{ id: '1', content: 'Sleep', status: 'in_progress' }] } },
    { call: 'bash', input: { command: `trap "" TERM; echo $$ >> "${pids}"; sleep 600` } },
  ]);
  await agent.prompt();
  await until(() => livingProcesses(pids).length === 3);

  expect(await server.stop()).toBe(0);
  // Only when the stream has closed are the last two events certain to be the final ones.
  await events.ended;
  expect(events.all.slice(-2)).toMatchObject([
    { type: 'session.idle', properties: { outcome: 'interrupted' } },
    { type: 'server.instance.disposed', properties: { directory: server.workspace } },
  ]);
  await until(() => livingProcesses(pids).length === 0);
  await server.start();
  expect(await server.snapshot(id)).toMatchObject({
    session: { outcome: 'interrupted' },
    todos: [{ status: 'cancelled' }],
  });
  expect(server.output).toEqual({ stdout: expect.not.stringMatching(/WARN|ERROR/), stderr: '' });
});

test('the pages of a search give every session once', async () => {
  const { server } = await startAgent();
  const made = await Promise.all(
    ['Plan A', 'plan b', 'PLAN C', 'Other'].map((title) => server.createSession({ title })),
  );
  const route = `${server.managing}/zarn2/api/session?search=plan`;
  const first = await server.ok('GET', `${route}&limit=2`);
  // Three titles match regardless of case. With a limit of 2 the first page leaves one session for
  // the second, whose empty cursor marks the end.
  const second = await server.ok('GET', `${route}&cursor=${first.cursor.next}`);
  // The sessions are created in parallel, so they are compared as sets, without regard to order.
  expect(new Set([...first.data, ...second.data])).toEqual(new Set(made.slice(0, 3)));
  expect(second.cursor).toEqual({});
});
