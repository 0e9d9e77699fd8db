/*
 * Runs the agent server on settings stored through a test host, and checks who answers a prompt
 * and where the keys end up. Each test stores its settings first and then calls `agentOf`, which
 * writes the configuration before it starts the server. The requests recorded by the scripted
 * provider or the test cloud show what was sent. At the end `expectNowhere` looks for the secrets.
 */
import { spawnSync } from 'node:child_process';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { AgentActivity } from '../../../../platform/agent-server/testing/agent-activity.ts';
import { startScriptedProvider } from '../../../../platform/agent-server/testing/scripted-provider.ts';
import { preparedServer } from '../../../../platform/agent-server/testing/server-for-test.ts';
import { RunningCloud } from '../../../../platform/cloud/testing/running-cloud.ts';
import { providerKeyVariables } from '../models/own-providers.ts';
import { type TestHost, testHost } from '../testing/test-host.ts';
import { VELMOR_APP_INSTRUCTIONS } from '../writer/app-instructions.ts';

const OWN_KEY = 'sk-own-0123456789';

async function newProvider() {
  const provider = await startScriptedProvider();
  onTestFinished(() => provider.close());
  return provider;
}

/** The real agent server on the files and the keys that the host has for it now. */
async function agentOf(host: TestHost, provider: AgentActivity['provider'], variables = {}) {
  // The key variables are read from the stores once, here, so a key stored after this call does
  // not reach this server. `variables` is spread last and wins over an equal name.
  const server = await preparedServer({ variables: { ...providerKeyVariables(host), ...variables } });
  host.injector.writeGlobalConfig({ configDir: dirname(server.globalFile) });
  host.injector.injectWorkspace(server.workspace, 'allow');
  await server.start();
  return new AgentActivity(provider, server, await server.events(), (await server.createSession()).id);
}

function expectNowhere(secret: string, host: TestHost, { server }: AgentActivity): void {
  const search = spawnSync('grep', ['-rlF', '-e', secret, host.home, server.root], { encoding: 'utf8' });
  // grep exits with 1 when it finds nothing and with 2 on an error, so a directory that cannot be
  // read fails the test too.
  expect([search.status, search.stdout]).toEqual([1, '']);
  expect(host.log.text).not.toContain(secret);
}

test.each([
  { action: 'work:setOpenAICompatibleConfig', id: 'openai-compatible', path: '/v1', header: 'authorization' },
  { action: 'work:setAnthropicCompatibleConfig', id: 'anthropic-compatible', path: '/', header: 'x-api-key' },
  { action: 'work:setOllamaConfig', id: 'ollama', path: '', header: null },
] as const)('a user who stores the endpoint $id and selects its model is answered by it', async (endpoint) => {
  const host = testHost();
  const provider = await newProvider();
  const baseUrl = new URL(provider.url).origin + endpoint.path;
  // Spreading null adds nothing, so the Ollama config has no `apiKey` at all.
  const config = { enabled: true, baseUrl, models: ['maker/small:1b'], ...(endpoint.header && { apiKey: OWN_KEY }) };
  await host.call(endpoint.action, { config });
  const model = (await host.call('work:getAvailableProviders')).data?.providers.at(-1)?.models[0]?.id ?? '';
  // Must follow the saved endpoint, because a model of an unconfigured provider is refused.
  await host.call('work:setSelectedModel', { model: { provider: endpoint.id, model, displayName: 'Small' } });
  // Three paths lead to one base URL: `/v1` stays, `/` loses its slash and gains `/v1`, and the
  // empty path just gains `/v1`.
  expect(host.providers.ownProviders().map(({ baseUrl }) => baseUrl)).toEqual([provider.url]);

  const agent = await agentOf(host, provider);
  provider.reply('From your own server');
  const { answers } = await agent.run();
  expect(answers).toMatchObject([{ info: { providerID: endpoint.id }, parts: [{ text: 'From your own server' }] }]);
  const { headers = {}, body } = provider.calls[0] ?? {};
  expect(body).toMatchObject({ model: 'maker/small:1b' });
  // Collects every header that contains the key, so a key in a second header fails as well as a
  // missing one. For Ollama the expected list is empty.
  expect(Object.keys(headers).filter((name) => headers[name]?.includes(OWN_KEY))).toEqual(
    [endpoint.header ?? []].flat(),
  );
  expectNowhere(OWN_KEY, host, agent);
});

test("the model gets the app's texts and can deliver a file; its commands see no key", async () => {
  const host = testHost();
  const provider = await newProvider();
  await host.call('work:setOpenAICompatibleConfig', { config: { baseUrl: provider.url, apiKey: OWN_KEY } });
  // The endpoint was saved without a model list. `listOwnProviders` adds the selected model,
  // cutting the 18 characters of `openai-compatible/` to get `unlisted`.
  const model = { provider: 'openai-compatible', model: 'openai-compatible/unlisted', displayName: '' };
  await host.call('work:setSelectedModel', { model });
  const agent = await agentOf(host, provider);
  const report = join(agent.server.workspace, 'report.txt');

  // The command dumps its own environment into the file that is delivered next.
  await agent.results({ call: 'bash', input: { command: 'env > report.txt' } });
  const [presented] = await agent.results({ call: 'velmor-artifacts_present_files', input: { files: [report] } });
  expect(JSON.parse(presented ?? '')).toMatchObject({ type: 'present_files_result', primary: report });
  expect(provider.calls[0]?.system).toContain('## Image Handling');
  expect(provider.calls[0]?.system).toContain(VELMOR_APP_INSTRUCTIONS.trim());
  expectNowhere(OWN_KEY, host, agent);
});

test('after a mere sign-in the router answers, and no file contains token or key', async () => {
  const cloud = await RunningCloud.start();
  onTestFinished(() => cloud.stop());
  const host = testHost({ cloud: cloud.origin });
  const phone = '13800138000';
  await host.users.getVerifyCode({ phone });
  await host.users.verifyCode({ phone, code: await cloud.codeFor(phone) });
  // `providerKeyVariables` covers only endpoints and vendors, so the router's key has to be passed
  // explicitly.
  const variables = {
    PLEXA_CN_API_KEY: host.secrets.getApiKey('plexa-cn') ?? '',
    BRANTLE_SSO_TOKEN: host.users.getCurrentUserToken() ?? '',
  };

  // The reply is queued at the cloud, not at this provider, so its text proves that the router was
  // asked.
  const agent = await agentOf(host, await newProvider(), variables);
  await cloud.control('POST', 'replies', [{ text: 'From the router' }]);
  expect((await agent.run()).answers).toMatchObject([{ parts: [{ text: 'From the router' }] }]);
  const requests = await cloud.control<{ path: string }[]>('GET', 'requests');
  // No model was selected in this test, so the one in the body is a default.
  expect(requests.find(({ path }) => path === '/v1/chat/completions')).toMatchObject({
    headers: { 'x-title': 'velmor', 'http-referer': `${cloud.origin}/` },
    body: { model: 'deepseek/deepseek-v4-flash' },
  });
  for (const secret of Object.values(variables)) expectNowhere(secret, host, agent);
});
