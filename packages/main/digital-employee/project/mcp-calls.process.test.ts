/*
 * Runs callMcpTool and runMcpJob through the real exchange and MCP library, against child
 * processes and HTTP servers that the tests start. Cases about calls mostly use the tool `answer`,
 * which returns the parameters it is given, so a table row holds both what the server says and how
 * it must be read. Cases about jobs steer the server with `length` and `end`. The server keeps its
 * count in the project folder, so separate connections to one folder meet the same job. Hooks undo
 * the local servers, stubbed variables and faked clock when a test finishes.
 */
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import type { McpConnection } from '@velmor/shared/digital-employee/project-config';
import { beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest';
import { RemoteMcpServer } from '../../../../platform/agent-server/testing/mcp-fixtures.ts';
import { testFolder } from '../../core/testing/test-folder.ts';
import { serveTools } from '../testing/serve-tools.ts';
import { McpJobOutcomeUnknown, type McpJobResult, runMcpJob } from './mcp-job.ts';
import { callMcpTool } from './mcp-tool-call.ts';
import { projectServer } from './testing/project-mcp-server.mjs';

/**
 * McpCallFailure has this message whatever its kind, so comparing it cannot tell a lost call from
 * a refused one.
 */
const FAILED = 'MCP 连接或调用失败，请检查连接、授权和工具配置';
const PROGRAM = join(import.meta.dirname, 'testing/project-mcp-server.mjs');
const local = { type: 'local' as const, command: [process.execPath, PROGRAM] };
/**
 * Each argument becomes a text part of its own. The reader joins parts with a line break before
 * parsing, so '{"a":' and '1}' make one JSON object.
 */
const text = (...texts: string[]) => ({ content: texts.map((each) => ({ type: 'text', text: each })) });

/** Serves the project's tools without a process of its own, which makes many calls quick. */
function remoteProject(folder = testFolder()): Promise<McpConnection> {
  // Each request gets a fresh server and transport, so nothing is remembered in memory between two
  // requests. What must last, such as a job, is in the folder.
  return serve(async (request, response) => {
    // The client library tries to open an event stream with GET, and takes 405 to mean that the
    // server offers none.
    if (request.method !== 'POST') return response.writeHead(405).end();
    const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined });
    await projectServer(folder).connect(transport);
    return transport.handleRequest(request, response);
  });
}

