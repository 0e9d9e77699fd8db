/*
 * Drives a running agent server from outside against a scripted model provider and checks the
 * events, requests, stored messages and files that come of it. Each test queues what the model
 * will answer with `provider.reply`, or sets `provider.otherwise` for calls that find nothing
 * queued, then sends a prompt and waits for `ended()` or `failure()`. One reply is used up by one
 * request to the model, so the order of the queue decides which step of a run gets which answer.
 * The first block runs once for each wire protocol; the tests after it do not name a protocol.
 * Waiting is done on events or with `until`, because a prompt returns before its run is over.
 */
import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { AgentActivity, startAgent } from '../testing/agent-activity.ts';
import type { ReadEvent } from '../testing/event-reader.ts';
import { until } from '../testing/running-server.ts';
import { type Reply, SCRIPTED_KEY, type Step } from '../testing/scripted-provider.ts';
import type { ModelCall } from '../testing/scripted-requests.ts';
import { SCRIPTED_SIGNATURE } from '../testing/scripted-wire.ts';

/**
 * Shortens an event to one line, so that a whole run can be compared as a list of strings. An
 * updated part shows its full text so far, while a delta shows just the new piece after a plus
 * sign: "Hm" and then ", a file" give `reasoning Hm`, `+ , a file`, `reasoning Hm, a file`.
 */
function lineOf({ type, properties }: ReadEvent): string {
  if (type === 'session.status') return `status ${properties.status.type}`;
  if (type === 'message.updated') return `${properties.info.role}${properties.info.time.completed ? ' completed' : ''}`;
  if (type === 'message.part.delta') return `+ ${properties.delta}`;
  if (type !== 'message.part.updated') return type;
  const { part } = properties;
  return part.type === 'tool' ? `${part.tool} ${part.state.status}` : `${part.type} ${'text' in part ? part.text : ''}`;
}

