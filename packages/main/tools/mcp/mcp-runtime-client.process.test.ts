/*
 * Runs inspectMcpServer and callMcpServerTool against real child processes and a real HTTP server,
 * so that exits, timeouts and refusals are genuine. Local entries start a fixture program or an
 * inline Node script that serves pages of tools, and a remote server closes when its test
 * finishes. One test goes through the host's actions instead, to see which folder and environment
 * they choose. Failures are compared by text, because the client replaces the underlying error
 * with a message for the user.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { until } from '@velmor/shared/testing/until';
import { expect, it, onTestFinished } from 'vitest';
import {
  livingProcesses,
  localEntry,
  notedProcesses,
  RemoteMcpServer,
} from '../../../../platform/agent-server/testing/mcp-fixtures.ts';
import { testFolder } from '../../core/testing/test-folder.ts';
import { callMcpServerTool, inspectMcpServer } from './mcp-runtime-client.ts';
import { mcpTestHost } from './testing/mcp-test-host.ts';

/** Room for a loaded machine. */
const PATIENT = { timeoutMs: 100_000 };

const pidFile = () => join(testFolder(), 'pids');

/** A local server whose page of tools is the value of this expression of `cursor`. */
function pagingEntry(page: string) {
  // Reads one JSON message per line. A notification has no id and must get no answer. `page` is
  // code, evaluated anew for each request after the handshake, so it can build on the cursor just
  // received.
  const script = `require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method, params: { protocolVersion, cursor } = {} } = JSON.parse(line);
    const hello = { protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'pager', version: '2' } };
    const result = method === 'initialize' ? hello : ${page};
    if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, result }));
  })`;
  // The transport checks arguments as lines, so the script is joined into one. Its statements end
  // in semicolons, which keeps the joined text valid.
  return { type: 'local', command: [process.execPath, '-e', script.replaceAll('\n', '')] };
}

async function remoteServer() {
  const remote = await RemoteMcpServer.start();
  onTestFinished(() => remote.close());
  return remote;
}

it('gives a local server the secrets that its entry names and no others', async () => {
  // PLAIN reaches the server by default, and the entry asks for input A as KEY. The other two
  // variables share one value, so a single search of the answer finds a leak of either.
  const zarnEnv = { VELMOR_MCP_INPUT_A: 'mine', VELMOR_MCP_INPUT_B: 'secret', PLEXA_API_KEY: 'secret', PLAIN: 'plain' };
  const entry = { ...localEntry(pidFile(), '--{env:PLAIN}'), environment: { KEY: '{env:VELMOR_MCP_INPUT_A}' } };
  const cwd = testFolder();
  const seen = await callMcpServerTool('a', entry, 'look', {}, { ...PATIENT, cwd, zarnEnv });
  expect(seen).toMatchObject({ folder: cwd, words: ['--plain'], environment: { KEY: 'mine', PLAIN: 'plain' } });
  expect(JSON.stringify(seen)).not.toContain('"secret"');
});

it('tests an entry of the user in the home folder, and one of the app where the app works', async () => {
  const { call, environment } = mcpTestHost({ XDG_CONFIG_HOME: '/isolated' });
  const look = async (name: string) => {
    await call('mcp:installGlobal', { name, config: localEntry(pidFile()) });
    const { data } = await call('mcp:callGlobalTool', { name, tool: 'look' });
    const { folder, environment: seen } = data as { folder: string; environment: Record<string, string> };
    return [folder, seen.HOME, seen.XDG_CONFIG_HOME];
  };
  const { HOME, XDG_CONFIG_HOME } = environment.buildZarnCliEnv();
  expect(await look('notes')).toEqual([homedir(), homedir(), undefined]);
  expect(await look('velmor-board')).toEqual([process.cwd(), HOME, XDG_CONFIG_HOME]);
});

