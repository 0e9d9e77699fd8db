/*
 * Plays a phone that pairs with a workspace by its code and then reaches it by two ways: directly
 * at the proxy's address and through the cloud's relay. The first test works over both ways and
 * checks that a new token, a disconnection and switching off each cut the phone off. The second
 * test breaks one part after another and checks which token still works afterwards. Answers tell
 * the cases apart: 401 for an outdated token, 503 from a relay that has lost the computer, and a
 * rejected fetch when nothing listens any more.
 */
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { type AddressInfo, connect, createServer } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { RunningCloud } from '../../platform/cloud/testing/running-cloud.ts';
import { until } from '../../shared/testing/until.ts';
import { userWithScriptedModel } from '../session/testing/scripted-user.ts';
import { newUser } from '../testing/new-user.ts';
import { WorkWindow } from '../testing/work-window.ts';
import { PhoneApp, SharingControls } from './testing/phone-app.ts';

/**
 * A scripted model turn with a single shell command. The file that it creates shows whether the
 * command has really run.
 */
const touching = (file: string) => [{ call: 'bash', input: { command: `touch ${file}` } }];

test('a phone scans the code, uses the agent at home and remotely, and is disconnected again', async () => {
  const { home, cloud, page, model, workspace, view } = await userWithScriptedModel();
  const sharing = new SharingControls(page, workspace.id);
  const farAddress = `${cloud.origin}/relay/phone/${workspace.id}`;
  await sharing.switch(true);
  await sharing.openConsole();
  await sharing.dialog.getByText('手机只能在 Velmor 运行时连接').waitFor();
  const paired = await sharing.scan();
  expect(paired).toMatchObject({ workspaceId: workspace.id, name: workspace.name });

  /** The phone starts a task, allows its command, and is told of its end. */
  const work = async (phone: PhoneApp, title: string) => {
    // Opened before the prompt is sent, so that no event of the task can be missed.
    const events = await phone.events();
    const { id } = await phone.call<{ id: string }>('/session', { title });
    expect((await phone.sessions()).map((session) => session.title)).toContain(title);
    // Two model turns: the first asks for the command, the second ends the task after the command
    // has run.
    model.reply(touching(title), '好了。');
    const selected = await phone.call<{ model: { provider: string } }>('/mobile/selected-model');
    expect(selected.model.provider).toBe('openai-compatible');
    const prompt = {
      parts: [{ type: 'text', text: `建文件 ${title}` }],
      model: { providerID: 'openai-compatible', modelID: 'mine' },
    };
    await phone.call(`/session/${id}/prompt_async`, prompt);
    const asked = await events.next('permission.asked', id);
    // The command must wait for the phone's permission. This needs a new title for each task,
    // because the title is also the file name and an older file would fail the check.
    expect(existsSync(join(home.defaultWorkspace, title))).toBe(false);
    // The permission covers this one command, so the next task has to ask again.
    await phone.call(`/session/${id}/permissions/${asked.properties.id}`, { response: 'once' });
    await events.next('session.idle', id);
    expect(existsSync(join(home.defaultWorkspace, title))).toBe(true);
    events.close();
    // The notice reaches the cloud separately from the event stream and can come later, so it is
    // polled.
    await until(`the notice for ${title}`, async () => (await notices(cloud)).includes(id));
  };
  await work(new PhoneApp(paired.address, paired.token), 'near');
  await work(new PhoneApp(farAddress, paired.token), 'far');
  await sharing.dialog.getByText('My phone').waitFor();

  // One open stream for each way. Both must end when the token is replaced, not just refuse the
  // next request.
  const streams = await Promise.all(
    [paired.address, farAddress].map((address) => new PhoneApp(address, paired.token).events()),
  );
  await sharing.dialog.getByRole('button', { name: /^重新生成令牌/ }).click();
  await Promise.all(streams.map(({ ended }) => ended));
  const again = await sharing.scanAfter(paired.token);
  // The proxy keeps its address and changes only the token, so the old pairing gets an answer, but
  // a 401.
  expect([again.address, await new PhoneApp(paired.address, paired.token).status()]).toEqual([paired.address, 401]);
  await sharing.dialog.getByText('远程已就绪').waitFor();
  // The relay may learn the new token a little later. Only when it accepts that one does the
  // refusal of the old one below say something about the token.
  await until('the relay', async () => (await new PhoneApp(farAddress, again.token).status()) === 200);
  expect(await new PhoneApp(farAddress, paired.token).status()).toBe(401);
  const [near, far] = [new PhoneApp(again.address, again.token), new PhoneApp(farAddress, again.token)];
  await work(near, 'near-again');
  await work(far, 'far-again');

  const stream = await near.events();
  await sharing.dialog.getByText('1 台设备在线').waitFor();
  await sharing.dialog.getByRole('button', { name: '断开全部' }).click();
  await stream.ended;
  await sharing.dialog.getByText('暂无连接设备').waitFor();
  // Disconnecting all devices also replaces the token. Otherwise the phone could simply connect
  // again with the one it has.
  const last = await sharing.scanAfter(again.token);
  expect(await near.status()).toBe(401);

  const open = await new PhoneApp(last.address, last.token).events();
  await page.keyboard.press('Escape');
  await sharing.dialog.waitFor({ state: 'detached' });
  await sharing.switch(false);
  await open.ended;
  // Switching off closes the local proxy itself, so the request fails without any status.
  await expect(fetch(`${last.address}/health`)).rejects.toThrow();
  await until('the relay to lose the computer', async () => {
    return (await new PhoneApp(farAddress, last.token).status()) === 503;
  });
  // The task that the phone started through the relay must also appear in the list on the
  // computer.
  await page.getByRole('button', { name: '展开', exact: true }).click();
  await view.sessionRow('far-again').waitFor();
});

