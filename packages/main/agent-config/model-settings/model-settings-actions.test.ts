/*
 * Drives the model settings through their actions, as a page would, against the host that
 * `testHost` builds with a mocked agent server. Most checks compare three things: the answer to
 * the page, what the settings and secrets hold afterwards, and how often the server was told to
 * restart or rewrite its configuration. Between them the tests fix which inputs are refused, when
 * a stored selection gives way to the default, and when an endpoint's key is kept.
 */
import type { EndpointConfig, WorkActions } from '@velmor/shared/actions/work';
import { expect, test, vi } from 'vitest';
import { providerKeyVariables } from '../models/own-providers.ts';
import { readText, testHost, writeFiles } from '../testing/test-host.ts';

/**
 * The provider is what stands before the first slash, as in "ollama/small".
 */
const selection = (model: string) => ({ provider: model.split('/')[0] ?? '', model, displayName: model });
const DEFAULT = 'plexa-cn/deepseek-v4-flash';

// A refusal comes back as code 400 with its own text. The zero-width space has its own row because
// `trim` does not remove it.
test.each<[keyof WorkActions, unknown, string]>([
  ['work:saveApiKey', undefined, '提供商不能为空'],
  ['work:saveApiKey', { provider: 'openai', apiKey: '  ' }, 'API Key 不能为空'],
  ['work:saveApiKey', { provider: 'openai', apiKey: '\u200b' }, 'API Key 不能为空'],
  ['work:deleteApiKey', null, '提供商不能为空'],
  ['work:setSelectedModel', {}, '模型信息不能为空'],
  ['work:setSelectedModel', { model: selection('plexa-cn/auto') }, '不支持选择 plexa-cn/auto'],
  ['work:setSelectedModel', { model: selection('ollama/small') }, '提供商 ollama 尚未配置 API Key'],
  ['work:refreshPlexaModels', { region: '../us' }, 'region 参数错误'],
  ['work:setOllamaConfig', {}, 'Ollama 配置不能为空'],
  ['work:setOpenAICompatibleConfig', { config: { enabled: true, baseUrl: ' ' } }, 'OpenAI 兼容接口地址不能为空'],
  [
    'work:setAnthropicCompatibleConfig',
    { config: { baseUrl: 'example.com', apiKey: 'key' } },
    'Anthropic 兼容接口地址需以 http:// 或 https:// 开头',
  ],
  ['work:setWorkingDirectory', { directory: '' }, '工作目录不能为空'],
])('%s refuses %j and stores nothing', async (action, params, msg) => {
  const { call, settings, secrets } = testHost();
  expect(await call(action, params as never)).toEqual({ code: 400, data: null, msg });
  // Both stores are still empty, so the check comes before anything is written.
  expect([settings.loadAllSettings(), secrets.hasStoredApiKey()]).toEqual([{}, false]);
});

test('a saved key is shown masked, selects a model and restarts the agent, also without a network', async () => {
  const { call, secrets, settings, messages } = testHost();
  // The zero-width space in front and the blank at the end must both be gone from the stored key.
  expect((await call('work:saveApiKey', { provider: 'plexa-cn', apiKey: '\u200bsk-abcdefgh-1234 ' })).code).toBe(0);
  // Nothing was selected before, so saving the key also selects the default model.
  expect([secrets.getApiKey('plexa-cn'), settings.loadSelectedModel()?.model]).toEqual(['sk-abcdefgh-1234', DEFAULT]);
  expect((await call('work:getAllApiKeyStatus')).data).toMatchObject({
    'plexa-cn': { exists: true, maskedKey: 'sk-a...1234' },
    custom: { exists: false, maskedKey: null },
  });
  // Compares the whole list: exactly one message goes out for one saved key.
  expect(messages()).toEqual([{ action: 'haldenEvent', params: { type: 'zarnRestarted' } }]);

  await call('work:deleteApiKey', { provider: 'plexa-cn' });
  // With the last key gone, the selection is cleared as well.
  expect([(await call('work:hasAnyApiKey')).data, settings.loadSelectedModel()]).toEqual([{ hasKey: false }, null]);
});

