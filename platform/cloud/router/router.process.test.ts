/*
 * Runs the cloud and checks the router over HTTP: the model list, streamed and whole answers,
 * scripted replies, error responses and the hand-over to a model server. One cloud and one user's
 * key serve the tests that need no model server. The tests in the last group start a fake server
 * and a cloud of their own, because the server's address is a setting given at the start. Scripted
 * replies are queued on the shared cloud, so each test has to use up those that it adds.
 */
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { afterAll, beforeAll, describe, expect, it, onTestFinished } from 'vitest';
import { until } from '../../../shared/testing/until.ts';
import { CloudUser, complete, eventsOf, type Json, jsonOf, STANDARD_MODEL } from '../testing/cloud-user.ts';
import { RunningCloud } from '../testing/running-cloud.ts';

let cloud: RunningCloud;
let key: string;
beforeAll(async () => {
  cloud = await RunningCloud.start();
  key = await (await CloudUser.signIn(cloud)).routerKey();
});
afterAll(() => cloud.stop());

const saying = (content: string) => ({ messages: [{ role: 'user', content }] });
/**
 * The usage event has an empty `choices`, so it adds no delta.
 */
const deltasOf = (chunks: Json[]) => chunks.flatMap(({ choices }) => choices.map(({ delta }: Json) => delta));
const joined = (deltas: Json[], field: string) => deltas.map((delta) => delta[field] ?? '').join('');

it('lists the four models that the program expects, without a sign-in', async () => {
  const { data } = await jsonOf(fetch(`${cloud.origin}/v1/models`));
  expect(data.map(({ id }: Json) => id)).toEqual([
    STANDARD_MODEL,
    'z-ai/glm-5.3-flash',
    'z-ai/glm-5.3',
    'moonshotai/kimi-k3',
  ]);
  expect(data.filter(({ is_recommended }: Json) => is_recommended)).toEqual([
    {
      id: STANDARD_MODEL,
      name: 'DeepSeek V4 Flash',
      context_length: 1_000_000,
      input_modalities: ['text', 'image'],
      output_modalities: ['text'],
      is_recommended: true,
      is_stream: true,
    },
  ]);
});

it('streams the honest answer in several chunks, then the reason, then the usage', async () => {
  // The image part has no text and counts as an empty line, which trimming removes. The question
  // is therefore quoted without a gap before the closing quote.
  const content = [{ type: 'text', text: '天空为什么是蓝的' }, { type: 'image_url' }];
  const chunks = await eventsOf(await complete(cloud.origin, key, { messages: [{ role: 'user', content }] }));
  // Takes the usage event off the list, so that each chunk checked below has a choice.
  const { usage, ...last } = chunks.pop();
  expect(last).toEqual({ id: chunks[0].id, model: STANDARD_MODEL, choices: [] });
  expect(Math.min(usage.prompt_tokens, usage.completion_tokens)).toBeGreaterThan(0);
  expect(usage.total_tokens).toBe(usage.prompt_tokens + usage.completion_tokens);
  expect(chunks.length).toBeGreaterThan(3);
  expect(chunks.map(({ choices }) => choices[0].finish_reason)).toEqual([
    ...Array(chunks.length - 1).fill(null),
    'stop',
  ]);
  const text = joined(deltasOf(chunks), 'content');
  expect(text).toMatch(/^目前没有连接模型.*“天空为什么是蓝的”/);

  // The same question without a stream has to give exactly the text that the pieces add up to.
  const whole = await jsonOf(complete(cloud.origin, key, { ...saying('天空为什么是蓝的'), stream: false }));
  expect(whole.choices).toEqual([{ index: 0, message: { role: 'assistant', content: text }, finish_reason: 'stop' }]);
});

it('gives an empty reply a role, sends usage only on request, and stops at max_tokens', async () => {
  // Neither reply names a request to wait for, so the two requests below take them in this order.
  await cloud.control('POST', 'replies', [{ text: '' }, { text: 'x'.repeat(100) }]);
  const empty = await eventsOf(await complete(cloud.origin, key, { stream_options: null }));
  expect(deltasOf(empty)[0]).toEqual({ role: 'assistant', content: '' });
  expect(empty.filter(({ usage }) => usage)).toEqual([]);
  // Two tokens of three characters each leave six of the hundred. The usage then reports the limit
  // itself instead of an estimate.
  expect(await jsonOf(complete(cloud.origin, key, { stream: false, max_tokens: 2 }))).toMatchObject({
    choices: [{ message: { content: 'xxxxxx' }, finish_reason: 'length' }],
    usage: { completion_tokens: 2 },
  });
});

