import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, readdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { until } from '@velmor/shared/testing/until';
import { expect, it, onTestFinished, vi } from 'vitest';
import { readJson, writeFiles } from '../../agent-config/testing/test-host.ts';
import { testFolder } from '../../core/testing/test-folder.ts';
import { replaceGlobalMcpEntry } from '../mcp/agent-config-file.ts';
import { mcpTestHost } from '../mcp/testing/mcp-test-host.ts';
import { runCliProcess } from './cli-process.ts';
import { findAuthorizationUrl, whoamiShowsLogin } from './feishu-cli.ts';
import { installFeishuStandIn } from './testing/install-stand-in.ts';

const name = 'feishu-lark-cli';
const credentials = { appId: 'cli_a1', appSecret: 'hunter2' };

/** A host whose search path holds only this Node.js and an npm that copies the stand-in into place. */
async function setUp({ node = '', npm = 'fs.cpSync(source, ".", { recursive: true })' } = {}) {
  const host = mcpTestHost({ PLEXA_API_KEY: 'router-key' });
  const { home, configDir, environment, call } = host;
  const source = join(home, 'published');
  installFeishuStandIn(source);
  const bin = writeFiles(join(home, 'bin'), {
    npm: `#!/usr/bin/env node
      const fs = require('fs'), args = process.argv.slice(2), source = ${JSON.stringify(source)};
      fs.writeFileSync('npm.json', JSON.stringify({ args, env: process.env })); ${npm}`,
  });
  chmodSync(join(bin, 'npm'), 0o755);
  // A given node only echoes that text. Otherwise the link leads to the Node.js that runs the
  // tests, which the npm script finds through the same PATH.
  if (node) writeFileSync(join(bin, 'node'), `#!/bin/sh\necho ${node}`, { mode: 0o755 });
  else symlinkSync(process.execPath, join(bin, 'node'));
  // Bound before the spy replaces the method, or the mock would call itself without end. Since it
  // still runs the real method, credentials saved later show up too.
  const runtimeEnv = environment.buildMcpRuntimeEnv.bind(environment);
  vi.spyOn(environment, 'buildMcpRuntimeEnv').mockImplementation(() => ({ ...runtimeEnv(), PATH: bin }));
  await call('mcp:installGlobal', { name, config: { type: 'local', command: ['lark-mcp'], enabled: true } });

  const folder = join(configDir, 'mcp-cli', name);
  // 0.4.0 is not the pinned 0.5.1, so the CLI counts as not installed. Where npm copies nothing,
  // this old package stays and the check after the install fails.
  const scripts = installFeishuStandIn(folder, '0.4.0');
  const loginAddress = () => until('the login', async () => (await call('mcp:cliState')).data?.authorizationUrl);
  const authorization = async () => (await call('mcp:listGlobal')).data?.[0]?.authorization;
  return { ...host, folder, scripts, loginAddress, authorization };
}

it('installs, asks for the application, logs in, verifies, and undoes all of it on removal', async () => {
  const { call, folder, scripts, environment, globalEntries, loginAddress, authorization } = await setUp();
  expect((await call('mcp:connectCli', { name })).data?.phase).toBe('needs-credentials');
  expect([globalEntries()[name].enabled, await authorization()]).toEqual([false, 'needs-auth']);
  const npm = readJson(folder, 'npm.json');
  expect([npm.args[0], npm.args.at(-1)]).toEqual(['install', '@larksuiteoapi/lark-mcp@0.5.1']);
  const realNpm = (...question: string[]) => {
    const env = { PATH: process.env.PATH, HOME: homedir() };
    return execFileSync('npm', [...question, ...npm.args.slice(1, -1)], { cwd: folder, env, encoding: 'utf8' }).trim();
  };
  // Holds because install creates node_modules first; otherwise npm would look for a prefix in the
  // folders above.
  expect(realNpm('prefix')).toBe(folder);
  // Such as the certificates of the user's company.
  expect(realNpm('config', 'get', 'globalconfig')).not.toContain(folder);
  expect(npm.env).not.toHaveProperty('PLEXA_API_KEY');
  // Its settings, such as another registry, are in the user's own home folder.
  expect(npm.env.HOME).toBe(homedir());

  const connecting = call('mcp:connectCli', { name, credentials });
  expect(await loginAddress()).toBe('http://localhost:3000/authorize?client_id=cli_a1');
  writeFileSync(join(scripts, 'login'), '');
  expect((await connecting).data).toEqual({
    phase: 'connected',
    message: '已连接，可以在输入框中使用飞书',
    toolCount: 1,
  });
  expect([globalEntries()[name].enabled, await authorization()]).toEqual([true, 'authorized']);
  // The entry holds only placeholders, so the answer proves that they were filled in for the
  // server: "hunter2" has 7 characters.
  expect((await call('mcp:callGlobalTool', { name, tool: 'me' })).data).toBe('cli_a1 with a secret of 7 characters');

  expect((await call('mcp:removeGlobal', { name })).code).toBe(0);
  expect([globalEntries(), environment.storedCredentials(), existsSync(join(scripts, 'login'))]).toEqual([
    {},
    {},
    false,
  ]);
});

