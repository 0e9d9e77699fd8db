/*
 * Drives `SessionApiClient` against a real server process whose model is a scripted provider.
 * `connect` builds the three parts for each test, and the tests then vary what happens between
 * sending a prompt and the end of its run: a retry, a stop, a kill, a garbage collection or a time
 * limit. The result of `waitForSessionIdle` keeps three ends apart: completed, interrupted and
 * timed out. The last tests cover permission rules, agents and calls that must fail early.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { HaldenNotReadyError, SessionApiClient } from '../../packages/main/agent-server/sessions/session-api-client.ts';
import { startServer } from '../../platform/agent-server/testing/running-server.ts';
import {
  SCRIPTED_VARIABLES,
  type Script,
  startScriptedProvider,
} from '../../platform/agent-server/testing/scripted-provider.ts';
import { collectGarbage } from '../../shared/testing/collect-garbage.ts';

const settings = { loadSelectedModel: () => ({ provider: 'scripted', model: 'scripted/model', displayName: '' }) };

/**
 * Each reply serves one request to the model, in the order given, so tests with two sessions must
 * prompt them in that order.
 */
async function connect(...replies: Script[]) {
  const provider = await startScriptedProvider(...replies);
  const server = await startServer({ configuration: provider.configuration(), variables: SCRIPTED_VARIABLES });
  // The server goes first, because it is the one that calls the provider.
  onTestFinished(async () => {
    await server.dispose();
    await provider.close();
  });
  const access = { baseUrl: server.url, token: server.tokens.client, hostToken: server.tokens.host };
  // The Chinese characters and the space make sure that the folder survives its way through
  // requests to the server.
  const folder = join(server.workspace, '任务 一');
  mkdirSync(folder);
  const client = new SessionApiClient({ getServiceInfo: () => access }, settings);
  return { client, server, id: server.workspaceID, folder };
}

it('runs a prompt in a folder with a Chinese name, and waits for the end of that run only', async () => {
  const { client, id, folder } = await connect('Done.', ['silence']);
  const [quick, slow] = [
    await client.createSession(id, 'Quick', folder, 'cron'),
    await client.createSession(id, 'Slow'),
  ];

  await client.sendPrompt(id, quick.id, 'Go', { directory: folder });
  expect(await client.waitForSessionIdle(id, quick.id)).toEqual({ idle: true, completed: true });
  await client.sendPrompt(id, slow.id, 'Go');
  // The limit is 100 ms and the reply never ends. Had the client taken the end of the quick
  // session for this one, it would report `idle: true`.
  expect(await client.waitForSessionIdle(id, slow.id, 100)).toEqual({ idle: false, timedOut: true });

  expect(await client.getSession(id, quick.id)).toMatchObject({ directory: folder, source: 'cron' });
  // The session holds the prompt and its answer; a limit of 1 leaves the answer, the newer of the
  // two.
  expect(await client.getSessionMessages(id, quick.id, 1)).toMatchObject([{ parts: [{ text: 'Done.' }] }]);
  expect(await client.getSession(id, 'unknown')).toBeNull();
  // Giving up the wait does not stop the run, so the slow session is still busy and refuses a
  // second prompt.
  await expect(client.sendPrompt(id, slow.id, 'Again')).rejects.toThrow(/^发送 prompt 失败 \(HTTP 409\): .*busy/);
});

it('waits for the outcome of a run whose first attempt failed because the provider was busy', async () => {
  // The first request gets a 429 and the repeated one 'Done.'; the failed attempt must not be
  // reported as the end.
  const { client, id } = await connect({ status: 429, body: 'Rate limit reached' }, 'Done.');
  const session = await client.createSession(id, 'Job', undefined, 'cron');
  // Handed over as a function, so that the client can listen before the prompt goes out and cannot
  // miss a quick end.
  const start = () => client.sendPrompt(id, session.id, 'Go');
  expect(await client.waitForSessionIdle(id, session.id, undefined, start)).toEqual({ idle: true, completed: true });
});