describe.each(['openai', 'anthropic'] as const)('speaking %s', (protocol) => {
  test('a turn with reasoning, text, a permission and a tool sends its events in the expected order', async () => {
    // The header is configured in mixed case and looked up in lower case further down, as Node
    // gives header names to a receiver in lower case.
    const agent = await startAgent({ protocol, permission: { write: 'ask' }, model: { headers: { 'X-Route': 'cn' } } });
    const write = { call: 'write', input: { filePath: 'notes/周报.txt', content: '你好 🙂\n' } };
    // Two replies for two requests: the array is streamed piece by piece and ends in a tool call,
    // and the string answers the request that carries the tool's result.
    agent.provider.reply(
      [{ reasoning: 'Hm' }, { reasoning: ', a file' }, { text: 'I will' }, { text: ' write' }, write],
      'Done',
    );
    await agent.prompt('Write it', { system: 'Be brief.' });
    expect(await agent.permit('once')).toEqual(['write', agent.server.workspace]);
    const { answers } = await agent.ended();

    // The first piece of a part arrives as an update and later pieces as deltas, with a closing
    // update that holds the whole text. "Done" comes in one piece, so it shows up as two equal
    // updates with no delta between them. The double blank in `+  write` belongs to the delta
    // itself.
    expect(agent.events.of(agent.id).map(lineOf)).toEqual([
      ...['session.created', 'status busy', 'session.updated', 'user', 'text Write it', 'assistant'],
      ...['reasoning Hm', '+ , a file', 'reasoning Hm, a file', 'text I will', '+  write', 'text I will write'],
      ...[
        'write pending',
        'write running',
        'write running',
        'permission.asked',
        'permission.replied',
        'write completed',
      ],
      ...['file.edited', 'file.watcher.updated', 'assistant completed'],
      ...[
        'assistant',
        'text Done',
        'text Done',
        'assistant completed',
        'session.updated',
        'status idle',
        'session.idle',
      ],
    ]);
    expect(agent.read('notes/周报.txt')).toBe('你好 🙂\n');
    expect(answers[0]?.info).toMatchObject({
      modelID: 'model',
      tokens: { input: 60, output: 20, cache: { read: 40 } },
    });

    const [first, second] = agent.provider.calls;
    const key = protocol === 'openai' ? { authorization: `Bearer ${SCRIPTED_KEY}` } : { 'x-api-key': SCRIPTED_KEY };
    expect(first).toMatchObject({ headers: { ...key, 'x-route': 'cn' }, body: { model: 'vendor/model' } });
    // Without the `m` flag `$` matches the end of the whole text, so the prompt's own system text
    // must come last.
    expect(first?.system).toMatch(/Working folder: .*workspace[\s\S]*Be brief\.$/);
    // The reasoning has to go back with the tool result in the form of the protocol. Anthropic's
    // form carries a signature beside the thinking, and the provider checks it when the
    // conversation goes on.
    const reasoning =
      protocol === 'openai'
        ? '"reasoning_content":"Hm, a file"'
        : `{"type":"thinking","thinking":"Hm, a file","signature":"${SCRIPTED_SIGNATURE}"}`;
    expect(JSON.stringify(second?.body)).toContain(reasoning);
  });

  test('calls in one answer keep their order where it matters, and a bad one does not spoil the others', async () => {
    const agent = await startAgent({ protocol, files: { 'a.txt': 'one\n' } });
    // Both reads in the answer below carry the same id, and still each must get its own result.
    // The null offset has to count as left out.
    const read = { call: 'read', input: { filePath: 'a.txt', offset: null }, id: 'same' };
    // The edit stands between two equal reads, so their results prove the order: "one" before it
    // and "two" after it. The last three calls fail for different reasons (an unknown tool, input
    // that is cut off, a wrong field name), and each gets an error as its result while the run
    // goes on.
    expect(
      await agent.results(
        read,
        { call: 'edit', input: { filePath: 'a.txt', oldString: 'one', newString: 'two' } },
        read,
        { call: 'made up!' },
        { call: 'read', input: '{"filePath": ' },
        { call: 'read', input: { file: 'a.txt' } },
      ),
    ).toEqual([
      '1\tone',
      `Edited ${agent.path('a.txt')}`,
      '1\ttwo',
      expect.stringMatching(/^Error: There is no tool "made up!".*read, write/),
      expect.stringMatching(/^Error: .*not a valid JSON/),
      expect.stringMatching(/^Error: The input is not valid[\s\S]*filePath/),
    ]);
    // The id returns once more in a later run, where a result remembered by id would still say
    // "one".
    expect(await agent.results(read)).toEqual(['1\ttwo']);
  });

  test('every provider failure is explained, may pass or not, and keeps the text so far', async () => {
    const agent = await startAgent({ protocol });
    const half = { text: 'Half' };
    const refusal = (status: number, message: string) => ({ status, body: { error: { message } } });
    // Each case holds the reply, the error's name, a pattern for its message and the status code.
    // The last is left out where the error carries none, as with an answer of status 200 whose
    // body is an error.
    const cases: [Reply, string, RegExp, number?][] = [
      [refusal(400, 'maximum context length is 8192'), 'ContextOverflowError', /^maximum context length/, 400],
      [refusal(401, `Invalid API key ${SCRIPTED_KEY}`), 'ProviderAuthError', /^Invalid API key \[secret]$/, 401],
      [refusal(429, 'Rate limit reached'), 'APIError', /^Rate limit reached$/, 429],
      [{ status: 502, body: 'Bad gateway' }, 'APIError', /^Bad gateway$/, 502],
      [{ status: 307, body: '', headers: { Location: agent.provider.url } }, 'APIError', /status 307/, 307],
      [{ status: 200, body: '<html>Please sign in</html>' }, 'APIError', /not readable/],
      [refusal(200, 'Insufficient balance'), 'APIError', /^Insufficient balance$/],
      [[], 'APIError', /provider returned empty/],
      [[half, { error: 'Overloaded', type: 'overloaded_error' }], 'APIError', /^Overloaded$/, 503],
      [[half, { raw: 'data: {"choices": [\n\n' }], 'APIError', /not readable/],
      [[half, { raw: 'data: 42\n\n' }], 'APIError', /not readable/],
      [[half, { raw: `data: ${'x'.repeat(9_000_000)}` }, 'silence'], 'APIError', /not readable/],
      [[half, { call: 'bash', input: { command: 'touch ran' } }, 'cut'], 'APIError', /connection .* failed/],
      [[half, 'end'], 'APIError', /connection .* closed before/],
      [[half, { finish: 'length' }], 'APIError', /cut off/],
    ];
    // Collects the status codes of failures that have a next attempt planned, in the order of the
    // cases.
    const passing: (number | undefined)[] = [];
    for (const [reply, name, message, statusCode] of cases) {
      agent.provider.reply(reply);
      // It also takes the place of the turn before, which may wait for its next attempt.
      await agent.prompt();
      const { error, nextAttempt, parts } = await agent.failure();
      expect([error.name, error.data.message, error.data.statusCode]).toEqual([
        name,
        expect.stringMatching(message),
        statusCode,
      ]);
      // Where the stream had begun, the text that came before the failure must still be the first
      // part. The empty array is left out because it streams nothing.
      if (Array.isArray(reply) && reply.length > 0) expect(parts[0]).toMatchObject(half);
      // No next attempt means that the turn is over and has failed for good. Otherwise it is still
      // waiting, so `ended()` is not called and the next prompt replaces it.
      if (nextAttempt === null) expect(await agent.ended()).toMatchObject({ outcome: 'failed', error });
      else passing.push(statusCode);
    }
    // The two entries without a status stand behind 503, so they come from cases after the
    // overloaded answer. A limit or an overload may pass; a wrong key or an overlong context does
    // not.
    expect(passing).toEqual([429, 502, 503, undefined, undefined]);
    // One request for each case: a second attempt within a case would raise the count and also use
    // up the reply meant for the next one.
    expect(agent.provider.calls).toHaveLength(cases.length);
    // The bash call had arrived in full when the connection was cut, but a call from an unfinished
    // answer must not run.
    expect(() => agent.read('ran')).toThrow('ENOENT');
    // The 401 reply repeats the key in its message, so this fails if the text reaches an event or
    // the server's output before the key is replaced by `[secret]`.
    expect(JSON.stringify([agent.events.all, agent.server.output])).not.toContain(SCRIPTED_KEY);
    // The endless line is followed by silence, so that connection closes only if the agent gives
    // it up.
    await until(() => agent.provider.open === 0);
  });

  test.each<[string, object, Step[]]>([
    ['before the first byte', { timeout: 100 }, ['silence']],
    ['between two chunks', { chunkTimeout: 100 }, [{ text: 'Half' }, 'silence']],
  ])('silence %s is a time-out', async (_, options, reply) => {
    // `options` sets one of the two limits: `timeout` for the wait until the answer begins,
    // `chunkTimeout` for the gap after a piece has arrived.
    const agent = await startAgent({ protocol, options });
    agent.provider.reply(reply);
    await agent.prompt();
    expect((await agent.failure()).error.data.message).toMatch(/^Timeout/);
    await until(() => agent.provider.open === 0);
  });

  test('a retry keeps the broken answer in the session, and repeats no tool', async () => {
    const agent = await startAgent({ protocol });
    const retry = async () => (await agent.post('retry')).result;
    // Four requests are scripted over two calls of `reply`: the tool call, the 503, the half
    // answer and the rest. The first two belong to the prompt and the others to one retry each.
    agent.provider.reply([{ call: 'bash', input: { command: 'echo once >> log' } }], { status: 503, body: 'Busy' });
    agent.provider.reply([{ text: 'Half' }, 'cut'], ' and the rest');
    await agent.prompt('Go', { system: 'Only this turn.' });
    await agent.failure();
    expect(await retry()).toBe('started');
    // The answer that failed with 503 had no content, so the retry takes it out of the session.
    // That is why three answers remain of four requests.
    await agent.events.next('message.removed');
    await agent.failure();
    expect(await retry()).toBe('started');
    const { outcome, answers } = await agent.ended();

    expect(outcome).toBe('completed');
    // The half answer stays as a message of its own with its error cleared, and the rest follows
    // in a new one.
    expect(answers).toMatchObject([
      {},
      { info: { error: null }, parts: [{ text: 'Half' }] },
      { parts: [{ text: ' and the rest' }] },
    ]);
    // The system text came with the prompt and not with the retries, so it has to be kept for the
    // whole turn.
    expect(agent.provider.calls.at(-1)?.system).toContain('Only this turn.');
    // The command appends, so a second run of the tool would leave two lines.
    expect(agent.read('log')).toBe('once\n');
    expect(await retry()).toBe('nothing_to_retry');
  });

  test('an abort ends the run at every stage, and the next prompt finds a conversation that providers accept', async () => {
    const agent = await startAgent({ protocol, permission: { write: 'ask' } });
    const { provider, events } = agent;
    const write = { call: 'write', input: { filePath: 'never', content: '' } };
    // Looks at just the newest two events, because the list keeps growing over the stages and an
    // older line could otherwise count as reached.
    const shown = (line: string) => () => until(() => events.all.slice(-2).map(lineOf).includes(line));
    // Each stage pairs its replies, one for each request, with a wait for the moment at which the
    // abort should hit. The subagent's stage needs two replies, as the second answers the
    // subagent's own request; in the last stage the second request hangs after the tool has
    // finished.
    const stages: [Step[][], () => Promise<unknown>][] = [
      [[['silence']], () => until(() => provider.open === 1)],
      [[[{ reasoning: 'Hm' }, 'silence']], shown('reasoning Hm')],
      [[[{ text: 'Half' }, 'silence']], shown('text Half')],
      [[[{ call: 'write', input: '{"filePath' }, 'silence']], shown('write pending')],
      [[[write, write]], () => events.next('permission.asked')],
      [
        [[{ call: 'question', input: { questions: [{ question: 'Which?', options: [] }] } }]],
        () => events.next('question.asked'),
      ],
      [
        [[{ call: 'bash', input: { command: 'echo up; sleep 60' } }, write]],
        () => until(() => JSON.stringify(events.all).includes('"output":"up"')),
      ],
      [
        [[{ call: 'subagent', input: { agent: 'general', prompt: 'Write' } }], [write]],
        () => events.next('permission.asked'),
      ],
      [
        [[{ call: 'webfetch', input: { url: `${provider.url}/models` } }], ['silence']],
        () => until(() => provider.calls.at(-1)?.results[0]?.includes('vendor/model')),
      ],
    ];
    for (const [replies, reached] of stages) {
      provider.reply(...replies);
      await agent.prompt();
      await reached();
      await agent.post('abort');
      // Asked right after the abort has returned, without `until`: by then the session must no
      // longer count as active.
      expect(await agent.server.ok('GET', `${agent.server.managing}/zarn2/api/session/active`)).toEqual({
        data: {},
      });
      expect(await agent.ended()).toMatchObject({ outcome: 'interrupted', error: { name: 'MessageAbortedError' } });
      await until(() => provider.open === 0);
    }
    // By now the session holds nine broken turns, some with calls that got no regular result, and
    // the next request has to be built from them.
    provider.reply('Still here');
    expect((await agent.run()).outcome).toBe('completed');
    expect(() => agent.read('never')).toThrow('ENOENT');
  });

  test('a model that works from the real results repairs a bug in a git repository', async () => {
    // The default `sort` compares as text and changes its input. [10, 9, 2] becomes [10, 2, 9],
    // whose middle at index 3 >> 1 = 1 is 2 instead of 9. The check below stops at its first
    // failure, so the second fault shows only after the first is mended.
    const source =
      'export function median(numbers) {\n  const sorted = numbers.sort();\n  return sorted[sorted.length >> 1];\n}\n';
    const tests = `import assert from 'node:assert';
import { median } from './src/statistics.mjs';
assert.equal(median([10, 9, 2]), 9, 'sorts as numbers');
const given = [3, 1, 2];
median(given);
assert.deepEqual(given, [3, 1, 2], 'leaves its input alone');
console.log('all passed');
`;
    const agent = await startAgent({ protocol, files: { 'src/statistics.mjs': source, 'check.mjs': tests } });
    // The name and address are passed on the command line, so the commit does not depend on the
    // git settings of the machine.
    const git = (...args: string[]) =>
      execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@example.com', ...args], {
        cwd: agent.path('.'),
        stdio: 'pipe',
      }).toString();
    for (const args of [['init'], ['add', '.'], ['commit', '-m', 'Start']]) git(...args);

    // The script knows no path or line in advance. Each step follows from the results of the tools.
    const found = (text: string | undefined, pattern: RegExp) =>
      pattern.exec(text ?? '')?.[1] ?? `nothing like ${pattern}`;
    // Also serves as the script's progress: an empty `file` means that the search results have not
    // been used yet.
    const known = { file: '', check: '', line: '' };
    // Edits the line and runs the check in one answer, which relies on calls being carried out in
    // order. `known.line` moves on to the new text, so that the next `oldString` matches what is
    // then in the file.
    const mend = (from: string, to: string): Reply => {
      const oldString = known.line;
      known.line = oldString.replace(from, to);
      return [
        { call: 'edit', input: { filePath: known.file, oldString, newString: known.line } },
        { call: 'bash', input: { command: `node ${known.check}` } },
      ];
    };
    // Chosen by the results of the calls before: none leads to the search, the first results to
    // reading and checking, and later ones to a mend or the closing text. After a mend `first` is
    // the edit's result and `second` the check's.
    agent.provider.otherwise = ({ results: [first, second] }: ModelCall): Reply => {
      if (!first)
        return [
          { call: 'grep', input: { pattern: 'function median' } },
          { call: 'glob', input: { pattern: 'check.*' } },
        ];
      if (!known.file) {
        Object.assign(known, { file: found(first, /^(.+?):\d+:/), check: second });
        return [
          { call: 'read', input: { filePath: known.file } },
          { call: 'bash', input: { command: `node ${known.check}` } },
        ];
      }
      // Set once, from the result of the read. After that `first` holds an edit's result, and
      // searching it again would lose the line that `mend` keeps up to date.
      known.line ||= found(first, /^\d+\t(.*sort\(.*)$/m);
      if (second?.includes('sorts as numbers')) return mend('sort()', 'sort((a, b) => a - b)');
      if (second?.includes('leaves its input alone')) return mend('.sort(', '.toSorted(');
      return `The check says: ${second}`;
    };
    const { answers, tools } = await agent.run('median() gives wrong results', { messageID: 'msg_task' });

    expect(answers.at(-1)?.parts).toMatchObject([{ text: 'The check says: all passed' }]);
    // Node exits with 1 on a failed assertion: once for the order, once for the changed input, and
    // then 0.
    expect(tools.filter(({ tool }) => tool === 'bash').map(({ state }) => state.metadata?.exit)).toEqual([1, 1, 0]);
    expect(git('status', '--short')).toBe(' M src/statistics.mjs\n');
    // Both edits hit the same line, so the diff of the whole turn must show one line replaced and
    // not the step between.
    const after = source.replace('sort()', 'toSorted((a, b) => a - b)');
    expect(await agent.server.ok('GET', `${agent.server.agent}/session/${agent.id}/diff?messageID=msg_task`)).toEqual([
      { file: agent.path('src/statistics.mjs'), before: source, after, additions: 1, deletions: 1, status: 'modified' },
    ]);
  });

  test('a long conversation loses old outputs first and is then summarised, for the model only', async () => {
    // A line is 200 times "word " and a line end, 1,001 characters, and 20 of them make 20,020.
    // Four reads bring about 80,000 characters into a context of 20,000 tokens.
    const big = `${'word '.repeat(200)}\n`.repeat(20);
    const agent = await startAgent({ protocol, model: { limit: { context: 20_000 } }, files: { big } });
    const { provider } = agent;
    const read = [{ call: 'read', input: { filePath: 'big' } }];
    provider.reply(read, read, read, read, 'Read');
    await agent.run('First task');
    expect(JSON.stringify(provider.calls.at(-1)?.body)).toContain('Old output removed');
    // The newest output must stay whole, down to its twentieth line, while older ones are taken
    // out.
    expect(provider.calls.at(-1)?.results[0]).toContain('20\tword');
    expect(agent.events.all.map(lineOf)).not.toContain('session.compacted');

    const talk = [{ text: big }, { call: 'todoread' }];
    const answers = [talk, talk, talk, 'Done'];
    // A request without tools is taken as the one for the summary. Its answer lists the tasks
    // found in the text to be summarised, which proves that both turns were in it.
    provider.otherwise = ({ tools, prompts }) =>
      tools.length === 0 ? `Covers ${prompts[0]?.match(/\w+ task/g)}` : (answers.shift() ?? []);
    expect((await agent.run('Second task')).outcome).toBe('completed');
    await agent.events.next('session.compacted');
    expect(provider.calls.at(-1)?.prompts).toEqual([
      expect.stringContaining('Covers First task,Second task'),
      'Second task',
    ]);
    // Six messages from the first turn (the prompt, four reads, the closing text) and five from
    // the second (the prompt, three talks, "Done"). The session keeps them all, and the summary is
    // not among them.
    expect((await agent.server.snapshot(agent.id)).messages).toHaveLength(11);
  });
});