it('gives each scripted reply once, to the request that it waits for', async () => {
  // As JSON this is 134 UTF-16 units long, more than one piece of 96, so the arguments arrive in
  // parts that can be parsed only when joined.
  const input = { content: '😀'.repeat(60) };
  // The first reply waits for the word "later", so the request below gets the second one although
  // it was queued after it.
  await cloud.control('POST', 'replies', [
    { when: 'later', text: 'Kept', delayMs: 1 },
    { reasoning: '想一想', toolCalls: [{ name: 'write', input }] },
  ]);
  const chunks = await eventsOf(await complete(cloud.origin, key, {}));
  const calls = deltasOf(chunks).flatMap(({ tool_calls = [] }) => tool_calls);
  expect(joined(deltasOf(chunks), 'reasoning_content')).toBe('想一想');
  expect(calls[0]).toMatchObject({ index: 0, id: expect.any(String), type: 'function', function: { name: 'write' } });
  expect(
    JSON.parse(
      joined(
        calls.map((call) => call.function),
        'arguments',
      ),
    ),
  ).toEqual(input);
  // The usage comes last, so the finish reason is in the event before it.
  expect(chunks.at(-2).choices[0].finish_reason).toBe('tool_calls');

  const later = async () =>
    joined(deltasOf(await eventsOf(await complete(cloud.origin, key, saying('later')))), 'content');
  // The calls run one after the other: the first uses up the scripted reply, and the second falls
  // through to the built-in answer, in English because "later" holds no Chinese character.
  expect([await later(), await later()]).toEqual(['Kept', expect.stringMatching(/^No model is connected/)]);
});

async function scripted(error: string): Promise<Response> {
  await cloud.control('POST', 'replies', { error });
  return complete(cloud.origin, key, {});
}

/**
 * Uses a new user, because an emptied balance would make the shared key fail in other tests.
 */
async function withoutBalance(): Promise<Response> {
  const user = await CloudUser.signIn(cloud);
  await cloud.control('POST', 'balance', { phone: user.phone, balance: 0 });
  return complete(cloud.origin, await user.routerKey(), {});
}

// The requests are functions because this table is built before `beforeAll` has set `cloud` and
// `key`. The 404 row leaves out the maker's part of the id, and ids are compared whole.
it.each([
  [401, 'invalid api key', () => complete(cloud.origin, 'sk-unknown', {})],
  [402, 'insufficient balance', withoutBalance],
  [404, 'model not found', () => complete(cloud.origin, key, { model: 'deepseek-v4-flash' })],
  [
    400,
    'maximum context length',
    () => complete(cloud.origin, key, { model: 'z-ai/glm-5.3', ...saying('x'.repeat(1e6)) }),
  ],
  [400, 'invalid request', () => complete(cloud.origin, key, { messages: [] })],
  [429, 'rate limit', () => scripted('rate limit')],
  [502, 'upstream unavailable', () => scripted('upstream unavailable')],
])('answers %i with "%s" and without a digit', async (status, words, provoke) => {
  const answer = await provoke();
  const { error } = await jsonOf(answer);
  expect([answer.status, Object.keys(error)]).toEqual([status, ['message', 'type', 'code']]);
  // `\D*` on both sides refuses a digit anywhere in the message, since the program could take a
  // number for a status.
  expect(error.message).toMatch(new RegExp(`^\\D*${words}\\D*$`));
});