it('tells a run that the stopping server has interrupted from one that completed', async () => {
  const { client, server, id } = await connect(['silence']);
  const session = await client.createSession(id, 'Slow');
  // `void` drops the promise of the stop, so the client is already waiting while the server shuts
  // down.
  const stopServer = async () => void server.stop();
  const start = () => client.sendPrompt(id, session.id, 'Go').then(stopServer);
  expect(await client.waitForSessionIdle(id, session.id, undefined, start)).toEqual({ idle: true, completed: false });
});

it('keeps its event stream while the run is being started, also when the memory is cleaned up', async () => {
  const { client, id } = await connect('Done.');
  const session = await client.createSession(id, 'Quick');
  const start = async () => {
    // Collected before the prompt is sent: a stream held by nothing else would be lost here, and
    // with it the event of the end.
    await collectGarbage();
    await client.sendPrompt(id, session.id, 'Go');
  };
  expect(await client.waitForSessionIdle(id, session.id, undefined, start)).toEqual({ idle: true, completed: true });
});

it('gives up at its limit, also when the memory has been cleaned up meanwhile', async () => {
  const { client, id } = await connect(['silence']);
  const session = await client.createSession(id, 'Slow');
  const start = async () => {
    await client.sendPrompt(id, session.id, 'Go');
    // Here the collection comes after the prompt, when only the time limit can still end the wait.
    await collectGarbage();
  };
  expect(await client.waitForSessionIdle(id, session.id, 2000, start)).toEqual({ idle: false, timedOut: true });
});

it('learns the end of a run from the next server when its own was killed', async () => {
  const { client, server, id } = await connect(['silence']);
  const session = await client.createSession(id, 'Slow');
  let nextServer: Promise<void> | undefined;
  const replaceServer = async () => {
    // A killed server can't announce the end of its run, so the news has to come from its
    // successor.
    await server.stop('SIGKILL');
    // The client waits for the next server by itself.
    nextServer = server.start();
  };
  const start = () => client.sendPrompt(id, session.id, 'Go').then(replaceServer);
  // The session is idle again, but its run was cut off, hence `completed: false`.
  expect(await client.waitForSessionIdle(id, session.id, undefined, start)).toEqual({ idle: true, completed: false });
  // Else the end of the test could interrupt the start.
  await nextServer;
});

it('appends only the missing rules, and finds an agent', async () => {
  const { client, id, folder } = await connect();
  const rule = (pattern: string, action: 'allow' | 'deny') => ({ permission: 'read', pattern, action });
  // For 'b' the later deny stands after the allow, so an allow for 'b' is in the list without
  // having the last word.
  const present = [rule('a', 'allow'), rule('b', 'allow'), rule('b', 'deny')];
  const session = await client.createSession(id, 'Rules', folder, undefined, present);

  await client.ensureSessionResourcePermissions(id, session.id, folder, [rule('a', 'allow'), rule('b', 'allow')]);
  // An unknown session must be passed over without an error, or the test would end here.
  await client.ensureSessionResourcePermissions(id, 'unknown', folder, present);

  // 'a' already ends in allow and gets nothing; 'b' ends in deny, so one allow is appended and the
  // older rules keep their order.
  expect((await client.getSession(id, session.id))?.permission).toEqual([...present, rule('b', 'allow')]);
  await client.ensureSessionAgent(id, folder, 'velmor');
  // The server refuses the folder '/', and its status has to appear in the message.
  await expect(client.ensureSessionAgent(id, '/', 'velmor')).rejects.toThrow('员工 Agent 加载失败 (HTTP 403)');
});

it('sends nothing without a server or a model', async () => {
  const stopped = new SessionApiClient({ getServiceInfo: () => null }, settings);
  await expect(stopped.createSession('ws', 'Title')).rejects.toBeInstanceOf(HaldenNotReadyError);

  // The address only has to be present. A request sent there would fail with a connection error,
  // so the expected message shows that the model is checked first.
  const nowhere = { baseUrl: 'http://127.0.0.1:1', token: '', hostToken: '' };
  const modelless = new SessionApiClient({ getServiceInfo: () => nowhere }, { loadSelectedModel: () => null });
  await expect(modelless.sendPrompt('ws', 'session', 'Go')).rejects.toThrow('未选择可用模型，请先在设置中选择模型');
});
