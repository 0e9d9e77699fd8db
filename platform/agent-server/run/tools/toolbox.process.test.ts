/*
 * Runs an agent against a scripted model and checks what its tools return to the model, publish as
 * events and leave in the stored session. A test queues tool calls as the model's replies, lets
 * the run make them, and compares the results in the order of the calls. Where a tool talks to the
 * outside, a small local HTTP server plays the web site, the proxy or the host application. Tests
 * that act during a run first wait for an event or a condition, so that the action cannot come too
 * early.
 */
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { failure, startAgent } from '../../testing/agent-activity.ts';
import { localEntry } from '../../testing/mcp-fixtures.ts';
import { until, writeTestFile } from '../../testing/running-server.ts';

/**
 * Port 0 lets the system choose a free port, so the address is known only after "listening". Open
 * connections are closed as well, because `close()` alone would wait for a response that never
 * ends, as in the abort test. Call it inside a test, since it registers its clean-up there.
 */
async function serve(listener: RequestListener): Promise<string> {
  const server = createServer(listener).listen(0, '127.0.0.1');
  onTestFinished(() => server.close().closeAllConnections());
  await once(server, 'listening');
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test('a question waits for its answer or its dismissal', async () => {
  const agent = await startAgent();
  const { server, id: sessionID } = agent;
  const questions = [{ question: 'Which?', options: [{ label: 'A' }, { label: 'B' }], multiple: true }];
  const ask = { call: 'question', input: { questions } };
  // Not awaited here: the results come only after both questions have been settled below.
  const results = agent.results({ ...ask, id: 'first' }, ask);

  const { id } = (await agent.events.next('question.asked')).properties;
  expect(await server.ok('GET', `${server.agent}/question`)).toMatchObject([
    { id, sessionID, questions, tool: { callID: 'first' } },
  ]);
  const reply = async (from: string) =>
    (await server.call('POST', `${server.agent}/question/${id}/reply`, { sessionID: from, answers: [['A', 'B']] }))
      .status;
  // The replies are sent one after the other. One from a foreign session gets 404 and leaves the
  // question open, which the 200 after it proves. The last one gets 404 because the question has
  // been answered by then.
  expect([await reply((await server.createSession()).id), await reply(sessionID), await reply(sessionID)]).toEqual([
    404, 200, 404,
  ]);
  const second = (await agent.events.next('question.asked')).properties.id;
  await server.ok('POST', `${server.agent}/question/${second}/reject`, { sessionID });
  expect(await results).toEqual(['Which?\nAnswer: A, B', failure('dismissed')]);
});

test("sub-agents run in parallel in their own sessions, and their changes belong to the caller's turn", async () => {
  const agents = {
    seer: { mode: 'subagent', hidden: true, model: 'scripted/other', prompt: 'You see.' },
    // Works with the caller's model.
    guest: { mode: 'subagent', model: 'missing/other' },
  };
  const agent = await startAgent({ configuration: { agent: agents } });
  const { provider, server } = agent;
  // The caller's first prompt is "Go", so this branch gives its closing answer. All other requests
  // come from sub-agents, whose first prompt is their task.
  provider.otherwise = async ({ prompts: [task], results }) => {
    if (task === 'Go') return 'Done';
    // Neither gets on before both have begun.
    await until(() => provider.calls.length >= 3);
    if (task === 'Fail') return { status: 400, body: 'Out of order' };
    // The writer is asked twice: without results it calls the tool, and with the result of that
    // call it ends with the text that its caller receives.
    return results.length > 0 ? 'I wrote it' : [{ call: 'write', input: { filePath: 'made', content: 'x' } }];
  };
  const task = (name: string, prompt: string) => ({
    call: 'subagent',
    input: { agent: name, prompt, background: false },
  });
  // The first request is the caller's and the next two are the sub-agents', which makes the three
  // that the provider waits for. If the sub-agents ran in turn, the count would stop at two and
  // the first would never get its answer.
  provider.reply([task('seer', 'Write'), task('guest', 'Fail'), task('build', 'No')]);
  const { tools } = await agent.run();

  expect(provider.calls.at(-1)?.results).toEqual(['I wrote it', failure('Out of order'), failure('no sub-agent')]);
  // The model calls the tool "subagent", but the call is stored under the name "task".
  expect(tools.map(({ tool }) => tool)).toEqual(['task', 'task', 'task']);
  const { session } = await server.snapshot(String(tools[0]?.state.metadata?.sessionID));
  expect(session).toMatchObject({ parentID: agent.id, agent: 'seer', outcome: 'completed' });
  // Found by its prompt, not by its position, because the parallel sub-agents may reach the
  // provider in either order.
  const ofSeer = provider.calls.find(({ system }) => system.startsWith('You see.'));
  expect(ofSeer?.body).toMatchObject({ model: 'other' });
  expect(ofSeer?.tools).not.toContain('subagent');
  // The file was written in the sub-agent's session, yet the diff of the caller's session has to
  // contain it.
  expect(await server.ok('GET', `${server.agent}/session/${agent.id}/diff`)).toMatchObject([
    { file: agent.path('made') },
  ]);
});

test('the list of steps is published and stored, and a skill is listed and loaded', async () => {
  const skill = '---\nname: report\ndescription: Writes reports\n---\nBegin with the result.';
  const agent = await startAgent({ files: { '.zarn/skills/report/SKILL.md': skill } });
  const todos = [{ id: '1', content: 'Look', status: 'pending' }];
  // The result of the writing call is skipped. What the reading call returns must equal the
  // published list, so both are compared with the same input.
  const [, list = '', loaded] = await agent.results(
    { call: 'todowrite', input: { todos } },
    { call: 'todoread' },
    { call: 'skill', input: { name: 'report' } },
  );
  expect([JSON.parse(list), (await agent.events.next('todo.updated')).properties.todos]).toEqual([todos, todos]);
  // The system prompt of the first request has only the name and description of the skill. Its
  // full text, with the folder it lies in, comes when the skill is loaded.
  expect(agent.provider.calls[0]?.system).toContain('- report: Writes reports');
  expect(loaded).toContain(`${agent.path('.zarn/skills/report')}\n\n${skill}`);
});

test('a web page is returned as text, and each address of a redirect is checked', async () => {
  const page =
    '<title>T</title><script>a<b</script><h2>Head</h2><ul><li>1 &lt; 2 &#x597d;<li><a href="/x">link</a></ul>';
  // "/to/page" redirects to "/page", a relative address that has to be resolved against the one
  // that sent it. Writing as latin1 sends each character as one byte, so "/old" delivers the two
  // GBK bytes of one Chinese character. Byte 0x80 is the euro sign because the web's encoding
  // standard reads the label iso-8859-1 as windows-1252.
  const origin = await serve(({ url = '' }, response) => {
    if (url.startsWith('/to')) response.writeHead(302, { Location: url.slice(3) }).end();
    else if (url === '/page') response.writeHead(200, { 'Content-Type': 'text/html' }).end(page);
    else if (url === '/old')
      response.writeHead(200, { 'Content-Type': 'text/plain; charset=gbk' }).end('\xc4\xe3', 'latin1');
    else if (url === '/prices')
      response.writeHead(200, { 'Content-Type': 'text/plain; charset=iso-8859-1' }).end('18 \x80', 'latin1');
    else if (url === '/huge') response.end(Buffer.alloc(6_000_000, 'x'));
    else response.writeHead(404).end('Not here');
  });
  // The rule matches the target of the redirect and not "/to/admin" itself, so the refusal can
  // only come from the check of the second address.
  const agent = await startAgent({ permission: { webfetch: { [`${origin}/admin`]: 'deny' } } });
  const urls = [
    ...['/to/page', '/old', '/prices', '/huge', '/missing'].map((path) => origin + path),
    'file:///etc/passwd',
    `${origin}/to/admin`,
  ];
  // The seven calls fit into one group of at most eight and may overlap, but their results keep
  // the order of the addresses. The huge page has 6,000,000 bytes, above the limit of 5,242,880.
  expect(await agent.results(...urls.map((url) => ({ call: 'webfetch', input: { url } })))).toEqual([
    'T\n\n## Head\n\n- 1 < 2 好\n- link (/x)',
    '你',
    '18 €',
    ...['larger than', 'status 404\nNot here', 'Not an http', `deny "webfetch" for: ${origin}/admin`].map(failure),
  ]);
});

test('an abort during a download ends the run and closes the connection', async () => {
  let open = 0;
  // The response is never ended, so the tool stays in the middle of reading the body. The count
  // falls again only when the connection closes.
  const origin = await serve((_, response) => {
    open += 1;
    response.on('close', () => (open -= 1)).write('The first bytes');
  });
  const agent = await startAgent();
  agent.provider.reply([{ call: 'webfetch', input: { url: origin } }]);
  await agent.prompt();
  // The abort has to meet a running download. Sent earlier, it could end the run before any
  // connection was open.
  await until(() => open === 1);
  await agent.post('abort');
  expect(await agent.ended()).toMatchObject({ outcome: 'interrupted', tools: [{ state: { status: 'error' } }] });
  await until(() => open === 0);
});

test.each([
  [{}, 'http://127.0.0.2/page from the proxy'],
  [{ NO_PROXY: '*' }, failure('')],
])('a proxy address without a scheme is used, with %j', async (exceptions, result) => {
  // Like many company proxies, it refuses a tunnel to port 80.
  const proxy = createServer((request, response) => response.end(`${request.url} from the proxy`));
  // A client that asks for a tunnel even for plain http gets this 403. Only a request that names
  // the full address reaches the handler above, which is why the expected text begins with the
  // whole URL.
  proxy.on('connect', (_, socket) => socket.end('HTTP/1.1 403 Forbidden\r\n\r\n')).listen(0, '127.0.0.1');
  onTestFinished(() => proxy.close().closeAllConnections());
  await once(proxy, 'listening');
  const address = `127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  const agent = await startAgent({ variables: { http_proxy: address, no_proxy: '', ...exceptions } });
  // Nothing listens there, so only the proxy can answer.
  expect(await agent.results({ call: 'webfetch', input: { url: 'http://127.0.0.2/page' } })).toEqual([result]);
});

test('a proposal contains what its card needs, or the model is told what is missing', async () => {
  const agent = await startAgent({ variables: { TZ: 'Asia/Shanghai' } });
  // Puts a schedule into an otherwise complete proposal, so that a failure can only be due to the
  // schedule.
  const propose = (schedule: object) => ({
    call: 'automation_propose',
    input: { name: 'N', instructions: 'I', schedule },
  });
  // This `once` is the first result and hides the imported function of the same name within the
  // test.
  const [once = '', ...others] = await agent.results(
    ...[
      { kind: 'once', at: '2099-01-01T08:00' },
      { kind: 'once', at: '2001-01-01T08:00' },
      { kind: 'weekly', hour: 9 },
    ].map(propose),
  );
  // The model gives a local time without a zone. 08:00 in Shanghai, eight hours ahead of UTC, is
  // midnight UTC, hence `Date.UTC(2099, 0, 1)`.
  const schedule = { kind: 'once', at: Date.UTC(2099, 0, 1), timezone: 'Asia/Shanghai' };
  expect(JSON.parse(once)).toMatchObject({
    kind: 'automation-proposal',
    proposal: { name: 'N', instructions: 'I', schedule },
  });
  expect(others).toEqual([failure('future'), failure('daysOfWeek')]);
  expect((await agent.server.snapshot(agent.id)).messages[1]?.parts[0]).toMatchObject({ tool: 'automation.propose' });
});

test('the office set-up asks the host, and the tools that it connects are there in the next step', async () => {
  const agent = await startAgent({ permission: { fennor_refuse: 'ask' } });
  const { server, provider } = agent;
  let asked: unknown;
  // Plays the host application. It adds the MCP server to the configuration before it answers, so
  // the server is known when the set-up call returns and the tools are listed anew for the next
  // step.
  const origin = await serve(async (request, response) => {
    asked = [request.headers.authorization, JSON.parse(await text(request))];
    writeTestFile(server.globalFile, { ...provider.configuration(), mcp: { fennor: localEntry(agent.path('pids')) } });
    response.end('{"status":"ready"}');
  });
  const plugin = '../config/velmor-office-plugin';
  agent.write(`${plugin}/desktop.json`, { url: `${origin}/setup`, token: 'for-the-host' });
  await server.ok('POST', `${server.managing}/plugins`, { spec: pathToFileURL(agent.path(plugin)).href });

  // One reply for each step: the tools of the new server can be called only in the step after the
  // set-up.
  provider.reply(
    [{ call: 'setup_office', input: { app: 'fennor' } }],
    [{ call: 'fennor_look' }, { call: 'fennor_refuse' }],
  );
  provider.reply([{ call: 'fennor_hang' }]);
  await agent.prompt();
  expect(await agent.permit('once')).toEqual(['fennor_refuse', '*']);
  // Waits until the newest event shows the hanging call as running, so that the abort interrupts
  // the call itself.
  await until(() => JSON.stringify(agent.events.all.at(-1)).match(/fennor_hang.*running/));
  await agent.post('abort');

  expect((await agent.ended()).outcome).toBe('interrupted');
  expect(asked).toEqual([
    'Bearer for-the-host',
    { app: 'fennor', scope: 'global', directory: server.workspace, sessionId: agent.id },
  ]);
  // Request 0 carries the prompt, request 1 the result of the set-up, and request 2 the results of
  // the two calls after it.
  expect(provider.calls[2]?.results).toEqual([
    expect.stringContaining(`"folder":"${server.workspace}"`),
    failure('Not\ntoday'),
  ]);
});

test('an MCP server is told which calls the model has made in one message', async () => {
  const agent = await startAgent({ configuration: { mcp: { own: localEntry('/dev/null') } } });
  const look = { call: 'own_look' };
  // The server's answer repeats the message ID that it was told, and the expression takes it out
  // of the text.
  const messages = async () =>
    (await agent.results(look, look)).map((result) => /"messageID":"(\w+)"/.exec(result)?.[1]);
  const [first, second] = await messages();
  expect(first).toMatch(/^msg_/);
  expect(second).toBe(first);
  expect(await messages()).not.toContain(first);
});

test('a scheduled run also gets the tools of an MCP server that starts too slowly for a user who waits', async () => {
  const scheduled = await startAgent({ session: { source: 'cron' } });
  const { server, provider } = scheduled;
  // Holds the server back until the file "ready" exists, then replaces the shell with the real
  // command. The extra "sh" in the command below becomes `$0`, so that `"$@"` begins with the
  // server's own command.
  const wait = `until [ -e '${scheduled.path('ready')}' ]; do sleep 0.05; done; exec "$@"`;
  const slow = { type: 'local', command: ['sh', '-c', wait, 'sh', ...localEntry(scheduled.path('pids')).command] };
  // The answer itself says whether the slow tool was offered, so the stored message is enough to
  // check it.
  provider.otherwise = ({ prompts, tools }) => {
    const task = prompts.at(-1);
    // The server starts only when the user's run has stopped waiting for it.
    if (task === 'And now?') scheduled.write('ready', '');
    return `${task}: ${tools.includes('slow_look')}`;
  };
  // Uses up the first prompt of the session, which counts as the job's. The next prompt in the
  // same session is therefore treated as a user's, although the source is still "cron".
  await scheduled.run('Every day');
  writeTestFile(server.globalFile, { ...provider.configuration(), mcp: { slow } });
  // The user asks about the report, in the job's own session.
  await scheduled.prompt('And now?');
  // A new session is needed, because only its first prompt counts as a scheduled run and waits for
  // the slow server.
  const next = await server.createSession({ source: 'cron' });
  await server.prompt(next.id, 'Every month');
  await scheduled.events.next('session.idle', next.id);
  expect(JSON.stringify((await server.snapshot(next.id)).messages)).toContain('Every month: true');
  const question = provider.calls.find(({ prompts }) => prompts.includes('And now?'));
  expect(question?.tools).not.toContain('slow_look');
});