describe('with a model server', () => {
  // One listed id has a maker and one has none, which covers both ways to form a catalogue id. The
  // fake server answers the list at once but keeps each completion open in `calls`, so that a test
  // decides when and how it ends.
  async function connect(settings: object = {}, list: object = { data: [{ id: 'small' }, { id: 'maker/large' }] }) {
    const paths: unknown[] = [];
    const calls: { authorization?: string; body: Json; answer: ServerResponse }[] = [];
    const server = createServer((request, answer) => {
      paths.push(request.url);
      if (request.url === '/v1/models') answer.end(JSON.stringify(list));
      else
        void json(request).then((body) => calls.push({ authorization: request.headers.authorization, body, answer }));
    }).listen(0, '127.0.0.1');
    // `close` alone would let held answers stay open, so their connections are cut as well.
    const stopServer = () => server.close().closeAllConnections();
    onTestFinished(stopServer);
    // The port is chosen by the system and can be read only once the server listens.
    await once(server, 'listening');
    // The address ends with a slash, yet the paths that the server sees must not contain a double
    // one.
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1/`;
    const own = await RunningCloud.start({ VELMOR_MODEL_URL: url, ...settings });
    onTestFinished(() => own.stop());
    const ownKey = await (await CloudUser.signIn(own)).routerKey();
    const ask = (request: object, signal?: AbortSignal) => complete(own.origin, ownKey, request, signal);
    return { own, paths, origin: own.origin, ask, stopServer, nextCall: () => until('the call', () => calls.shift()) };
  }

  // No key is set for the model server here, so an `authorization` header could only be the user's
  // own. The standard model is not on the server's list and is therefore replaced by the
  // configured `maker/large`.
  it("offers its models, asks for them by its own names, and passes its errors on but not the user's key", async () => {
    const { origin, ask, nextCall } = await connect({ VELMOR_MODEL_NAME: 'maker/large' });
    expect((await jsonOf(fetch(`${origin}/v1/models`))).data).toMatchObject([
      { id: 'local/small', is_recommended: false, is_stream: true },
      { id: 'maker/large', is_recommended: true },
    ]);
    for (const [asked, served] of [
      ['local/small', 'small'],
      [STANDARD_MODEL, 'maker/large'],
    ]) {
      const request = { max_tokens: 7, messages: [{ role: 'tool', tool_call_id: 'c', content: 'x' }] };
      const asking = ask({ ...request, model: asked, stream_options: undefined });
      // The call has to be fetched before `asking` is awaited, because the response does not come
      // until the fake server answers.
      const { body, authorization, answer } = await nextCall();
      expect([body, authorization]).toEqual([{ ...request, model: served, stream: true }, undefined]);
      answer.writeHead(429).end('slow down');
      expect([(await asking).status, await (await asking).text()]).toEqual([429, 'slow down']);
    }
  });

  it('passes a stream on as it comes, and ends it when the caller hangs up', async () => {
    const { ask, nextCall } = await connect({ VELMOR_MODEL_KEY: 'own-key' });
    const caller = new AbortController();
    const asking = ask({}, caller.signal);
    const { authorization, answer } = await nextCall();
    expect(authorization).toBe('Bearer own-key');
    answer.writeHead(200, { 'Content-Type': 'text/event-stream' }).write('data: 1\n\n');
    // The fake server has not ended its answer yet, so this read would hang if the cloud collected
    // the whole body first.
    const first = await (await asking).body?.getReader().read();
    expect(Buffer.from(first?.value).toString()).toBe('data: 1\n\n');
    caller.abort();
    // Resolves when the hang-up has travelled through the cloud and closed its connection to the
    // model server.
    await once(answer, 'close');
  });

  it('does not ask for a failed model list at every completion', async () => {
    const { ask, nextCall, paths } = await connect({}, { error: 'no list' });
    // This list does not have the expected shape, so reading it fails. The first round must be
    // over before the second starts, because the failure is noted only after the completion has
    // been answered.
    for (const _ of [1, 2]) await Promise.all([ask({}), nextCall().then(({ answer }) => answer.end('{}'))]);
    expect(paths).toEqual(['/v1/models', '/v1/chat/completions', '/v1/chat/completions']);
  });

  it('says "upstream unavailable" while the server is down, and the cause in its terminal', async () => {
    const { own, ask, stopServer } = await connect();
    // Stopped after the cloud has started, so the failure shows up in the request and not in the
    // setup.
    stopServer();
    const answer = await ask({});
    expect([answer.status, (await jsonOf(answer)).error.message]).toEqual([502, 'upstream unavailable']);
    // The cause is looked for in the terminal output, as the answer itself must stay free of
    // addresses and ports.
    await until('the cause', () => own.output.includes('ECONNREFUSED'));
  });
});