test('a provider with a smaller context than configured gets a shorter request', async () => {
  const agent = await startAgent();
  // The 50,000 characters of the first answer fit the configured context, so the second run learns
  // from the 400 that they are too many. It then asks for a summary and sends the request again.
  agent.provider.reply('long '.repeat(10_000), { status: 400, body: { error: { message: 'prompt is too long' } } });
  agent.provider.reply('The summary', 'Fits');
  await agent.run('First');
  expect((await agent.run('Second')).outcome).toBe('completed');
  expect(agent.provider.calls.at(-1)?.prompts).toEqual([expect.stringContaining('The summary'), 'Second']);
});

test('a provider without a key is called without one, and a key whose variable is unset is an error', async () => {
  const local = await startAgent({ options: { apiKey: undefined } });
  local.provider.reply('Hello');
  expect((await local.run()).outcome).toBe('completed');
  expect(local.provider.calls[0]?.headers.authorization).toBeUndefined();

  // Here the configuration still names a key. The 401 is the agent's own, as the empty list of
  // calls shows that no request went out.
  const unset = await startAgent({ variables: { SCRIPTED_API_KEY: undefined } });
  const data = { message: 'Unauthorized: no API key for provider scripted', statusCode: 401 };
  expect((await unset.run()).error).toEqual({ name: 'ProviderAuthError', data });
  expect(unset.provider.calls).toEqual([]);
});

