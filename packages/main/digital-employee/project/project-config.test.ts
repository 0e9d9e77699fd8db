/*
 * Checks how a project's settings file is read, with real files in test folders, and how its
 * integrations are validated, with plain values. The two readers treat a fault differently: one
 * puts a default in its place and adds a warning, the other refuses the file. Most tables change
 * one setting of a valid file, so the expected message belongs to that setting alone.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import {
  isDigitalEmployeeEnabled,
  readProjectEmployeeConfig,
  requireProjectEmployeeConfig,
  validateIntegrations,
} from './project-config.ts';

/**
 * Spelled out rather than taken from the role catalogue, so that a changed default id fails here.
 */
const DEFAULTS = {
  version: 1,
  enabled: true,
  employeeId: 'software-bug-fixer',
  workflowId: 'software-bug-fix-v1',
  mrProvider: 'git-cli',
};
/**
 * The address is already in its normal form, so validation returns it unchanged and results can be
 * compared with this object.
 */
const remote = { type: 'remote', url: 'https://mcp.example/api' };

function read(content: unknown) {
  const project = testFolder();
  mkdirSync(join(project, '.velmor'));
  // A string is written as it stands, which allows broken JSON. Anything else gets version 1,
  // unless the content names a version itself.
  const text = typeof content === 'string' ? content : JSON.stringify({ version: 1, ...Object(content) });
  writeFileSync(join(project, '.velmor/digital-employee.json'), text);
  return readProjectEmployeeConfig(project);
}

test('a project without a file has the defaults', () => {
  const project = testFolder();
  const configPath = join(project, '.velmor/digital-employee.json');
  expect(readProjectEmployeeConfig(project)).toEqual({ config: DEFAULTS, configPath, source: 'default', warnings: [] });
  expect(isDigitalEmployeeEnabled(project)).toBe(true);
});

test('a pipe in the place of the file is a fault of the project', () => {
  const project = testFolder(['.velmor/notes']);
  // A plain read of a pipe would wait for a writer that never comes, so the file type has to be
  // checked first.
  execFileSync('mkfifo', [join(project, '.velmor/digital-employee.json')]);
  const { config, warnings } = readProjectEmployeeConfig(project);
  expect([config, warnings]).toEqual([DEFAULTS, [expect.stringContaining('is not a regular file')]]);
});

test('reads what the project sets', () => {
  const { config, source, warnings } = read({
    enabled: false,
    mrProvider: 'mcp',
    integrations: {
      connection: remote,
      mergeRequest: { findTool: 'find', createTool: ' create ' },
      context: [
        { connection: { type: 'local', command: ['node', 'a.js'] }, label: 'Docs', tool: 'read', arguments: {} },
      ],
    },
    regressionCommand: ' npm test ',
    regressionWorkingDirectory: ' ',
  });
  expect([source, warnings]).toEqual(['project', []]);
  // The shared connection moves into the merge request, while the context entry keeps its own.
  // Spaces around names are removed, and a blank folder counts as not set.
  expect(config).toEqual({
    ...DEFAULTS,
    enabled: false,
    mrProvider: 'mcp',
    integrations: {
      mergeRequest: { connection: remote, findTool: 'find', createTool: 'create' },
      context: [
        { connection: { type: 'local', command: ['node', 'a.js'] }, label: 'Docs', tool: 'read', arguments: {} },
      ],
    },
    regressionCommand: 'npm test',
  });
});

// The third column holds what differs from the defaults. A wrong version leaves `enabled: false`
// in force, and `mrProvider` stays "mcp" although its binding is missing.
test.each<[unknown, string, object]>([
  ['{"enabled": false,', '项目数字员工配置无法解析，已使用默认配置：', {}],
  ['[]', '项目数字员工配置必须是 JSON 对象，已使用默认配置', {}],
  [{ version: 2, enabled: false }, '项目数字员工配置 version 不支持，已使用默认版本字段', { enabled: false }],
  [{ employeeId: 'x' }, '未找到数字员工 x，已使用默认员工 software-bug-fixer', {}],
  [{ workflowId: 'x' }, '未找到工作流 x，已使用默认工作流 software-bug-fix-v1', {}],
  [{ mrProvider: 'svn' }, 'mrProvider 只支持 git-cli、mcp 或 unconfigured', {}],
  [{ mrProvider: 'mcp' }, 'mrProvider=mcp 时必须配置 integrations.mergeRequest', { mrProvider: 'mcp' }],
  [{ integrations: [] }, 'integrations 必须是对象', {}],
])('%j gives a warning and the default in its place', (content, warning, differing) => {
  const { config, warnings } = read(content);
  // The list must have exactly one warning. Its text is compared in part, because a parse error
  // ends with the words of the JSON parser.
  expect(warnings).toEqual([expect.stringContaining(warning)]);
  expect(config).toEqual({ ...DEFAULTS, ...differing });
});