test('sharing survives restarts of the relay, the agent server and the program, and ends at the sign-out', async () => {
  const { home, cloud, start } = await newUser();
  const relay = await fixedAddress(cloud);
  // The program gets the forwarder's address instead of the cloud's, because the cloud can come
  // back on another port and the program must still find it.
  const environment = { VELMOR_ACCOUNT_ORIGIN: relay };
  const { program, agent } = await start({ environment });
  const { page } = program;
  await program.signIn();
  await agent.ensureStarted();
  await new WorkWindow(program).reload();
  const workspace = await agent.defaultWorkspace();
  const sharing = new SharingControls(page, workspace.id);
  const far = (token: string) => new PhoneApp(`${relay}/relay/phone/${workspace.id}`, token);
  await sharing.switch(true);
  await sharing.openConsole();
  const first = await sharing.scan();
  expect(await far(first.token).status()).toBe(200);

  // The callback waits until the dialog reports the lost connection. Without it, the text awaited
  // next could still be the one from before the restart.
  await cloud.restart('SIGKILL', () => sharing.dialog.getByText('正在重连').waitFor());
  await sharing.dialog.getByText('远程已就绪').waitFor();
  // A restart of the relay must not cost the phone its pairing: the token works and the code still
  // shows the same one.
  expect([await far(first.token).status(), (await sharing.scan()).token]).toEqual([200, first.token]);

  const { baseUrl, token } = await agent.ensureStarted();
  // Saving a key restarts the agent server, which the event below announces.
  await program.request('work:saveApiKey', { provider: 'deepseek', apiKey: 'sk-new' });
  await program.hears('haldenEvent', ({ type }) => type === 'zarnRestarted');
  const withOldToken = await fetch(`${baseUrl}/workspaces`, { headers: { Authorization: `Bearer ${token}` } });
  // The agent server has a new token of its own and refuses the old one, while the phone's token
  // stays valid.
  expect([withOldToken.status, await far(first.token).status()]).toEqual([401, 200]);

  await program.request('halden:restartEngine');
  // This restart goes further than the one after saving a key: the old proxy address is dead and
  // the phone needs a new code.
  await expect(fetch(`${first.address}/health`)).rejects.toThrow();
  const second = await sharing.scanAfter(first.token);
  await sharing.dialog.getByText('远程已就绪').waitFor();
  expect([await new PhoneApp(second.address, second.token).status(), await far(second.token).status()]).toEqual([
    200, 200,
  ]);
  // The token is in use at this moment, yet no file in the home may contain it.
  expect(home.filesHolding(second.token)).toEqual([]);

  await program.stop();
  await expect(fetch(`${second.address}/health`)).rejects.toThrow();
  // The relay may be forwarding a request when the connection breaks.
  await until('the relay to lose the computer', async () => (await far(second.token).status()) === 503);
  const next = await start({ environment });
  // Sharing comes back without a click. The port and token are then requested from the program,
  // since no dialog is open to scan.
  await next.program.hears('haldenSharingRestored');
  const { data } = await next.program.request('halden:getMobileProxyInfo', { workspaceId: workspace.id });
  const phone = new PhoneApp(`http://127.0.0.1:${data?.port}`, data?.mobileToken ?? '');
  expect(await phone.status()).toBe(200);

  // Signing out must end both ways, the local proxy and the connection to the relay.
  await next.program.request('logout');
  await expect(phone.status()).rejects.toThrow();
  await until('the relay to lose the computer', async () => (await far(data?.mobileToken ?? '').status()) === 503);
});

/**
 * Returns the session ids from all notices that the cloud has recorded so far, so callers look for
 * their own id in the list.
 */
async function notices(cloud: RunningCloud): Promise<string[]> {
  const requests = await cloud.control<{ path: string; body: { sessionId: string } }[]>('GET', 'requests');
  return requests.filter(({ path }) => path.endsWith('/workspace-remote/notify')).map(({ body }) => body.sessionId);
}

/** An address that stays the same when the cloud behind it restarts on another port. */
async function fixedAddress(cloud: RunningCloud): Promise<string> {
  const server = createServer((socket) => {
    // The port is read anew for each connection. After a restart of the cloud, new connections
    // therefore reach the new port while the address in front stays the same.
    const onward = connect(Number(new URL(cloud.origin).port), '127.0.0.1');
    for (const side of [socket, onward]) {
      // When the cloud is killed, one side can fail alone. Both are closed, so that the program
      // notices the loss. Without a listener the error event would end the test process.
      side.on('error', () => {
        socket.destroy();
        onward.destroy();
      });
    }
    socket.pipe(onward).pipe(socket);
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system choose, so the real port is known only once the server listens.
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}
