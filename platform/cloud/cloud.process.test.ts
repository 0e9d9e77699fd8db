/*
 * Runs the built cloud as a real process and checks what only a process can show: its output and
 * exit status, file modes, the address and host names it answers, and what survives a stop or a
 * kill. Each test gets a cloud of its own, started before it and stopped after it. The restart
 * tests collect what the cloud confirmed, end it with a signal, and then ask the new process for
 * the same things. The last test starts a second cloud without the switch for test controls.
 */
import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, statSync, writeFileSync } from 'node:fs';
import { type IncomingMessage, type OutgoingHttpHeaders, request } from 'node:http';
import { connect } from 'node:net';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, onTestFinished } from 'vitest';
import { until } from '../../shared/testing/until.ts';
import { CloudUser, complete, type Json, jsonOf } from './testing/cloud-user.ts';
import { RelayDesktop } from './testing/relay-desktop.ts';
import { CLOUD_PROGRAM, RunningCloud } from './testing/running-cloud.ts';

/**
 * A WebSocket handshake needs a key that is the base64 form of 16 bytes, and this text has exactly
 * 16.
 */
const UPGRADE = {
  Connection: 'Upgrade',
  Upgrade: 'websocket',
  'Sec-WebSocket-Version': 13,
  'Sec-WebSocket-Key': btoa('sixteen letters.'),
};

let cloud: RunningCloud;
beforeEach(async () => {
  cloud = await RunningCloud.start();
});
afterEach(() => cloud.stop());

/**
 * A function, because the tables of "it.each" are built before a cloud exists, and because the
 * port can change with a restart.
 */
const port = () => new URL(cloud.origin).port;

/** Sends headers that `fetch` does not allow. */
async function statusOf(path: string, headers: OutgoingHttpHeaders, method = 'GET'): Promise<number | undefined> {
  const asking = request(cloud.origin + path, { method, headers, agent: false }).end();
  // An accepted WebSocket arrives as "upgrade" and a refused one as an ordinary "response", so
  // both must be heard or the promise would stay open.
  const answer = await new Promise<IncomingMessage>((resolve) => asking.on('response', resolve).on('upgrade', resolve));
  // Neither the body nor the WebSocket is used further, and an open socket would linger after the
  // test.
  answer.socket.destroy();
  return answer.statusCode;
}

describe('the start', () => {
  it('prints one line, and keeps its data from other users', async () => {
    expect(cloud.output).toBe(`本地云已就绪 / Local cloud ready: ${cloud.origin}\n`);
    // Signing in and uploading give the check below real files to look at, not just an empty
    // folder.
    await (await CloudUser.signIn(cloud)).data('POST', 'file/upload', new File(['x'], 'a.txt'));
    // 0o077 masks the rights of the group and of others: 0o600 gives 0 and passes, while 0o644
    // leaves 0o044 and is listed.
    const open = readdirSync(cloud.data, { recursive: true }).filter(
      (path) => statSync(join(cloud.data, String(path))).mode & 0o077,
    );
    expect(open).toEqual([]);
  });

  it.each([
    ['Usage', () => 'x', {}],
    ['The port is taken', port, {}],
    ['VELMOR_MODEL_URL', () => '0', { VELMOR_MODEL_URL: 'localhost:11434' }],
    ['damaged.json cannot be read', () => '0', {}],
  ])('fails with "%s"', (words, wantedPort, env) => {
    // The damaged file is there for every row, so the first three also prove an order: arguments,
    // model address and port are checked before the accounts are read.
    writeFileSync(join(cloud.data, 'accounts/damaged.json'), '{');
    const options = { env, encoding: 'utf8', timeout: 100_000 } as const;
    const run = spawnSync(process.execPath, [CLOUD_PROGRAM, '--port', wantedPort(), '--data', cloud.data], options);
    expect(run).toMatchObject({ status: 1, stdout: '', stderr: expect.stringContaining(words) });
  });
});

describe('the listener', () => {
  it('is on 127.0.0.1 alone', async () => {
    // Linux gives this machine all of 127.x, so a server on every interface would answer here.
    await expect(once(connect(Number(port()), '127.0.0.2'), 'connect')).rejects.toMatchObject({ code: 'ECONNREFUSED' });
  });

  it.each([
    ['localhost', 200, 101],
    ['[::1]:18610', 200, 101],
    ['evil.example', 403, 403],
    ['127.0.0.1.evil.example:18610', 403, 403],
    ['evil-localhost', 403, 403],
  ])('answers the name %s with %i, and its WebSocket with %i', async (Host, page, socket) => {
    expect([await statusOf('/sms', { Host }), await statusOf('/relay/desktop', { Host, ...UPGRADE })]).toEqual([
      page,
      socket,
    ]);
  });

  it('refuses a body beyond its limit without reading it', async () => {
    // Only the header announces 101 MiB, and no body follows, so the 413 can rest on nothing but
    // the announced length.
    expect(await statusOf('/api/v1/file/upload', { 'Content-Length': 101 * 1024 * 1024 }, 'POST')).toBe(413);
  });
});

it("publishes the schema of the agent's configuration with every key that the program keeps", async () => {
  const { properties } = await jsonOf(fetch(`${cloud.origin}/schema/zarn.schema.json`));
  const keys =
    '$schema default_agent agent instructions permission model provider enabled_providers mcp plugin approval hooks experimental';
  // More keys are allowed in the schema; only a missing one fails.
  expect(Object.keys(properties)).toEqual(expect.arrayContaining(keys.split(' ')));
});