test('a key that no request can carry is reported as an invalid key, not as a failed connection', async () => {
  // A header value cannot hold these characters, so the request fails before it is sent, which
  // could pass for a connection problem. The error must not quote the key either.
  const agent = await startAgent({ variables: { SCRIPTED_API_KEY: '密钥：sk-1234' } });
  const { error } = await agent.run();
  expect(error).toMatchObject({ name: 'ProviderAuthError', data: { statusCode: 401 } });
  expect(JSON.stringify(error)).not.toContain('sk-1234');
});

test('a request goes out again only for a dropped connection, once, or without a temperature that was refused', async () => {
  const agent = await startAgent({ configuration: { agent: { velmor: { temperature: 0.2 } } } });
  const { provider } = agent;
  // The first two replies serve the first run, which recovers from one drop. The other two serve
  // the next prompt, whose second drop is reported.
  provider.reply(['cut'], 'Hello', ['cut'], ['cut']);
  expect((await agent.run()).outcome).toBe('completed');
  await agent.prompt();
  expect((await agent.failure()).error.data.message).toMatch(/connection/);
  provider.reply({ status: 400, body: { error: { message: "Unsupported value: 'temperature'" } } }, 'Hello');
  expect((await agent.run()).outcome).toBe('completed');
  // Six requests in all: two for each of the three prompts. Just the last one, after the refusal,
  // leaves the temperature out.
  expect(provider.calls.map(({ body }) => JSON.stringify(body).includes('"temperature":0.2'))).toEqual([
    true,
    true,
    true,
    true,
    true,
    false,
  ]);
});