it('uses the Node.js of a version manager, whose one program goes by the name under which it is started', async () => {
  const { call, home, globalEntries } = await setUp();
  const [bin, versions] = [join(home, 'bin'), join(home, 'versions')];
  renameSync(bin, versions);
  // The manager takes its name from $0, so resolving the link would make it run as "manager".
  // Under another home folder than the user's it prints "manager 2.1", which findNode cannot read
  // as a version.
  const manager = `#!/bin/sh\nname=\${0##*/}\n[ "$HOME" = '${homedir()}' ] && exec "${versions}/$name" "$@"\necho 'manager 2.1'`;
  chmodSync(join(writeFiles(bin, { manager }), 'manager'), 0o755);
  for (const name of ['node', 'npm']) symlinkSync('manager', join(bin, name));
  expect((await call('mcp:connectCli', { name })).data?.phase).toBe('needs-credentials');
  expect(globalEntries()[name].command[0]).toBe(process.execPath);
});

it('is removed with its secret even when its login cannot be ended, and says so', async () => {
  const { call, scripts, globalEntries, environment } = await setUp();
  writeFiles(scripts, { login: '', locked: '' });
  expect((await call('mcp:connectCli', { name, credentials })).code).toBe(0);
  expect((await call('mcp:disconnectCli', { name })).code).toBe(-1);
  // Disconnecting stops at the failed logout and keeps the credentials, so it can be tried again;
  // removal goes on and forgets them.
  expect(environment.storedCredentials()).not.toEqual({});
  expect(await call('mcp:removeGlobal', { name })).toMatchObject({
    code: 0,
    data: { loginLeft: expect.stringContaining('CLI 执行失败') },
  });
  expect([globalEntries(), environment.storedCredentials()]).toEqual([{}, {}]);
});

it.each([
  ['unix:path=/run/user/1/bus', 'connected'],
  [undefined, 'failed'],
])("looks for a login in the system's keyring as its sessions will: %s", async (bus, phase) => {
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', bus);
  vi.stubEnv('XDG_RUNTIME_DIR', undefined);
  onTestFinished(() => void vi.unstubAllEnvs());
  const { call, scripts } = await setUp();
  writeFiles(scripts, { login: '', keyring: '' });
  expect((await call('mcp:connectCli', { name, credentials })).data?.phase).toBe(phase);
});

it('can be removed after an update of Node.js has deleted the program of its entry', async () => {
  const { call, configDir, scripts, globalEntries } = await setUp();
  writeFiles(scripts, { login: '' });
  expect((await call('mcp:connectCli', { name, credentials })).code).toBe(0);
  const [, ...args] = globalEntries()[name].command;
  // Only the program's path changes: signing out finds it missing and searches PATH for Node.js
  // instead, so the logout still runs.
  replaceGlobalMcpEntry(configDir, name, { ...globalEntries()[name], command: ['/gone/node', ...args] });
  expect((await call('mcp:removeGlobal', { name })).msg).toBe('ok');
  expect([globalEntries(), existsSync(join(scripts, 'login'))]).toEqual([{}, false]);
});

it('guards its entry while it connects, and ends on a cancel', async () => {
  const { call, loginAddress } = await setUp();
  const connecting = call('mcp:connectCli', { name, credentials });
  // Waits until the run has reached the login, where it stays, so the four calls below surely meet
  // it.
  await loginAddress();
  const others = [
    await call('mcp:connectCli', { name }),
    await call('mcp:disconnectCli', { name }),
    await call('mcp:removeGlobal', { name }),
    await call('mcp:installGlobal', { name, config: { type: 'local', command: ['x'] } }),
  ];
  expect(others.map(({ code }) => code)).toEqual([409, 409, -1, -1]);
  await call('mcp:cancelCli');
  expect(await connecting).toMatchObject({ code: 499, noError: true, data: { phase: 'cancelled' } });
});

