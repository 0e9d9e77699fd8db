/*
 * Drives the catalog through a real test host against one running cloud that every test in the
 * file shares. A test first plants a cache file or prepares the cloud's answer to the model list,
 * then triggers a read, a refresh or a start, and looks at the keys, the file or the log. Each
 * test builds its own host, but the cloud carries over, so a prepared answer has to be awaited
 * before the refresh that should meet it.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { RunningCloud } from '../../../../platform/cloud/testing/running-cloud.ts';
import { until } from '../../../../shared/testing/until.ts';
import { readJson, readText, testHost, writeFiles } from '../testing/test-host.ts';

const CACHE = 'plexa-models.cn.json';
const HOUR_MS = 3_600_000;
/**
 * Listed in the key order of the fallback models, because the array comparisons below also check
 * order.
 */
const BUILT_IN = ['deepseek-v4-flash', 'glm-5.3-flash', 'glm-5.3', 'kimi-k3'];

let cloud: RunningCloud;
beforeAll(async () => {
  cloud = await RunningCloud.start();
});
afterAll(() => cloud.stop());

const nextList = (fault: object) => cloud.control('POST', 'fault', { path: '/v1/models', body: null, ...fault });
/**
 * Counts as current by default: the time is now and the version equals the host's default, so a
 * test overrides only what should make it stale.
 */
const cacheOf = (more: object = {}) => ({
  models: { old: { id: 'anthropic/claude-sonnet-old', name: 'Old' } },
  updatedAt: Date.now(),
  appVersion: '2.0.0',
  ...more,
});

function hostWith(cache?: unknown, version?: string) {
  const host = testHost({ cloud: cloud.origin, version });
  if (cache) writeFiles(host.userDataFolder, { [CACHE]: cache });
  return { ...host, keys: () => Object.keys(host.catalog.readPlexaCatalog('cn')) };
}

test.each([undefined, '{ damaged', { models: [] }, { models: {} }])(
  'with the cache %j the built-in models serve',
  (cache) => {
    const { keys, providers } = hostWith(cache);
    expect([keys(), providers.getDefaultModel()?.model]).toEqual([BUILT_IN, 'plexa-cn/deepseek-v4-flash']);
  },
);

// Null and the numeric id are dropped, "b/z" loses its key to "a/z", and "a/slow" does not stream,
// which leaves two. "constructor" is there because a lookup on a plain object would find the
// inherited member and take it for a duplicate.
test('a refresh keeps the streaming models in their order, the first of each key, and reports the change', async () => {
  const { catalog, keys, call, providers } = hostWith();
  const refreshed = vi.fn();
  catalog.plexaCatalogEvents.on('refreshed', refreshed);
  const data = [
    { id: 'a/z' },
    null,
    { id: 7 },
    { id: 'b/z' },
    { id: 'a/slow', is_stream: false },
    { id: 'constructor' },
  ];
  await nextList({ status: 200, body: { data } });

  const answer = (await call('work:refreshPlexaModels', { region: 'cn' })).data;
  expect([answer?.count, keys(), catalog.readPlexaCatalog('cn').z?.id]).toEqual([2, ['z', 'constructor'], 'a/z']);
  expect((await call('work:getAvailableProviders')).data?.plexaCache).toEqual({ cn: answer?.updatedAt });
  expect(providers.getDefaultModel()?.model).toBe('plexa-cn/z');
  expect(refreshed.mock.calls).toEqual([[{ region: 'cn' }]]);
});

// Each of these errors is thrown before the cache is written, so the old entry must survive.
test.each([
  [{ status: 503 }, 'HTTP 503 Service Unavailable'],
  [{ status: 200, body: { data: {} } }, 'invalid response shape'],
  [{ status: 200, body: '<html>Hotel network</html>' }, 'invalid response shape'],
  [{ status: 200, body: { data: [{ id: 'a/b', is_stream: false }] } }, 'empty model list'],
])('the answer %j does not change the cache', async (fault, msg) => {
  const { call, keys } = hostWith(cacheOf());
  await nextList(fault);
  expect(await call('work:refreshPlexaModels', { region: 'cn' })).toEqual({ code: 500, data: null, msg });
  expect(keys()).toEqual(['old']);
});

test('a cache of an early version learns what its models take in', () => {
  const { catalog, userDataFolder } = hostWith(cacheOf({ appVersion: '1.4.9-beta' }));
  // The read itself rewrites the file: 1.4.9 is below both 1.5.1 and the host's 2.0.0. The added
  // modalities follow from the "anthropic/claude-sonnet-" id.
  catalog.readPlexaCatalog('cn');
  expect(readJson(userDataFolder, CACHE)).toMatchObject({
    appVersion: '2.0.0',
    models: { old: { attachment: true, modalities: { input: ['text', 'image', 'pdf'] } } },
  });
});

test('a program with a low version does not keep its own cache young by reading it', () => {
  // 0.1.0 is below 1.5.1 but not below itself, so the read must leave the file exactly as it was,
  // old time included.
  const cache = JSON.stringify(cacheOf({ appVersion: '0.1.0', updatedAt: 1 }));
  const { keys, userDataFolder } = hostWith(cache, '0.1.0');
  keys();
  expect(readText(userDataFolder, CACHE)).toBe(cache);
});

// Version parts compare as numbers, so 10.0 is above 2.0.0. A time that is not a number counts as
// 0, far beyond the 24 hours.
test.each([
  ['current', { updatedAt: Date.now() - 23 * HOUR_MS, appVersion: '10.0' }, ['old']],
  ['25 hours old', { updatedAt: Date.now() - 25 * HOUR_MS }, BUILT_IN],
  ['without a time', { updatedAt: 'never' }, BUILT_IN],
  ['of an older version', { appVersion: '1.10.0' }, BUILT_IN],
])('the start finds a cache that is %s', async (_, cache, after) => {
  const { catalog, keys } = hostWith(cacheOf(cache));
  // The deadline exceeds the 15-second fetch timeout, so the refresh settles first and the result
  // does not depend on timing.
  await catalog.refreshModelsOnStartup(100_000);
  expect(keys()).toEqual(after);
});

test.each([
  ['a stale cache, beyond the deadline', cacheOf({ updatedAt: 1 }), 1, 1],
  ['no cache, at all', undefined, 60_000, null],
])('the start does not wait with %s; the list arrives later', async (_, cache, deadline, updatedAt) => {
  const { catalog } = hostWith(cache);
  await nextList({ delayMs: 300 });
  await catalog.refreshModelsOnStartup(deadline);
  expect(catalog.getPlexaCatalogUpdatedAt('cn')).toBe(updatedAt);
  // Missing the deadline does not cancel the refresh, which still writes the cache afterwards.
  await until('the new cache', () => catalog.getPlexaCatalogUpdatedAt('cn') !== updatedAt);
});

test('the program starts without a network', async () => {
  const { catalog, userDataFolder, log } = testHost();
  writeFiles(userDataFolder, { [CACHE]: cacheOf({ updatedAt: 1 }) });
  await catalog.refreshModelsOnStartup(100_000);
  expect(log.text).toContain('local cache; interface refresh failed');
});