test('a refusal names the file to correct, and does not say that the defaults are used', () => {
  const project = testFolder(['.velmor/notes']);
  const file = join(project, '.velmor/digital-employee.json');
  // Two faults at once show that reading goes on after the first, and that the refusal names both.
  writeFileSync(file, '{ "version": 2, "employeeId": "x" }');
  const faults = '项目数字员工配置 version 不支持；未找到数字员工 x';
  const advice = '请修正项目中的 .velmor/digital-employee.json 后重试';
  expect(() => requireProjectEmployeeConfig(project)).toThrow(new Error(`${faults}。${advice}`));
  writeFileSync(file, '{');
  // Only the words about defaults are cut out. The colon and the parser's reason after it remain.
  expect(() => requireProjectEmployeeConfig(project)).toThrow(/^项目数字员工配置无法解析：/);
});

/**
 * These helpers wrap one changed value in integrations that are otherwise valid.
 */
const context = (changes: object) => ({ context: [{ connection: remote, label: 'a', tool: 'b', ...changes }] });
/**
 * A shared connection is checked even when no binding uses it, so it needs no other entry beside
 * it.
 */
const connection = (value: unknown) => ({ connection: value });
const headers = (value: unknown) => connection({ ...remote, headers: value });
// Several rows lie just beyond a limit: 4 context entries for 3, 21 references for 20, and
// arguments of 4008 characters for 4000, counted as JSON. The line break in 'a\n' is refused
// rather than trimmed. Four empty context entries get the message about their number, because they
// are counted before they are checked.
test.each<[unknown, string]>([
  [{ feedback: { listTool: 'list' } }, 'MCP connection 必须是对象'],
  [{ feedback: { connection: remote, listTool: 'a b' } }, 'listTool 工具名称不合法'],
  [{ regression: { connection: remote, name: 'a\n' } }, '作业 name 不合法'],
  [{ connection: remote, other: 1 }, 'integrations 包含未支持的配置项'],
  [{ context: Array(4).fill({}) }, '只读 MCP 上下文最多 3 项'],
  [context({ label: ' ' }), 'label 不合法'],
  [context({ arguments: { a: 'x'.repeat(4000) } }), 'context.arguments 过大'],
  [connection({ type: 'ws' }), 'MCP connection.type 只支持 local 或 remote'],
  [connection({ type: 'local', command: 'node a.js' }), 'MCP command 须为命令与参数数组'],
  [connection({ type: 'local', command: ['a\0'] }), 'MCP command 不合法'],
  [connection({ ...remote, url: 'http://mcp.example/' }), '远程 MCP 须使用 HTTPS'],
  [connection({ ...remote, url: 'ws://127.0.0.1/' }), 'MCP URL 不能包含凭据、查询或片段'],
  [connection({ ...remote, url: 'https://me@mcp.example/' }), 'MCP URL 不能包含凭据、查询或片段'],
  [connection({ ...remote, url: 'https://mcp.example/?a=1' }), 'MCP URL 不能包含凭据、查询或片段'],
  [connection({ ...remote, url: 'mcp' }), 'MCP URL 不合法'],
  [headers({ '1a': '{env:A}' }), 'MCP 环境引用名称不合法'],
  [headers({ Authorization: 'Bearer 123' }), 'MCP 凭据与环境参数必须使用 {env:变量名} 引用'],
  [headers(Object.fromEntries([...Array(21)].map((_, n) => [`a${n}`, '{env:A}']))), 'MCP 环境引用过多'],
])('integrations %j are refused', (value, message) => {
  // An Error as the expected value compares the whole message, not a part of it.
  expect(() => validateIntegrations(value)).toThrow(new Error(message));
});

test('a credential is a reference, and plain HTTP stays on the machine', () => {
  // Fixed text may stand around a reference, as "Bearer " does here.
  const local = { type: 'remote', url: 'http://127.0.0.1:99/mcp', headers: { Authorization: 'Bearer {env:TOKEN}' } };
  expect(validateIntegrations({ feedback: { connection: local, listTool: 'list' } })?.feedback?.connection).toEqual(
    local,
  );
});