test('calls that a small server does not number are kept apart, and their signatures go back', async () => {
  const agent = await startAgent({ files: { a: 'A', b: 'B' } });
  // Builds a raw chunk in which the call has neither an index nor an id. Reading a missing index
  // as 0 would join the arguments of both calls into one broken text.
  const call = (filePath: string, more = {}) => {
    const piece = { function: { name: 'read', arguments: JSON.stringify({ filePath }) }, ...more };
    return { raw: `data: ${JSON.stringify({ choices: [{ delta: { tool_calls: [piece] } }] })}\r\n\r\n` };
  };
  expect(await agent.results(call('a', { extra_content: { signed: 'yes' } }), call('b'))).toEqual(['1\tA', '1\tB']);
  // The extra field is unknown to the protocol and has to return unchanged with the call that
  // brought it.
  expect(JSON.stringify(agent.provider.calls[1]?.body)).toContain('"extra_content":{"signed":"yes"}');
});

test('an answer is over at its last event, also when the provider keeps the line open', async () => {
  const agent = await startAgent();
  // `[DONE]` ends an answer in the OpenAI stream. Waiting for the connection to close instead
  // would hang on the silence.
  agent.provider.reply([{ text: 'All' }, { raw: 'data: [DONE]\n\n' }, 'silence']);
  expect((await agent.run()).outcome).toBe('completed');
  await until(() => agent.provider.open === 0);
  // Dropping the open connection must not have brought the server down.
  await agent.server.ok('GET', '/health');
});