// 'a b' fails the name pattern before anything starts. VELMOR_FEISHU_APP_ID has a value below, so
// its row shows that an entry may not refer to it. `1-x` is not replaced as a reference, and the
// check for leftovers reports the key A instead.
it.each([
  ['refuse', {}, 'MCP 工具返回失败，请检查参数和账号权限'],
  ['grow', {}, 'MCP 结果为空或超过 64000 字符'],
  ['die', {}, 'MCP 连接失败，请检查配置或授权状态'],
  ['a b', {}, 'MCP 工具名称不合法'],
  ['look', { enabled: false }, '此 MCP 已停用'],
  ['look', { command: ['/no/such/program'] }, 'MCP 连接失败，请检查配置或授权状态'],
  ['look', { environment: { A: '{env:VELMOR_FEISHU_APP_ID}' } }, 'MCP 环境变量缺失：VELMOR_FEISHU_APP_ID'],
  ['look', { environment: { A: '{env:NOT_SET}' } }, 'MCP 环境变量缺失：NOT_SET'],
  ['look', { environment: { A: '{env:1-x}' } }, 'MCP 环境变量缺失：A'],
])('describes the failure of %s with %j', async (tool, changes, text) => {
  const options = { ...PATIENT, zarnEnv: { VELMOR_FEISHU_APP_ID: 'cli_a1' } };
  await expect(callMcpServerTool('a', { ...localEntry(pidFile()), ...changes }, tool, {}, options)).rejects.toThrow(
    text,
  );
});

it('stops waiting for a server that never answers', async () => {
  // Reading stdin keeps the process alive. Without it Node would exit at once, and the failure
  // would be a lost connection.
  const silent = { type: 'local', command: [process.execPath, '-e', 'process.stdin.resume()'] };
  await expect(inspectMcpServer('a', silent, { timeoutMs: 200 })).rejects.toThrow('MCP 连接超时，请检查服务后重试');
});

it('ends a cancelled server together with its descendants', async () => {
  const pids = pidFile();
  const cancel = new AbortController();
  const call = callMcpServerTool('a', localEntry(pids, 'stubborn'), 'hang', {}, { ...PATIENT, signal: cancel.signal });
  // An earlier abort could come before the descendant exists.
  await until('both processes', () => notedProcesses(pids).length === 2);
  cancel.abort();
  await expect(call).rejects.toThrow('已取消 MCP 连接');
  // After an abort the client rejects without waiting for the transport to close, so the processes
  // may outlive the call briefly.
  await until('their end', () => livingProcesses(pids).length === 0);
});

// A repeated cursor is noticed on the second page, which gives 2 tools. A cursor that keeps
// growing stops after 16 pages of one tool. Pages of 70 give 70, then 140, then only the 60 that
// still fit into 200.
it.each([
  ['the same cursor', "{ tools: [{ description: 'x'.repeat(3000) }], nextCursor: 'same' }", 2],
  ['endless pages', "{ tools: [{ description: 'x'.repeat(3000) }], nextCursor: cursor + '+' }", 16],
  ['too many tools', "{ tools: Array(70).fill({ description: 'x'.repeat(3000) }), nextCursor: cursor + '+' }", 200],
])('bounds the listing of a server with %s', async (_, page, toolCount) => {
  const inspection = await inspectMcpServer('a', pagingEntry(page), PATIENT);
  expect(inspection).toMatchObject({ toolCount, serverInfo: { name: 'pager', version: '2' } });
  expect(inspection.tools[0]).toEqual({ name: 'unknown', description: 'x'.repeat(2000) });
});

it.each(['/mcp', '/sse'])(
  'reaches a remote server at %s, and distinguishes a wrong key from a missing sign-in',
  async (path) => {
    const remote = await remoteServer();
    remote.wantedToken = 'right';
    const keyed = remote.entry(path, { headers: { Authorization: 'Bearer {env:TOKEN}' } });
    const call = (entry: typeof keyed, TOKEN: string) =>
      callMcpServerTool('a', entry, 'whoami', {}, { ...PATIENT, zarnEnv: { TOKEN, XDG_DATA_HOME: testFolder() } });

    expect(await call(keyed, 'right')).toBe('Bearer right');
    await expect(call(keyed, 'wrong')).rejects.toThrow('MCP 凭据无效，请检查 API Key 或 Token');
    await expect(call(remote.entry(path), '')).rejects.toThrow('此 MCP 需要授权或授权已失效，请先连接账号');
  },
);

it('follows no redirect', async () => {
  const remote = await remoteServer();
  await expect(inspectMcpServer('a', remote.entry('/moved', { oauth: false }), PATIENT)).rejects.toThrow(
    'MCP 连接失败',
  );
  // A single request shows that the target was not contacted, and that the failure did not set off
  // the SSE attempt, which needs a 404 or 405.
  expect(remote.requests.map(({ path }) => path)).toEqual(['/moved']);
});