test('a server that does not run is left alone, and one that fails to restart does not fail the action', async () => {
  const { call, server, messages, log } = testHost();
  // Applies to the first save only. The second save finds the server running, which is why one
  // refresh is expected from two saves.
  server.isRunning.mockReturnValueOnce(false);
  // The rejection sits in the inner promise, so the refresh itself succeeds and the action can
  // answer with code 0 before the restart fails.
  server.refreshEnvironment.mockImplementation(async () => ({
    postponed: false,
    restarted: Promise.reject(new Error('no port')),
  }));
  for (const apiKey of ['one', 'two'])
    expect((await call('work:saveApiKey', { provider: 'xai', apiKey })).code).toBe(0);
  // The log line may come after the answer, so it has to be waited for.
  await vi.waitFor(() => expect(log.text).toContain('zarn-only restart failed'));
  expect([server.refreshEnvironment.mock.calls.length, messages()]).toEqual([1, []]);
});

test('a store that takes nothing fails the action', async () => {
  const { call, home } = testHost();
  // A plain file where the store needs its folder makes the write fail. Such an error gives code
  // 500, unlike a refusal with 400.
  writeFiles(home, { data: 'a file in the place of the folder' });
  expect(await call('work:setWorkingDirectory', { directory: '/a' })).toMatchObject({
    code: 500,
    msg: expect.stringContaining('EEXIST'),
  });
});

// A default that stands in for a missing key is only answered: "openai/any" stays stored and would
// apply again with its key. A model that its provider no longer has, such as "plexa-cn/gone", is
// overwritten in the store.
test.each([
  [null, null, null, null],
  [null, 'plexa-cn', DEFAULT, null],
  ['plexa-cn/kimi-k3', 'plexa-cn', 'plexa-cn/kimi-k3', 'plexa-cn/kimi-k3'],
  ['plexa-cn/kimi-k3', null, null, 'plexa-cn/kimi-k3'],
  ['plexa-cn/gone', 'plexa-cn', DEFAULT, DEFAULT],
  ['plexa/former', 'plexa-cn', DEFAULT, DEFAULT],
  ['openai/any', 'openai', 'openai/any', 'openai/any'],
  ['openai/any', 'plexa-cn', DEFAULT, 'openai/any'],
])('the selection %s with a key of %s answers as %s and is stored as %s', async (stored, keyOf, answer, after) => {
  const { call, settings, secrets } = testHost();
  if (stored) settings.saveSelectedModel(selection(stored));
  if (keyOf) secrets.setApiKey(keyOf, 'key');
  const { data } = await call('work:getSelectedModel');
  expect([data?.model?.model ?? null, settings.loadSelectedModel()?.model ?? null]).toEqual([answer, after]);
});

test('an endpoint is offered while it is switched on, and restarts the agent only for a change of keys', async () => {
  const host = testHost();
  const { call, server } = host;
  const config = { enabled: true, baseUrl: ' https://example.com/v1/ ', models: ['a/b'], note: 'kept' };
  // Counts are cleared on each call, but the host and its stores are shared, so every step builds
  // on the one before.
  const after = async (change: object) => {
    vi.clearAllMocks();
    await call('work:setOpenAICompatibleConfig', { config: { ...config, ...change } });
    // Leaves out the first provider of the list, so that `offered` covers only the others.
    const providers = (await call('work:getAvailableProviders')).data?.providers.slice(1) ?? [];
    const status = (await call('work:getAllApiKeyStatus')).data?.['openai-compatible'];
    return {
      offered: providers.flatMap(({ models }) => models.map(({ id }) => id)),
      usable: Boolean(status?.exists || status?.keyless),
      variables: providerKeyVariables(host),
      restarts: server.refreshEnvironment.mock.calls.length,
      rewrites: server.writeGlobalZarnConfigIfChanged.mock.calls.length,
    };
  };
  // The model's own name contains a slash, and the provider's id is put in front of all of it.
  const on = { offered: ['openai-compatible/a/b'], usable: true };
  const variables = { VELMOR_PROVIDER_KEY_OPENAI_COMPATIBLE: 'own-key' };

  // The key reaches the agent as an environment variable, which a running process cannot receive,
  // hence a restart.
  expect(await after({ apiKey: 'own-key' })).toEqual({ ...on, variables, restarts: 1, rewrites: 0 });
  // The key belongs in the secrets alone. The settings return the trimmed address and keep the
  // unknown field `note`.
  expect(readText(host.userDataFolder, 'work-settings.json')).not.toContain('own-key');
  expect((await call('work:getOpenAICompatibleConfig')).data?.config).toEqual({
    ...config,
    baseUrl: 'https://example.com/v1/',
  });
  // A config without `apiKey` leaves the stored key as it is, so a rewrite of the configuration is
  // enough.
  expect(await after({})).toEqual({ ...on, variables, restarts: 0, rewrites: 1 });
  // Switching off takes the variable away, which is a change of keys and needs a restart.
  expect(await after({ enabled: false })).toEqual({
    offered: [],
    usable: false,
    variables: {},
    restarts: 1,
    rewrites: 0,
  });
  // An empty `apiKey` removes the stored one. The variable was already gone while the endpoint was
  // off, so nothing changes for the environment, and the endpoint stays usable without a key.
  expect(await after({ apiKey: '' })).toEqual({ ...on, variables: {}, restarts: 0, rewrites: 1 });
});