test('a model whose calls never work is stopped', async () => {
  const agent = await startAgent();
  // A single array answers each request alike, so without a limit on failures in a row the run
  // would go on for good.
  agent.provider.otherwise = [{ call: 'nonsense' }];
  expect((await agent.run()).error?.data.message).toMatch(/failed 12 times in a row/);
});

test('of prompts that come together one starts; a known message, agent or provider decides before anything is stored', async () => {
  const agent = await startAgent();
  // Gives the refusal's code where there is one and the plain status otherwise, so 204 stands for
  // an accepted prompt.
  const post = async (more: object) => {
    const path = `${agent.server.agent}/session/${agent.id}/prompt_async`;
    const { status, body } = await agent.server.call('POST', path, { parts: [{ type: 'text', text: 'Go' }], ...more });
    return body?.code ?? status;
  };
  expect(await post({ agent: 'nobody' })).toBe('agent_not_found');
  expect(await post({ model: { providerID: 'gone', modelID: 'x' } })).toBe('no_model');
  // A refused prompt must leave no trace, not even a status on the session.
  expect((await agent.server.snapshot(agent.id)).session.status).toBeUndefined();

  agent.provider.otherwise = ['silence'];
  const ids = ['msg_1', 'msg_2', 'msg_3'];
  const answers = await Promise.all(ids.map((messageID) => post({ messageID })));
  // Sorting compares as text, which puts 204 before the codes whichever prompt has won.
  expect(answers.toSorted()).toEqual([204, 'session_busy', 'session_busy']);
  // The message that is already running is sent again, as after a lost reply. It is accepted as
  // known instead of being refused as busy, and the count of two below shows that it starts
  // nothing new.
  expect(await post({ messageID: ids[answers.indexOf(204)] })).toBe(204);
  await agent.post('abort');
  await agent.ended();
  expect((await agent.server.snapshot(agent.id)).messages).toHaveLength(2);
});

