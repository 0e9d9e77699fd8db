/*
 * Keeps a task open at a scripted model while something happens that would need a new agent server
 * or remove a project. The gate from `userWithTask` decides when the task ends, and `model.open`
 * tells how many requests the model still holds. A restart shows in the environment of the
 * recorded server process, and an interruption in the text that the session has kept. The last
 * test does the same with a build held by a file.
 */
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { until } from '../../shared/testing/until.ts';
import { gate, userWithScriptedModel } from '../session/testing/scripted-user.ts';
import { PhoneApp } from '../sharing/testing/phone-app.ts';
import { PHONE } from '../testing/running-program.ts';
import { contentOf } from '../testing/test-home.ts';
import { WorkSidebar } from '../testing/work-sidebar.ts';

/** A user whose task runs until `finish` is called. */
async function userWithTask() {
  const user = await userWithScriptedModel();
  const { open: finish, wait } = gate();
  // The text tells how the task ended: 'Still at it' alone after an interruption, 'Still at it,
  // done.' after `finish`.
  user.model.reply([{ text: 'Still at it' }, { wait }, { text: ', done.' }]);
  const session = await user.agent.openSession(user.workspace);
  await session.prompt('Work');
  // Without this wait the test could change a key before there is a task to protect.
  await until('the task to run', () => user.model.open === 1);
  // The process may end while it is looked at.
  const variables = () => contentOf(`/proc/${user.home.recordedServer()}/environ`).toString();
  // `variables` stays a function because a restart records another process. A process keeps the
  // environment it was started with in `/proc`, so a new key can appear there only with a new
  // server.
  return { ...user, session, finish, variables };
}

it('goes on when a key is saved, which the server gets afterwards', async () => {
  const { program, session, finish, variables } = await userWithTask();
  // Two saves during one task: the server that follows must carry the later key.
  for (const apiKey of ['sk-first', 'sk-second'])
    expect(await program.request('work:saveApiKey', { provider: 'deepseek', apiKey })).toMatchObject({ code: 0 });
  await program.notice('有任务正在执行或等待你确认，密钥的更改将在任务结束后生效');
  finish();
  expect(await session.event('session.idle')).toMatchObject({ outcome: 'completed' });
  // The equals sign and the closing NUL frame the whole value, so a longer key would not match.
  await until('the server with the key', () => variables().includes('=sk-second\0'));
  expect(await session.texts('assistant')).toEqual(['Still at it, done.']);
});

it('is interrupted by a new key that the user wants at once, after a question', async () => {
  const { program, page, session, variables } = await userWithTask();
  const save = () => program.request('work:saveApiKey', { provider: 'deepseek', apiKey: 'sk-first' });
  const answer = async (name: string) => {
    await page.getByRole('button', { name: '立即应用' }).click();
    const question = await program.dialog();
    // One task is running and none waits for a confirmation, hence the counts 1 and 0.
    expect(await question.textContent('body')).toContain('运行中 1 个，等待确认 0 个。立即应用会中断这些任务。');
    // Later, because the question may be gone before the driver has seen the end of its click.
    await question.getByRole('button', { name }).evaluate((element) => void setTimeout(() => element.click()));
    await until('the question to close', () => question.isClosed());
  };
  await save();
  await answer('取消');
  // Cancelling must leave the running server as it was, without the saved key.
  expect(variables()).not.toContain('=sk-first\0');
  await save();
  await answer('立即应用');
  await until('the server with the key', () => variables().includes('=sk-first\0'));
  // The second half of the reply is missing, since `finish` was never called and the restart cut
  // the task off.
  expect(await session.texts('assistant')).toEqual(['Still at it']);
});

it('goes on when the broken configuration of another project is repaired, which then works at once', async () => {
  const { home, program, agent, session, finish } = await userWithTask();
  const folder = home.makeFolder('project');
  const { id } = await agent.addWorkspace(folder, 'allow');
  const file = join(folder, '.zarn', 'zarn.jsonc');
  // This parses as JSON; what the test counts as broken is the plain string under `instructions`.
  writeFileSync(file, '{ "instructions": "RULES.md" }');
  // The page may have seen the fault first, and repaired it.
  expect(await program.request('halden:diagnoseWorkspace', { workspacePath: folder })).toMatchObject({ code: 0 });
  // Answered while the first task is still held at the gate, so the repair cannot have waited for
  // its end.
  expect(await agent.call(`/workspace/${id}/sessions`)).toMatchObject({ items: [] });
  finish();
  expect(await session.event('session.idle')).toMatchObject({ outcome: 'completed' });
});

