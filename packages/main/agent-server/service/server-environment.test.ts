import { proxySettingsOf } from '@velmor/shared/proxy-settings';
import { expect, it, onTestFinished, vi } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { ServerEnvironment } from './server-environment.ts';

it.each([
  [{ http_proxy: 'proxy:3128', HTTPS_PROXY: 'http://proxy:3129', no_proxy: 'intranet.example' }],
  [{ http_proxy: 'proxy:3128', NO_PROXY: '*' }],
  [{}],
])('gives the agent server the proxy that the host uses: %j', async (given) => {
  for (const [name, value] of Object.entries(given)) vi.stubEnv(name, value);
  onTestFinished(() => void vi.unstubAllEnvs());
  const folder = testFolder();

  const env = await new ServerEnvironment({ userData: folder, home: folder }).buildBaseEnv();

  const { httpProxy, httpsProxy, noProxy } = proxySettingsOf(process.env, () => {});
  expect(proxySettingsOf(env, () => {})).toMatchObject({ httpProxy, httpsProxy });
  if (httpProxy) expect(env.no_proxy).toBe(noProxy);
});