test('a project folder that is away is never made anew, and the session goes on when it is back', async () => {
  const agent = await startAgent({ permission: { write: 'ask' } });
  const { server, provider } = agent;
  const folder = server.workspace;
  const refusal = { status: 400, body: { code: 'folder_missing', details: { folder } } };
  const write = { call: 'write', input: { filePath: 'notes/a.txt', content: 'A' } };

  provider.reply([write], 'Later');
  await agent.prompt();
  const { id } = (await agent.events.next('permission.asked')).properties;
  // The folder goes away while the write waits for its permission, so a check made before the
  // question would come too early.
  renameSync(folder, `${folder}-away`);
  await agent.post(`permissions/${id}`, { response: 'once' });
  expect((await agent.ended()).tools[0]?.state).toMatchObject({
    status: 'error',
    error: expect.stringContaining(folder),
  });

  const prompt = { parts: [{ type: 'text', text: 'Go' }] };
  const session = `${server.agent}/session`;
  expect(await server.call('POST', `${session}/${agent.id}/prompt_async`, prompt)).toMatchObject(refusal);
  expect(await server.call('POST', session, {})).toMatchObject(refusal);
  const entry = { name: 'a', config: { type: 'local', command: ['true'] } };
  expect(await server.call('POST', `${server.managing}/mcp`, entry)).toMatchObject(refusal);
  await server.stop();
  // Started while the folder is away: the start must neither lose the session nor create the
  // folder.
  await server.start();
  const sessions = async () => (await server.ok('GET', `${server.managing}/sessions`)).items;
  expect(await sessions()).toHaveLength(1);
  expect(existsSync(folder)).toBe(false);
  // A network drive that has lost its server also fails with another error than a missing folder.
  symlinkSync(folder, folder);
  // The link points to itself, so looking up the folder fails with a loop error and not with "not
  // found". The list has to bear that too.
  expect(await sessions()).toHaveLength(1);
  rmSync(folder);

  renameSync(`${folder}-away`, folder);
  provider.reply('Here');
  await server.ok('POST', `${session}/${agent.id}/prompt_async`, prompt);
  await until(async () => (await server.snapshot(agent.id)).status.type === 'idle');
  expect((await server.snapshot(agent.id)).messages.at(-1)?.parts).toMatchObject([{ text: 'Here' }]);
});