async function serve(answer: RequestListener): Promise<McpConnection> {
  const server = createServer(answer);
  // Port 0 lets the system choose a free port, which can be read from the address only once the
  // server is listening.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  // `close` alone stops new connections but leaves busy ones open, so these are ended as well.
  onTestFinished(() => void server.close().closeAllConnections());
  return { type: 'remote', url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/` };
}

async function keyedServer(path: string) {
  const server = await RemoteMcpServer.start();
  onTestFinished(() => server.close());
  const headers = { Authorization: 'Bearer {env:VELMOR_TEST_TOKEN}' };
  // `satisfies` keeps the narrow type, so that tests can read `connection.url` without first
  // ruling out a local connection.
  return { server, connection: { type: 'remote', url: server.origin + path, headers } satisfies McpConnection };
}

function setVariable(value: string): void {
  vi.stubEnv('VELMOR_TEST_TOKEN', value);
  // This removes all stubs of the test, including those set by calling `vi.stubEnv` directly.
  onTestFinished(() => void vi.unstubAllEnvs());
}

// It takes a while, which belongs to no time limit below.
beforeAll(() => import('./mcp-exchange.ts'));

describe('a tool call', () => {
  // In the last row the text is no JSON, so the case passes only if structured content is
  // preferred to text.
  test.each([
    [{ ...text('{"a":', '1}'), structuredContent: undefined }, { a: 1 }],
    [text('null'), null],
    [{ ...text('ignored'), structuredContent: { b: [2] } }, { b: [2] }],
  ])('reads %j', async (result, expected) => {
    expect(await callMcpTool({ connection: await remoteProject(), tool: 'answer' }, result)).toEqual(expected);
  });

  // The limit is on characters: 64,001 is one too many, and the structured value serialises to
  // 64,008 with its key and punctuation. The row with "secret" expects a fixed message, without
  // the server's text.
  test.each<[string, object, string]>([
    ['answer', text(), 'MCP 结果为空或超过 64000 字符'],
    ['answer', text('x'.repeat(64_001)), 'MCP 结果为空或超过 64000 字符'],
    ['answer', text('fine'), 'MCP 结果必须是 JSON 对象或 null'],
    ['answer', { structuredContent: { a: 'x'.repeat(64_000) } }, 'MCP 结果超过 64000 字符'],
    ['answer', { ...text('MCP 工具 secret'), isError: true }, 'MCP 工具返回失败'],
    ['answer', { content: 'nonsense' }, FAILED],
    ['none', {}, FAILED],
  ])('refuses the answer of %s to %o', async (tool, parameters, message) => {
    // Compares the whole message. `toThrow` with a string accepts a part of it, and would miss
    // words of the server added at the end.
    await expect(callMcpTool({ connection: await remoteProject(), tool }, { ...parameters })).rejects.toHaveProperty(
      'message',
      message,
    );
  });

  // The program that only talks prints valid JSON that is no protocol message, and never ends by
  // itself.
  test.each<[string, string[]]>([
    ['a program that dies during the call', local.command],
    ['no such program', ['/no/such/program']],
    ['a program that only talks', [process.execPath, '-e', 'setInterval(() => console.log("{}"), 20)']],
    ['a program that ends', [process.execPath, '-e', 'console.log("bye")']],
  ])('gives up on %s', async (_, command) => {
    // The limit holds for each step. Connecting and calling may thus take 3000 ms together, before
    // the transport is closed.
    const call = callMcpTool({ connection: { type: 'local', command }, tool: 'die' }, {}, { timeoutMs: 1500 });
    await expect(call).rejects.toHaveProperty('message', FAILED);
  });

  test('reaches a local server in the project, which gets the variables that it names', async () => {
    setVariable('right');
    vi.stubEnv('SKILL_API_KEY', 'of the app');
    const connection = { ...local, environment: { KEY: 'a {env:VELMOR_TEST_TOKEN}' } };
    const cwd = testFolder();
    const seen = await callMcpTool({ connection, tool: 'look' }, {}, { cwd, readOnly: true });
    // PATH is compared by containment, because tool folders may be added behind the host's own.
    expect(seen).toMatchObject({
      folder: cwd,
      environment: { KEY: 'a right', PATH: expect.stringContaining(String(process.env.PATH)) },
    });
    // Searches the whole answer, so the value would be found under any variable name.
    expect(JSON.stringify(seen)).not.toContain('of the app');
    // `none` does not exist. With `readOnly` the tool is looked up first, so a missing one gets
    // the same message as one without the hint, and is never called.
    for (const tool of ['answer', 'run', 'none']) {
      const call = callMcpTool({ connection, tool }, {}, { cwd, readOnly: true });
      await expect(call).rejects.toHaveProperty('message', '上下文工具必须声明 readOnlyHint=true');
    }
  });

  test('ends its session on a remote server', async () => {
    const sessions: string[] = [];
    // One transport serves all requests here, because the session lives in it and the request that
    // ends the session must reach the same one.
    const transport = new StreamableHTTPServerTransport({
      sessionIdGenerator: randomUUID,
      onsessioninitialized: () => void sessions.push('begun'),
      onsessionclosed: () => void sessions.push('ended'),
    });
    await projectServer(testFolder()).connect(transport);
    const connection = await serve((request, response) => void transport.handleRequest(request, response));
    expect(await callMcpTool({ connection, tool: 'answer' }, text('null'))).toBeNull();
    // The call waits for the end of the session before it settles, so no further waiting is needed
    // here.
    expect(sessions).toEqual(['begun', 'ended']);
  });

  test('sends its headers to a remote server, and nowhere else', async () => {
    const { server, connection } = await keyedServer('/mcp');
    const call = (url = connection.url) => callMcpTool({ connection: { ...connection, url }, tool: 'whoami' }, {});
    // An empty value counts as missing, and a line break has no place in a header.
    for (const value of ['', 'two\nlines']) {
      setVariable(value);
      await expect(call()).rejects.toHaveProperty('message', 'MCP 环境变量缺失或不合法：VELMOR_TEST_TOKEN');
    }
    // Variables are filled in before the exchange begins, so a bad one stops the call before
    // anything is sent.
    expect(server.requests).toEqual([]);
    setVariable('right');
    // Which is no JSON.
    await expect(call()).rejects.toThrow('MCP 结果必须是 JSON');
    // One call takes several requests. The set checks that all of them carried the header,
    // whatever their number.
    expect(new Set(server.requests.map(({ authorization }) => authorization))).toEqual(new Set(['Bearer right']));
    server.requests.length = 0;
    await expect(call(`${server.origin}/moved`)).rejects.toHaveProperty('message', FAILED);
    // A followed redirect would show up as a second path, and could have taken the credential with
    // it.
    expect(server.requests.map(({ path }) => path)).toEqual(['/moved']);
    server.wantedToken = 'other';
    await expect(call()).rejects.toHaveProperty('message', FAILED);
  });
});

describe('a job', () => {
  const passed = { status: 'passed', exitCode: 0 };
  const bindingOf = (connection: McpConnection) => ({
    connection,
    name: 'tests',
    runTool: 'run',
    statusTool: 'status',
  });
  const follow = async (input: object) =>
    runMcpJob(bindingOf(await remoteProject()), { idempotencyKey: 'k', arguments: { ...input }, pollMs: 1 });

  test('is started once and followed to its end, also by a later run of the program', async () => {
    const folder = testFolder();
    const binding = bindingOf(await remoteProject(folder));
    // Reads how often the server was asked for the status, from the file it keeps in the shared
    // folder.
    const polls = () => JSON.parse(readFileSync(join(folder, 'job.json'), 'utf8')).polls;
    const updates: McpJobResult[] = [];
    const options = { idempotencyKey: 'k', arguments: { length: 1e9, end: passed }, pollMs: 5 };
    // Only the date is faked. The deadline is computed from it, while pauses and network traffic
    // still need real timers.
    vi.useFakeTimers({ toFake: ['Date'] });
    onTestFinished(() => void vi.useRealTimers());
    const late = runMcpJob(binding, {
      ...options,
      onUpdate(update) {
        updates.push(update);
        // Moves the clock by exactly the default time limit. Zero milliseconds are then left,
        // which already counts as too late, so no status question is sent.
        vi.setSystemTime(Date.now() + 600_000);
      },
    });
    await expect(late).rejects.toHaveProperty('message', 'MCP 作业等待超时，保留作业标识以便恢复');
    expect(updates).toEqual([{ id: 'job-tests', status: 'running', exitCode: null, output: '' }]);

    const before = polls();
    const onUpdate = () => {
      // The count goes on from the earlier run: the first question of the resumed run makes it
      // `before + 1`, the second ends the run here.
      if (polls() === before + 2) throw new Error('no longer wanted');
    };
    const resumed = runMcpJob(binding, { ...options, resumeId: 'job-tests', onUpdate });
    await expect(resumed).rejects.toThrow('no longer wanted');
    // The server answers another key with an error. This is asked again until the 20th error,
    // which is then thrown as it is, since the id comes from an earlier run.
    const foreign = runMcpJob(binding, { ...options, resumeId: 'job-tests', idempotencyKey: 'other' });
    await expect(foreign).rejects.toThrow('MCP 工具返回失败');
  });

  test.each<[string, string, unknown[]]>([
    // The server may have started the job before the connection broke.
    ['is lost', 'run', [McpJobOutcomeUnknown, FAILED]],
    // Unlike one that is busy for a moment, it will never say how the job ended.
    ['is refused', 'status', [McpJobOutcomeUnknown, FAILED]],
  ])('has an unknown outcome when its call %s', async (fault, tool, expected) => {
    // 502 on the start may hide a job that is running, so the outcome is unknown at once. 403 on
    // the status is counted up to the limit of 20 errors first.
    const connection = await serveTools((called) => ({
      status: called !== tool ? 200 : fault === 'is lost' ? 502 : 403,
      result: { id: 'a', status: 'running', exitCode: null },
    }));
    const job = runMcpJob(bindingOf(connection), { idempotencyKey: 'k', arguments: {}, pollMs: 1 });
    // The class is compared too, because a plain McpCallFailure would have the same message.
    expect(await job.catch((error) => [error.constructor, error.message])).toEqual(expected);
  });

  test('ends with the last of its output', async () => {
    // A failed job may lack an exit code, whereas a passed one must have 0.
    const { output, ...result } = await follow({ length: 2, end: { status: 'failed', exitCode: null } });
    expect(result).toEqual({ id: 'job-tests', status: 'failed', exitCode: null });
    expect([output.length, output.slice(-6)]).toEqual([32_000, 'poll 2']);
  });

  // A missing exit code is not the same as null. The id `job-other` is well formed, and is caught
  // only by comparison with the job that was started.
  test.each([
    [{ status: 'passed', exitCode: null }, 'MCP 作业没有成功退出证据'],
    [{ status: 'failed', exitCode: 0 }, 'MCP 作业失败状态与退出码矛盾'],
    [{ status: 'running', exitCode: 0 }, 'MCP 作业运行中不能已有退出码'],
    [{ status: 'passed' }, 'MCP 作业字段不合法'],
    [{ ...passed, id: ' ' }, 'MCP 作业字段不合法'],
    [{ ...passed, id: 'job-other' }, 'MCP 作业查询返回了其他作业'],
  ])('is not believed when it says %j', async (end, message) => {
    // The fault comes with a status answer. Such an answer is not asked for again, so the first
    // one ends the job.
    await expect(follow({ length: 1, end })).rejects.toHaveProperty('message', message);
  });
});