it('goes on when the cloud ends the session and the same user signs in again, while phones lose their access', async () => {
  const { cloud, program, agent, workspace, session, sessionToken, finish, variables } = await userWithTask();
  const { id: workspaceId } = workspace;
  const { data: proxy } = await program.request('halden:enableMobileProxy', { workspaceId });
  expect(await program.request('halden:enableRemoteAccess', { workspaceId })).toMatchObject({ code: 0 });
  const address = `http://127.0.0.1:${proxy?.port}`;
  // Reaches the same project through the cloud's relay instead of the local port, and gives just
  // the HTTP status.
  const far = (token = '') => new PhoneApp(`${cloud.origin}/relay/phone/${workspaceId}`, token).status();
  expect(await new PhoneApp(address, proxy?.mobileToken ?? '').status()).toBe(200);
  // The relay may connect some time after the access was enabled, so the first 200 has to be
  // waited for.
  await until('the relay', async () => (await far(proxy?.mobileToken)) === 200);

  const path = '/api/v1/account/plexa/balance';
  // Makes the cloud refuse this one path; the balance request below then runs into the 401 and
  // ends the session.
  await cloud.control('POST', 'fault', { path, status: 401 });
  await program.request('plexa:balance');
  await program.hears('auth:sessionExpired');
  // A rejected fetch means that nothing answers on the port any more; a mere refusal would still
  // resolve with a status.
  await expect(fetch(`${address}/health`)).rejects.toThrow();
  // The relay itself still answers, but with 503, as it has no computer to pass the request to.
  await until('the relay to lose the computer', async () => (await far(proxy?.mobileToken)) === 503);

  // Has to go before the new sign-in, or the next balance request would end that session too.
  await cloud.control('DELETE', 'fault');
  const token = await program.signIn(PHONE);
  expect(token).not.toBe(sessionToken);
  await agent.ensureStarted();
  await program.hears('haldenSharingRestored');
  // Port and token are read again instead of reusing those from before the sign-out.
  const { data: restored } = await program.request('halden:getMobileProxyInfo', { workspaceId });
  expect(await new PhoneApp(`http://127.0.0.1:${restored?.port}`, restored?.mobileToken ?? '').status()).toBe(200);

  finish();
  expect(await session.event('session.idle')).toMatchObject({ outcome: 'completed' });
  // The task has ended by now, so the server may be replaced and receive the new token.
  await until('the server with the new session', () => variables().includes(`BRANTLE_SSO_TOKEN=${token}\0`));
});

it('is interrupted by the removal of its project, after a question', async () => {
  const { home, program, page, agent, model, work } = await userWithTask();
  const { id } = await agent.addWorkspace(home.makeFolder('project'), 'allow');
  await work.reload();
  const sidebar = new WorkSidebar(program);
  // The second task gets a reply that never ends, so only the removal can close its request.
  model.reply(['silence']);
  const session = await agent.openSession({ id });
  await session.prompt('Work here too');
  await until('both tasks to run', () => model.open === 2);

  await sidebar.chooseForWorkspace(id, '移除项目');
  const question = page.getByRole('dialog', { name: '该项目仍有任务尚未结束' });
  await question.getByRole('button', { name: '取消' }).click();
  // The same dialog is opened again below; waiting here keeps the next click from hitting the old
  // one.
  await question.waitFor({ state: 'detached' });
  expect(model.open).toBe(2);
  await sidebar.chooseForWorkspace(id, '移除项目');
  await question.getByRole('button', { name: '移除项目' }).click();
  await sidebar.expectProjects([]);
  // Of the two open requests only the one of the removed project is gone; the first task goes on.
  expect(model.open).toBe(1);
});

it('a build counts like a task: closing the window only hides it', async () => {
  const { home, program, workspace } = await userWithScriptedModel();
  // The build marks its begin with `begun`, then polls every 0.1 seconds for `go`, so the test
  // decides how long it lasts.
  const scheme = {
    id: 'release',
    name: 'Release',
    artifactPatterns: ['done'],
    command: 'touch begun; until [ -e go ]; do sleep 0.1; done; touch done',
  };
  const file = (name: string) => join(home.defaultWorkspace, name);
  writeFileSync(file('velmor.delivery.json'), JSON.stringify({ schemes: [scheme] }));
  const params = { workspaceId: workspace.id, schemeId: scheme.id };
  expect(await program.request('digitalEmployee:packageApp', params)).toMatchObject({ code: 0 });
  await until('the build to begin', () => existsSync(file('begun')));
  await program.send('window:close');
  // Written only after the close was sent, so the build is surely unfinished when the window goes.
  writeFileSync(file('go'), '');
  await program.hears('digitalEmployee:packageProgress', ({ status }) => status === 'SUCCEEDED');
  expect(existsSync(file('done'))).toBe(true);
});