// The close code tells the two endings apart: after SIGTERM the cloud still sends 1001, "going
// away", while after SIGKILL no close frame comes and the client itself reports 1006.
describe('a restart', () => {
  it.each([
    ['SIGTERM', 1001],
    ['SIGKILL', 1006],
  ] as const)('after %s finds everything as it was', async (signal, closeCode) => {
    // The second user signs out before the restart, because an ended session must stay ended just
    // as a live one must stay valid.
    const [user, gone] = [await CloudUser.signIn(cloud), await CloudUser.signIn(cloud)];
    await gone.data('POST', 'account/logout');
    const { avatar_url } = await user.data('POST', 'account/upload-avatar', new File(['pixels'], 'me.png'));
    await user.data('POST', 'account/update', { username: '小林', avatar: avatar_url });
    const { apiKey } = await user.data('POST', 'account/plexa/keys?name=mine');
    const { conversationId } = await user.ask('记得我吗');
    const { relayWsUrl } = (await jsonOf(user.share('ws_1'))).data;
    const desktop = new RelayDesktop(relayWsUrl);
    // Waits for the first message, so the desktop is surely connected when the signal comes.
    await desktop.next();
    await cloud.control('POST', 'replies', { text: 'Never finished', delayMs: 60_000 });
    // Only the start of the answer is awaited; its text stays pending through the 60-second delay.
    // The catch is attached at once, because the stream breaks during the restart, before anything
    // awaits it.
    const streaming = (await complete(cloud.origin, apiKey, {})).text().catch(() => 'broken');
    const state = () =>
      Promise.all([
        user.routerKeys(),
        user.questions(conversationId),
        cloud.control('GET', 'hub-key'),
        cloud.control('GET', 'release-key'),
      ]);
    const before = await state();

    await cloud.restart(signal);

    expect([(await desktop.closed).code, await streaming]).toEqual([closeCode, 'broken']);
    expect(await state()).toEqual(before);
    const { username, avatar } = await user.data('GET', 'account/getUserInfo');
    expect([username, await (await fetch(avatar)).text()]).toEqual(['小林', 'pixels']);
    expect((await gone.request('GET', 'account/getUserInfo')).status).toBe(401);
    expect((await complete(cloud.origin, apiKey, {})).status).toBe(200);
    // The old address must still work apart from its port, which the new process may have changed.
    // The pattern meets the port first, since the colon after the scheme is followed by a slash.
    expect((await new RelayDesktop(relayWsUrl.replace(/:\d+/, `:${port()}`)).next()).type).toBe('connected');
  });

  // Four loops write without pause while the cloud is killed, five times over. A value counts as
  // confirmed only once its answer has arrived, and each confirmed value must be found at the end.
  it('after a kill in the middle of writing has all that it confirmed', async () => {
    const user = await CloudUser.signIn(cloud);
    const { conversationId } = await user.ask('first');
    const content = 'x'.repeat(200_000);
    const writers = {
      keys: async () => (await user.data('POST', 'account/plexa/keys?name=k')).apiKey,
      questions: async () => (await user.ask('q', { conversationId })).questionId,
      files: async () => (await user.data('POST', 'file/upload', new File([content], 'a.txt'))).fileKey,
      sessions: () => CloudUser.signIn(cloud),
    };
    const confirmed: Record<string, Json[]> = { keys: [], questions: [], files: [], sessions: [] };

    for (let round = 1; round <= 5; round += 1) {
      // Shared by the four loops of a round: the first failed write ends them all.
      let writing = true;
      const loops = Object.entries(writers).map(async ([kind, write]) => {
        // Writes that the kill interrupts were never confirmed.
        while (writing)
          await write().then(
            (value) => confirmed[kind]?.push(value),
            () => (writing = false),
          );
      });
      // The threshold grows with the round, 3 and then 6 up to 15, so each round must add writes
      // of its own before its kill.
      await until('some writes of each kind', () =>
        Object.values(confirmed).every(({ length }) => length >= round * 3),
      );
      await cloud.restart('SIGKILL');
      // A loop whose write did not fail would otherwise go on against the new process, and the
      // wait below would not end.
      writing = false;
      await Promise.all(loops);
    }

    const { keys = [], questions = [], files = [], sessions = [] } = confirmed;
    const stored = await user.data('GET', `conversation/question/list?conversationId=${conversationId}&pageSize=10000`);
    // Extra questions are fine: the kill can fall between storing one and answering, which leaves
    // it stored but unconfirmed.
    expect(stored.items.map(({ itemId }: Json) => itemId)).toEqual(expect.arrayContaining(questions));
    for (const key of keys) expect((await complete(cloud.origin, key, {})).status).toBe(200);
    for (const key of files)
      expect((await (await user.request('GET', `file/view/${key}`)).text()) === content).toBe(true);
    for (const other of sessions) expect((await other.request('GET', 'account/getUserInfo')).status).toBe(200);
    expect(readdirSync(cloud.data, { recursive: true }).join()).not.toContain('.part');
  });
});

it('without the switch for tests, shows a sign-in code only in its terminal and has no test controls', async () => {
  const plain = await RunningCloud.start({}, []);
  onTestFinished(() => plain.stop());
  await new CloudUser(plain).data('POST', 'account/code', { phone: '13800138000' });
  const [, code] = await until('the code', () => /code: (\d{6})/.exec(plain.output));

  expect(await (await fetch(plain.origin)).text()).not.toContain(code);
  // "%5F" is an encoded underscore, so the third path is another spelling of the second and must
  // not slip past the refusal.
  const calls = ['GET /sms', 'GET /__dev/codes', 'GET /%5F_dev/codes', 'GET /__dev/hub-key', 'POST /__dev/replies'];
  for (const [method, path] of calls.map((call) => call.split(' '))) {
    expect((await fetch(plain.origin + path, { method, headers: { 'X-Velmor-Dev': '1' } })).status, path).toBe(404);
  }
});
