/*
 * Follows signed-in users through whole tasks against scripted answers: permission requests, the
 * user's own model endpoints and the sign-out. Replies are queued at the cloud, or at a local
 * provider, before the prompt that uses them. The tests then compare three views of one run: the
 * session's events, what the window is told and what lies on disk. Where secrets matter, the home
 * is searched for the literal key or token.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { startScriptedProvider } from '../../platform/agent-server/testing/scripted-provider.ts';
import { startTestDisplay } from '../../platform/desktop-shell/testing/test-display.ts';
import { until } from '../../shared/testing/until.ts';
import { signedInUser } from '../testing/new-user.ts';

/**
 * Builds a model reply that calls the `write` tool instead of answering with text.
 */
const writing = (filePath: string, content: string) => ({
  toolCalls: [{ name: 'write', input: { filePath, content } }],
});

it('leads a new user from the sign-in to a file that the agent has written, in a real window', async () => {
  const display = await startTestDisplay();
  onTestFinished(display.stop);
  const { home, cloud, program, agent } = await signedInUser({ display: display.name });
  const report = join(home.defaultWorkspace, '周报.md');
  // One prompt uses both replies: the first asks for the file, and the second is spoken once the
  // tool has run.
  await cloud.control('POST', 'replies', [writing('周报.md', '# 本周'), { text: '周报写好了。' }]);

  const workspace = await agent.defaultWorkspace();
  expect(await agent.ensureStarted()).toMatchObject({ workspaceId: workspace.id });
  await program.request('halden:updatePermissionMode', { workspaceId: workspace.id, mode: 'smart' });
  const session = await agent.openSession(workspace);
  await session.prompt('写一份周报');

  // The run stands still from here until `answer`, so the next checks see a stable state.
  const asked = await session.event('permission.asked');
  const waiting = await program.fetch(`app://activity/pending-permissions?directory=${workspace.path}`);
  expect(waiting.data).toMatchObject({ items: [{ sessionID: session.id, permission: { id: asked.id } }] });
  // A task that only waits for a permission still counts as running for the sign-out question.
  expect((await program.request('logout:check-running')).data).toEqual({ running: true });
  // Looked at before the answer is given, since afterwards the file may exist at any moment.
  expect(existsSync(report)).toBe(false);

  await session.answer(asked.id, 'once');
  expect(await session.event('session.idle')).toMatchObject({ outcome: 'completed' });
  // The fetch runs inside the page, so this also proves that the window can load the written file
  // through `appfile:`.
  expect(await program.page.evaluate(async (url) => (await fetch(url)).text(), `appfile://${report}`)).toBe('# 本周');
  expect(await session.texts('assistant')).toEqual(['周报写好了。']);
  const types = (await session.events()).map(({ type }) => type);
  // Only the two ends are fixed, because the number and order of the events between them may vary.
  expect([types[0], types.at(-1)]).toEqual(['session.status', 'session.idle']);
  await program.hears('workspaceActivityChanged', ({ deltas }) =>
    deltas.some(({ state }) => state.idleUnreadSessionIds.includes(session.id)),
  );
});

it('answers permission requests automatically after an "always", or when the new mode allows them', async () => {
  const { home, cloud, program, agent } = await signedInUser();
  const workspace = await agent.addWorkspace(home.makeFolder('project'), 'smart');
  // Both files lie below the folder that the rule names, but the one in `.git` still has to ask.
  const [allowed, other] = [join(workspace.path, 'allowed.txt'), join(workspace.path, '.git/other.txt')];
  await cloud.control('POST', 'replies', [writing(allowed, 'a'), writing(other, 'b'), { text: 'Done' }]);
  const rule = { directory: workspace.path, permission: 'edit', patterns: [workspace.path] };
  await program.fetch('app://activity/always-allow-rules', rule);

  const session = await agent.openSession(workspace);
  await session.prompt('Write both');
  // The first file causes no wait of its own, so reaching this request means that the first write
  // is already through. An event without a permission becomes the string 'undefined' and does not
  // match.
  await program.hears('workspacePendingPermissionChanged', ({ permission }) =>
    String(permission?.metadata.patterns).includes('other.txt'),
  );
  expect([existsSync(allowed), existsSync(other)]).toEqual([true, false]);

  // Nobody answers the open request; the change of mode alone must release it, or `session.idle`
  // never comes.
  await program.request('halden:updatePermissionMode', { workspaceId: workspace.id, mode: 'allow' });
  expect(await session.event('session.idle')).toMatchObject({ outcome: 'completed' });
  expect(readFileSync(other, 'utf8')).toBe('b');
});

// Each row holds the action that stores the settings, the provider's prefix in the model name and
// the key. The Ollama row has no key, so its run ends after the check of the answer.
it.each([
  ['work:setOpenAICompatibleConfig', 'openai-compatible', 'sk-own-openai-key-0123'],
  ['work:setAnthropicCompatibleConfig', 'anthropic-compatible', 'sk-own-anthropic-key-0123'],
  ['work:setOllamaConfig', 'ollama', undefined],
] as const)('%s: gets answers from the own endpoint, whose key stands in no file', async (action, provider, apiKey) => {
  const endpoint = await startScriptedProvider('My own model speaks.');
  onTestFinished(() => endpoint.close());
  const { home, program, agent } = await signedInUser();
  const workspace = await agent.defaultWorkspace();
  await agent.ensureStarted();

  const config = { baseUrl: endpoint.url, enabled: true, apiKey, models: ['mine'] };
  expect(await program.request(action, { config })).toMatchObject({ code: 0 });
  const model = { provider, model: `${provider}/mine`, displayName: 'Mine' };
  expect(await program.request('work:setSelectedModel', { model })).toMatchObject({ code: 0 });
  const session = await agent.openSession(workspace);
  await session.prompt('Who is there?');

  await session.event('session.idle');
  expect(await session.texts('assistant')).toEqual(['My own model speaks.']);
  if (!apiKey) return;
  // Shows that the key was really in use; without this, finding it in no file would prove little.
  expect(JSON.stringify(endpoint.calls[0]?.headers)).toContain(apiKey);
  expect(home.filesHolding(apiKey)).toEqual([]);
});

it('stores token and key in no file, and stops the agent at the sign-out', async () => {
  const { home, program, agent, sessionToken } = await signedInUser();
  const session = await agent.openSession(await agent.defaultWorkspace());
  await session.prompt('Hello');
  await session.event('session.idle');
  const { pid } = (await program.request('halden:getInfo')).data ?? {};
  // Entries in `environ` are separated by NUL characters. Matching the one before the name keeps a
  // longer name with the same ending from being taken.
  const [, routerKey = ''] = /\0PLEXA_CN_API_KEY=([^\0]+)/.exec(readFileSync(`/proc/${pid}/environ`, 'utf8')) ?? [];
  // A function, because the same search is repeated after the program has ended.
  const filesWithSecrets = () => [sessionToken, routerKey].flatMap((secret) => home.filesHolding(secret));
  expect(filesWithSecrets()).toEqual([]);

  await program.request('logout');
  expect(home.servers()).toEqual([]);
  expect((await program.request('work:hasAnyApiKey')).data).toEqual({ hasKey: false });
  await program.stop();
  // A browser that is still closing may write files, so the second search waits until no process
  // is left.
  await until('the browser to end', () => home.processes().length === 0);
  expect(filesWithSecrets()).toEqual([]);
});