// Each row breaks one step. A thrown "libsecret" prints no npm code, so the text about credential
// storage applies. "code ENOTFOUND" is such a code and is quoted in the message. With code 1, the
// path ending in keytar is tested first and gives a message of its own. The last row gets as far
// as the listing of tools.
it.each([
  [{ node: 'v18.20.0' }, credentials, '需要 Node.js 20 或以上版本，请升级后重试'],
  [{ npm: '' }, credentials, 'CLI 安装不完整，请重试'],
  [
    { npm: 'throw new Error("libsecret")' },
    credentials,
    'CLI 无法访问本机凭证存储，请检查钥匙串权限（Linux 需要 libsecret）后重试',
  ],
  [
    { npm: 'console.error("npm error code ENOTFOUND\\nnpm error errno ENOTFOUND"); process.exit(1)' },
    credentials,
    'CLI 安装失败（npm 错误 ENOTFOUND），请检查网络、磁盘空间和 npm 设置后重试',
  ],
  [
    {
      npm: 'console.error("npm error code 1\\nnpm error path /x/node_modules/keytar\\nnpm error ENOTFOUND github.com"); process.exit(1)',
    },
    credentials,
    expect.stringContaining('无法从 github.com 下载组件 keytar'),
  ],
  [{}, { ...credentials, appId: 'cli_' }, '请填写有效的飞书 App ID 和 App Secret'],
  [{}, credentials, '飞书 MCP 未返回可用工具，请检查应用权限'],
])('leaves the entry off after a failure with %j', async (programs, given, message) => {
  const { call, scripts, globalEntries } = await setUp(programs);
  // With "login" present no browser step is needed; "no-tools" matters only to a row that gets as
  // far as the server.
  writeFiles(scripts, { login: '', 'no-tools': '' });
  expect(await call('mcp:connectCli', { name, credentials: given })).toMatchObject({ code: -1, data: { message } });
  expect(globalEntries()[name].enabled).toBe(false);
});

it('installs anew after npm was killed halfway, and not again once it has finished', async () => {
  // The first run copies the whole package before it kills itself, so name, version and script
  // look right; just the ".installing" mark shows that npm did not finish.
  const npm = `const first = !fs.existsSync('runs');
    fs.appendFileSync('runs', '+');
    fs.cpSync(source, '.', { recursive: true });
    if (first) { fs.mkdirSync('node_modules/half-unpacked'); process.kill(process.pid, 'SIGKILL'); }`;
  const { call, folder } = await setUp({ npm });
  const connect = async () => (await call('mcp:connectCli', { name })).data?.phase;
  expect([await connect(), await connect(), await connect()]).toEqual([
    'failed',
    'needs-credentials',
    'needs-credentials',
  ]);
  expect(readFileSync(join(folder, 'runs'), 'utf8')).toBe('++');
  // The leftover folder is gone because node_modules is deleted before a repeated install.
  expect(readdirSync(join(folder, 'node_modules'))).toEqual(['@larksuiteoapi']);
});

it('removes a remote entry that only has the name of the CLI', async () => {
  const { call, globalEntries } = mcpTestHost();
  await call('mcp:installGlobal', { name, config: { type: 'remote', url: 'https://example.com/mcp' } });
  expect([(await call('mcp:removeGlobal', { name })).code, globalEntries()]).toEqual([0, {}]);
});

it('kills a program at its time limit, and does not wait for a child that keeps its output open', async () => {
  const options = { cwd: testFolder(), env: { PATH: process.env.PATH ?? '' } };
  await expect(runCliProcess('sh', ['-c', 'sleep 600'], { ...options, timeoutMs: 50 })).rejects.toThrow('操作超时');
  // The shell prints the number of its background child and exits, while that child still holds
  // the output pipe.
  const child = Number(await runCliProcess('sh', ['-c', 'sleep 600 & echo $!'], options));
  // Throws if the process is gone, so true shows that it outlived the call; the signal also ends
  // it.
  expect(process.kill(child)).toBe(true);
});

it('accepts only the valid login of its own application', () => {
  // The first id is the beginning of the second, so a match by prefix would give cli_a the valid
  // login of cli_ab.
  const output = '📱 App ID: cli_a\nAccessToken Expired: true\n📱 App ID: cli_ab\nAccessToken Expired: false';
  expect(['cli_a', 'cli_ab'].map((appId) => whoamiShowsLogin(output, appId))).toEqual([false, true]);
});

it.each([
  ['https://accounts.feishu.cn/open-apis/authen/v1/authorize?a=1', true],
  ['https://accounts.feishu.cn.example.com/authen/', false],
  ['https://me@accounts.feishu.cn/authen/', false],
  ['http://localhost:3001/authorize', false],
])('offers %s as the login link: %s', (address, offered) => {
  // The quotes end the match, so the address comes out bare. The empty environment keeps the
  // default host list, whatever the machine has set.
  expect(findAuthorizationUrl(`Open "${address}" now`, {})).toBe(offered ? address : undefined);
});