test('a task writes nothing into the empty folder that the drive of its project leaves behind', async () => {
  const files = { 'notes.txt': 'N' };
  const { server, provider, id } = await startAgent({ permission: { write: 'ask' }, files });
  const folder = server.workspace;
  await server.stop();
  // Mounting needs rights that a test may lack, so the list gets what it stores for a mounted drive.
  const list = join(server.root, 'server', 'workspaces.json');
  // Changed between stop and start, so that the new server process reads it. `replace` with a
  // string changes the first match, which is enough for a single workspace.
  writeFileSync(list, readFileSync(list, 'utf8').replace('"path"', '"isMountPoint": true, "path"'));
  await server.start();
  // The server has been started anew, so the events are read from a new stream for the same
  // session.
  const agent = new AgentActivity(provider, server, await server.events(), id);

  const write = { call: 'write', input: { filePath: 'a.txt', content: 'A' } };
  // A shell writes by itself, past the file tools, so the folder has to be checked before the
  // command starts. It needs no permission here, as just `write` is set to ask.
  const command = { call: 'bash', input: { command: 'echo B > b.txt', description: 'Write' } };
  provider.reply([write], [command], 'Later');
  await agent.prompt();
  const request = (await agent.events.next('permission.asked')).properties;
  // Empties the folder but leaves it in place, as a mount point looks once its drive is gone. A
  // check for mere existence would pass.
  for (const name of readdirSync(folder)) rmSync(join(folder, name), { recursive: true });
  await agent.post(`permissions/${request.id}`, { response: 'once' });
  const missing = { state: { status: 'error', error: expect.stringContaining(`folder is missing: ${folder}`) } };
  expect((await agent.ended()).tools).toMatchObject([missing, missing]);
  expect(readdirSync(folder)).toEqual([]);

  // What the host may have written there does not make it the project.
  mkdirSync(join(folder, '.zarn'));
  // Opening the folder again must not turn it into an ordinary one, or the writes below would be
  // let through.
  await server.ok('POST', '/workspaces/local', { folderPath: folder });
  const refusal = { status: 400, body: { code: 'folder_missing' } };
  const prompt = { parts: [{ type: 'text', text: 'Go' }] };
  const entry = { name: 'a', config: { type: 'local', command: ['true'] } };
  for (const [route, body] of [
    [`${server.agent}/session/${id}/prompt_async`, prompt],
    [`${server.managing}/mcp`, entry],
    [`${server.managing}/zarn-config`, { content: '{}' }],
  ] as const) {
    expect(await server.call('POST', route, body)).toMatchObject(refusal);
  }
  // Reading is refused as well: an answer from the empty folder would look like a project without
  // settings.
  expect(await server.call('GET', `${server.managing}/zarn-config?scope=project`)).toMatchObject(refusal);
});
