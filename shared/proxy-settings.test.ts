import { expect, test } from 'vitest';
import { proxySettingsOf } from './proxy-settings.ts';

test.each([
  [{ http_proxy: '127.0.0.1:8080' }, 'http://127.0.0.1:8080', []],
  [{ http_proxy: '', HTTP_PROXY: 'user:secret@proxy:3128' }, 'http://user:secret@proxy:3128', []],
  [{ http_proxy: 'socks5h://proxy:1080' }, 'socks5://proxy:1080', []],
  [{ http_proxy: 'http://proxy', NO_PROXY: 'a.example, *' }, '', []],
  [{ http_proxy: 'ftp://proxy', https_proxy: 'not an address' }, '', ['http_proxy', 'https_proxy']],
])('%j gives the proxy %j and ignores %j', (variables, httpProxy, ignored) => {
  const unusable: string[] = [];
  expect(proxySettingsOf(variables, (name) => unusable.push(name))).toMatchObject({ httpProxy, httpsProxy: '' });
  expect(unusable).toEqual(ignored);
});
