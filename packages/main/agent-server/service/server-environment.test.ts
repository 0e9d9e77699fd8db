/*
 * Sets variables on the test's own process, builds the server's environment from them, and checks
 * what arrives there. No variable sources are added, so the results come from the base environment
 * alone.
 */
import { proxySettingsOf } from '@velmor/shared/proxy-settings';
import { expect, it, onTestFinished, vi } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { ServerEnvironment } from './server-environment.ts';

it.each([
  [{ http_proxy: 'proxy:3128', HTTPS_PROXY: 'http://proxy:3129', no_proxy: 'intranet.example' }],
  [{ http_proxy: 'proxy:3128', NO_PROXY: '*' }],
  [{}],
])('gives the agent server the proxy that the host uses: %j', async (given) => {
  const env = await serverEnvironment(given);

  // Read from `process.env`, not from `given`, so a proxy set on the machine that runs the test is
  // expected too.
  const { httpProxy, httpsProxy, noProxy } = proxySettingsOf(process.env, () => {});
  expect(proxySettingsOf(env, () => {})).toMatchObject({ httpProxy, httpsProxy });
  // Without a proxy, `networkVariables` adds no exceptions, so there is nothing to compare.
  if (httpProxy) expect(env.no_proxy).toBe(noProxy);
});

it('gives the agent server and its commands the certificate authorities that the user has named', async () => {
  const file = '/etc/company/authorities.pem';
  const named = { NODE_EXTRA_CA_CERTS: file, REQUESTS_CA_BUNDLE: file, GIT_SSL_CAINFO: file };
  expect(await serverEnvironment(named)).toMatchObject(named);
});

/**
 * The stubs must be set before the build, which reads `process.env`, and they last until the test
 * ends.
 */
async function serverEnvironment(given: Record<string, string>) {
  for (const [name, value] of Object.entries(given)) vi.stubEnv(name, value);
  onTestFinished(() => void vi.unstubAllEnvs());
  const folder = testFolder();
  return new ServerEnvironment({ userData: folder, home: folder }).buildBaseEnv();
}