test("a vendor's key adds a provider to the agent, and only its variable contains the key", () => {
  const host = testHost();
  for (const provider of ['anthropic', 'plexa-cn', 'custom']) host.secrets.setApiKey(provider, `key of ${provider}`);
  // The round trip through JSON leaves what a file would hold, without undefined fields.
  const { provider } = JSON.parse(JSON.stringify(host.injector.buildConfig()));
  // "custom" has a key but becomes no provider, and "plexa-cn" becomes one without a variable of
  // its own.
  expect(Object.keys(provider)).toEqual(['plexa-cn', 'anthropic']);
  expect(provider.anthropic).toMatchObject({
    protocol: 'anthropic',
    options: { apiKey: '{env:VELMOR_PROVIDER_KEY_ANTHROPIC}' },
  });
  expect(providerKeyVariables(host)).toEqual({ VELMOR_PROVIDER_KEY_ANTHROPIC: 'key of anthropic' });
});

test('an image model that the agent does not get is still stored, and the user is told', async () => {
  const { call, server } = testHost();
  server.syncImageAgentModelConfig.mockResolvedValueOnce(false);
  const failed = await call('work:setImageAgentModel', { modelId: 'plexa-cn/kimi-k3' });
  expect(failed).toEqual({ code: 500, data: null, msg: '图片模型配置同步失败，请重试' });
  expect((await call('work:getImageAgentModel')).data).toEqual({ modelId: 'plexa-cn/kimi-k3' });

  // A missing `modelId` clears the choice.
  expect((await call('work:setImageAgentModel', {})).code).toBe(0);
  expect((await call('work:getImageAgentModel')).data).toEqual({ modelId: null });

  await call('work:setImageRoutingEnabled', { enabled: false });
  // The failed choice, the clearing and the routing switch each sync once.
  expect(server.syncImageAgentModelConfig).toHaveBeenCalledTimes(3);
});

// A stored key stays with its scheme, host and port. Only the path may change without losing it;
// after any other move a key has to come with the new address.
test.each([
  ['https://example.com/v2', undefined, 'first'],
  ['https://example.com:8443/v1', undefined, null],
  ['http://example.com/v1', undefined, null],
  ['https://other.example/v1', undefined, null],
  ['https://other.example/v1', 'second', 'second'],
])("after a move to %s with the key %s, an endpoint's key is %s", async (baseUrl, apiKey, stored) => {
  const { call, secrets } = testHost();
  const save = (config: EndpointConfig) => call('work:setOpenAICompatibleConfig', { config });
  await save({ enabled: false, baseUrl: 'https://example.com/v1', apiKey: 'first' });
  await save({ enabled: true, baseUrl, apiKey });
  expect(secrets.getApiKey('openai-compatible')).toBe(stored);
});

test('an endpoint without a key reports none and stays selectable, and a short key is masked whole', async () => {
  const { call } = testHost();
  const status = async () => (await call('work:getApiKeyStatus', { provider: 'ollama' })).data;
  await call('work:setOllamaConfig', { config: { apiKey: '12345678' } });
  // Eight characters are too few for the usual mask, whose first and last four would show the
  // entire key.
  expect(await status()).toEqual({ exists: true, maskedKey: '****...****' });
  await call('work:deleteApiKey', { provider: 'ollama' });
  // `keyless` is what lets the selection below pass, although without any Ollama settings the same
  // model is refused.
  expect(await status()).toEqual({ exists: false, maskedKey: null, keyless: true });
  expect((await call('work:setSelectedModel', { model: selection('ollama/small') })).code).toBe(0);
});

test.each([
  ['anthropic', ['text', 'image']],
  ['deepseek', ['text']],
])('the selected model of %s takes %j', (vendor, input) => {
  // Both rows use the same model id, so the difference in input comes from the vendor.
  const { secrets, settings, injector } = testHost();
  secrets.setApiKey(vendor, 'key');
  settings.saveSelectedModel(selection(`${vendor}/any`));
  expect(injector.buildConfig()?.provider).toMatchObject({ [vendor]: { models: { any: { modalities: { input } } } } });
});
