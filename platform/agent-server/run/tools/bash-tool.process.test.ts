/*
 * Lets a scripted provider call the shell tool with real commands, and checks what comes back to
 * the model, what the event stream shows and which processes are left. Commands that start
 * long-lived processes write their ids to the file `pids` in the agent's folder, and the tests
 * read that file to see who is still alive. Output and secrets come first, then announced file
 * changes, then the killing of processes.
 */
import { expect, test } from 'vitest';
import { type AgentActivity, failure, startAgent } from '../../testing/agent-activity.ts';
import { livingProcesses, notedProcesses } from '../../testing/mcp-fixtures.ts';
import { until } from '../../testing/running-server.ts';
import { SCRIPTED_KEY } from '../../testing/scripted-provider.ts';

const bash = (command: string, more = {}) => ({ call: 'bash', input: { command, ...more } });

/** Three processes that ignore SIGTERM, one of them in another process group. */
const STUBBORN =
  'trap "" TERM; sleep 600 & echo $! >> pids; set -m; sleep 600 & echo $! >> pids; echo $$ >> pids; wait';
/**
 * The shell itself ends at once and leaves the `sleep` behind.
 */
const IN_BACKGROUND = 'sleep 600 & echo $! >> pids';

test('the output of a command is limited and readable, and includes how the command ended', async () => {
  const agent = await startAgent();
  // The first command prints 30 million lines of 7 bytes, about 210 MB, which has to come back as
  // 32 KiB at most.
  const [flood = '', ...others] = await agent.results(
    bash('echo first; yes 你好 | head -n 30000000; echo last; exit 2'),
    bash('printf "\\033[31mred\\033[0m" >&2'),
    bash('cat'),
    bash('head -c 100000 /dev/urandom'),
    bash('kill -9 $$'),
    bash('yes', { timeout: 300 }),
  );
  // Both ends of the output must survive. Around the note only whole characters are allowed, so a
  // cut through the bytes of one would leave a replacement character and fail here.
  expect(flood).toMatch(/^first\n[你好\n]+\[… too long.*][你好\n]+last\n\n\[Exit code 2]$/);
  expect(Buffer.byteLength(flood)).toBeLessThanOrEqual(32 * 1024);
  expect(others).toEqual([
    'red',
    '(no output)',
    expect.stringContaining('binary'),
    '[Killed by SIGKILL]',
    failure('timed out'),
  ]);
});

test('a command sees no secret, and one that digs a secret up cannot show it', async () => {
  const variables = { PLEXA_API_KEY: 'secret-of-the-router', VELMOR_MCP_INPUT_A: 'secret-typed-in', PLAIN: 'kept' };
  const agent = await startAgent({ variables: { ...variables, LOG_LEVEL: 'info' } });
  const { tokens, root } = agent.server;
  const secrets = [SCRIPTED_KEY, tokens.client, tokens.host, variables.PLEXA_API_KEY, variables.VELMOR_MCP_INPUT_A];
  // Reads the environment of the process that started the shell, where zero bytes separate the
  // entries.
  const dig = 'tr "\\0" "\\n" < /proc/$PPID/environ';
  // The second command holds on until the file `go` exists, so that its output can be observed
  // while it is still running.
  agent.provider.reply([bash('env'), bash(`${dig} | tee found; until [ -e go ]; do sleep 0.02; done`)]);
  agent.provider.reply(
    [
      { call: 'read', input: { filePath: 'found' } },
      { call: 'grep', input: { pattern: '=' } },
    ],
    'Done',
  );
  await agent.prompt();
  // The progress of the running command must already show the dug-up line, because live output is
  // a way out for secrets too.
  await until(() => JSON.stringify(agent.events.all.at(-1)).match(/"running".*HALDEN_TOKEN=/));
  agent.write('go', '');
  await agent.ended();

  // The second request to the provider carries the results of the first reply's calls.
  const [environment, dug] = agent.provider.calls[1]?.results ?? [];
  expect(environment?.split('\n')).toEqual(expect.arrayContaining([`HOME=${root}/user`, 'PLAIN=kept']));
  expect(environment).not.toMatch(/^(HALDEN_|ZARN_|PLEXA_|VELMOR_|XDG_|SCRIPTED_|LOG_LEVEL)/m);
  // Proves that the digging worked and the value was masked. Without it, a command that found
  // nothing would pass the check below.
  expect(dug).toContain('HALDEN_TOKEN=[secret]');
  // Three ways out are searched together: the events, the server's own output and the requests to
  // the provider.
  const shown = JSON.stringify([agent.events.all, agent.server.output, agent.provider.calls.map(({ body }) => body)]);
  expect(secrets.filter((secret) => shown.includes(secret))).toEqual([]);
});

test('what the user has typed for an MCP server stays readable in their own files', async () => {
  const settings = 'host=db.example.com';
  const agent = await startAgent({ variables: { VELMOR_MCP_INPUT_A: 'db.example.com' }, files: { settings } });
  const results = await agent.results(bash('cat settings'), { call: 'read', input: { filePath: 'settings' } });
  // Both tools return the line unchanged; `read` only puts the line number and a tab before it.
  expect(results).toEqual([settings, `1\t${settings}`]);
});

test('the files that a command touched are announced after its result', async () => {
  const agent = await startAgent({ files: { same: '', changed: '', 'old/gone': '' } });
  await agent.results(bash('echo x > changed; rm old/gone; mkdir new node_modules; touch new/made node_modules/x'));
  const events = agent.events.of(agent.id);
  const changes = events.flatMap(({ type, properties }) =>
    type === 'file.watcher.updated' ? `${properties.event} ${properties.file.slice(agent.path('/').length)}` : [],
  );
  // The untouched `same`, the folder `new` itself and everything in `node_modules` are left out.
  expect(changes).toEqual(['change changed', 'add new/made', 'unlink old/gone']);
  const first = events.findIndex(({ type }) => type === 'file.watcher.updated');
  // The event just before the first change must be the one that completes the call.
  expect(events[first - 1]?.properties).toMatchObject({ part: { state: { status: 'completed' } } });
});

test('a command that never ends is killed with all it started', async () => {
  const agent = await startAgent();
  // The timeout leaves the shell enough time to note all three ids, which the count below depends
  // on.
  expect(await agent.results(bash(`echo begun; ${STUBBORN}`, { timeout: 10_000 }))).toEqual([
    failure('begun\n\n.*timed out'),
  ]);
  expect(notedProcesses(agent.path('pids'))).toHaveLength(3);
  // Killing only the shell's own process group would miss the one process that has moved to
  // another, and this wait would not end well.
  await until(() => livingProcesses(agent.path('pids')).length === 0);
});

test.each<[string, (agent: AgentActivity) => Promise<unknown>]>([
  ['an abort', (agent) => agent.post('abort')],
  ['the stop of the server', ({ server }) => server.stop()],
  ['the next start of a killed server', ({ server }) => server.stop('SIGKILL').then(() => server.start())],
])('no command outlives %s, not even one that a sub-agent left in the background', async (_, end) => {
  const agent = await startAgent();
  const subAgent = { call: 'subagent', input: { agent: 'general', prompt: 'Serve' } };
  // The first reply starts three calls. The second goes to the sub-agent, which leaves a process
  // behind and then finishes with "It runs".
  agent.provider.reply([bash(IN_BACKGROUND), subAgent, bash(STUBBORN)], [bash(IN_BACKGROUND)], 'It runs');
  await agent.prompt();
  // One process from the background command, one from the sub-agent's and three stubborn ones make
  // five.
  await until(() => livingProcesses(agent.path('pids')).length === 5);
  // An answer shows that the server is past the step in which it notes the command.
  await agent.server.ok('GET', '/health');
  await end(agent);
  await until(() => livingProcesses(agent.path('pids')).length === 0);
});
