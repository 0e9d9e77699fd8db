/*
 * Tests the team package format from both sides: `teamPackage` lets the hub's own `teamVersion`
 * build a ZIP with its record, and the reading code of this folder must accept or refuse the pair.
 * Most refusal tests start from a valid sample and change one thing, so the expected message shows
 * which check caught it. The later groups call the agent definition parser and the MCP
 * configuration functions directly, without an archive.
 */
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { AgentTeamVersion } from '@velmor/shared/hub';
import { describe, expect, test } from 'vitest';
import { type Team, teamVersion } from '../../../../platform/cloud/hub/package-formats.ts';
import { testFolder } from '../../core/testing/test-folder.ts';
import { parseAgentDefinition } from './agent-definition.ts';
import { checkPackageMcpConfig, resolvePackageMcpCommand } from './package-mcp.ts';
import { checkPackagePath } from './package-rules.ts';
import { readTeamZip } from './team-archive.ts';
import { verifyTeamPackage } from './team-package.ts';

const AGENT = '---\ndescription: A sample.\n---\nBe helpful.\n';
/**
 * The file name differs from the id on purpose: an agent is found through `entry`, and nothing may
 * derive its path from `id`.
 */
const LEAD = { id: 'lead', entry: 'agents/other-name.md', skills: [] };

/**
 * `changes` replaces whole fields of the team, while `files` is added to the one agent file. An
 * agent list can therefore name files that the package lacks, which some refusal cases need.
 */
function teamPackage(changes: Partial<Team> = {}, files: Record<string, string> = {}) {
  const team = { entryAgentId: 'lead', agents: [LEAD], dependencies: [], ...changes };
  const { record, content } = teamVersion('1.0.0', 'sample', team, { [LEAD.entry]: AGENT, ...files });
  return { record: record as unknown as AgentTeamVersion, zip: Buffer.from(content) };
}

const hubMcps = (count: number) =>
  Array.from({ length: count }, (_, index) => ({
    kind: 'mcp' as const,
    slug: `m${index}`,
    version: '1.0.0',
    required: true,
  }));

describe('a team package', () => {
  // `changes` is laid over the record only after the ZIP is built, so it makes the hub's record
  // disagree with an otherwise sound archive.
  const verify = ({ zip, record }: ReturnType<typeof teamPackage>, changes: Partial<AgentTeamVersion> = {}) =>
    verifyTeamPackage(readTeamZip(zip), { ...record, ...changes }, 'sample');

  test('may name 16 MCP servers of the hub, in any order in its record', () => {
    const sound = teamPackage({ dependencies: hubMcps(16) });
    // 16 is the highest count allowed. The reversed record passes because both dependency lists
    // are sorted by slug before they are compared.
    expect(verify(sound, { dependencies: sound.record.dependencies.toReversed() }).dependencies).toHaveLength(16);
  });

  const oneMcp = teamPackage({ dependencies: hubMcps(1) });
  // It has the right keys and the right count, so only the last comparison can refuse it: a pinned
  // version 1.0.0 must appear as "1.0.0" in `versionRange` too, not as a range.
  const looseMcp = {
    kind: 'mcp',
    slug: 'm0',
    versionRange: '^1.0.0',
    resolvedVersion: '1.0.0',
    required: true,
  } as const;
  // Each row gives the reason, the package and, optionally, changes to its record. In the last row
  // the borrowed file list has the same two paths as `oneMcp`, so the file count agrees and the
  // check gets as far as the manifest, whose content differs by one dependency.
  test.each<[string, ReturnType<typeof teamPackage>, Partial<AgentTeamVersion>?]>([
    ['MCP 依赖数量无效', teamPackage({ dependencies: hubMcps(17) })],
    ['角色 ID、入口或 Skill 引用无效/重复', teamPackage({ agents: [{ ...LEAD, entry: 'agents/Lead.md' }] })],
    ['Skill 引用必须为包内完整目录', teamPackage({ agents: [{ ...LEAD, skills: ['skills/aa/bb'] }] })],
    ['缺少成员入口或 Skill 的 SKILL.md', teamPackage({ agents: [{ ...LEAD, skills: ['skills/aa'] }] })],
    ['存在未声明的 MCP 配置', teamPackage({}, { 'mcps/aa.json': '{}' })],
    ['文件不在包目录内', teamPackage({}, { 'README.md': 'x' })],
    ['ZIP 总大小超限、重复路径或文件目录冲突', teamPackage({}, { 'skills/aa': 'x', 'skills/AA/b': 'x' })],
    ['不允许嵌套归档', teamPackage({}, { 'skills/aa/more.ZIP': 'x' })],
    ['API 版本或资源类型不匹配', teamPackage(), { version: 'v1.0.0' }],
    ['包内 MCP 依赖与 API 不一致', oneMcp, { dependencies: [] }],
    ['包内 MCP 精确依赖与 API 不一致', oneMcp, { dependencies: [looseMcp] }],
    ['文件大小或摘要不匹配：manifest.json', oneMcp, { files: teamPackage().record.files }],
  ])('is refused with %s', (reason, faulty, changes) => {
    // An Error object makes `toThrow` compare the whole message, whereas a string would only have
    // to occur in it. A case thus can't pass on a longer or different reason.
    expect(() => verify(faulty, changes)).toThrow(new Error(`Agent ZIP 无效：${reason}`));
  });

  // The names hold on every platform: Windows reserves device names such as "Nul" and "com1" in
  // any case and even with an extension, and drops a dot at the end of a folder name. The last
  // path is 201 characters long.
  test.each(['/a', 'a//b', 'a/./b', 'a./b', 'a b', 'skills/Nul.txt', 'com1', 'a\\b', '报告', 'x'.repeat(201)])(
    'may not hold the path %s',
    (path) => expect(() => checkPackagePath(path)).toThrow(`不安全路径：${path}`),
  );

  test('returns the same files or refuses the archive, whichever byte is changed, removed or added', () => {
    const { zip } = teamPackage();
    const sound = readTeamZip(zip);
    // XOR with 0xff flips all eight bits, so the new byte always differs from the old one.
    // `Buffer.from(zip)` copies the archive, so each variant has exactly one changed byte and
    // `zip` itself stays intact.
    const changed = [...zip].map((byte, at) => Buffer.from(zip).fill(byte ^ 0xff, at, at + 1));
    const outcomes = changed.map((each) => {
      try {
        return isDeepStrictEqual(readTeamZip(each), sound) ? 'same' : 'different';
      } catch (error) {
        // An error without the package prefix is kept as its own text. It then appears in the set
        // below and fails the test with a readable cause, as an accidental TypeError would.
        return String(error).startsWith('Error: Agent ZIP 无效：') ? 'refused' : String(error);
      }
    });
    // Comparing sets demands that both outcomes occur and no third one does: "different" would
    // mean that altered content was accepted.
    expect(new Set(outcomes)).toEqual(new Set(['same', 'refused']));
    expect(() => readTeamZip(zip.subarray(0, -1))).toThrow('ZIP 尾目录无效');
    expect(() => readTeamZip(Buffer.concat([zip, Buffer.alloc(1)]))).toThrow('ZIP 尾目录无效');
    // A byte in front shifts all records away from the offsets stored in the archive, so this is
    // refused for another reason than a byte too few or too many at the end.
    expect(() => readTeamZip(Buffer.concat([Buffer.alloc(1), zip]))).toThrow('ZIP64、多卷或文件数量不支持');
  });
});

describe('an agent definition', () => {
  // Returns a function instead of a result, because `toThrow` must make the call itself to catch
  // the error. The spaces around the description and the body show that both are trimmed.
  const markdown = (lines: string) => () =>
    parseAgentDefinition(Buffer.from(`---\ndescription: " d "\n${lines}\n---\n body \n`), { format: 'markdown' }, 'aa');
  const json = (agent: object) => () =>
    parseAgentDefinition(Buffer.from(JSON.stringify({ agent })), { format: 'json' }, 'aa');

  test('gives its rules in order, under the names of the configuration', () => {
    const lines = [
      'tools: { bash: false, read: true }',
      'permissions: [{ action: task, resource: x, effect: ask }]',
      'permission: { edit: deny, bash: { "git *": allow } }',
    ];
    // The order of the result doesn't follow the order of the lines: `permission` comes first,
    // then `permissions`, then `tools`. On the way `bash` becomes `shell` and `task` becomes
    // `subagent`, a tool set to false becomes a deny rule for "*", and `read: true` adds no rule.
    expect(markdown(lines.join('\n'))()).toEqual({
      description: 'd',
      body: 'body',
      permissions: [
        { action: 'edit', resource: '*', effect: 'deny' },
        { action: 'shell', resource: 'git *', effect: 'allow' },
        { action: 'subagent', resource: 'x', effect: 'ask' },
        { action: 'shell', resource: '*', effect: 'deny' },
      ],
    });
    // In JSON the prompt may stand under `system`, and a bare permission word becomes one rule for
    // every action and resource.
    expect(json({ aa: { description: 'd', system: 's', permission: 'ask' } })()).toEqual({
      description: 'd',
      body: 's',
      permissions: [{ action: '*', resource: '*', effect: 'ask' }],
    });
  });

  test.each([
    ['Agent permission 无效', markdown('permission: { edit: yes }')],
    ['Agent permission 无效', markdown('permission: [allow]')],
    ['Agent permissions 无效', markdown('permissions: [{ action: edit }]')],
    ['Agent tools 无效', markdown('tools: { bash: no }')],
    ['alias', markdown('name: &a x\nmode: *a')],
    ['Agent 描述或提示词无效', json({ aa: { description: 'd', prompt: ' ' } })],
    ['Agent JSON 必须且只能定义所选 agent 标识', json({ aa: {}, bb: {} })],
  ])('is refused with %s', (message, parse) => expect(parse).toThrow(message));
});

describe('a packaged MCP server', () => {
  // The key "tool" in the JSON and the name passed along must agree, since the configuration is
  // looked up for that one server.
  const check = (entry: object) => checkPackageMcpConfig(JSON.stringify({ mcp: { tool: entry } }), 'tool');
  const local = { type: 'local', command: ['run'] };

  test('may refer to a credential', () => {
    const entry = {
      type: 'remote',
      url: 'https://example.com/mcp',
      headers: { Authorization: 'Bearer {env:MY_TOKEN}' },
    };
    // The placeholder comes back unresolved, so the configuration still holds a reference and not
    // the value of the variable.
    expect(resolvePackageMcpCommand(check(entry), '/team', '/work', '/node')).toEqual(entry);
  });

  // Each change is laid over the valid `local` entry. The first two hold a literal where a
  // credential belongs, in contrast to the reference in the test above.
  test.each([
    [{ environment: { MY_API_KEY: 'abc' } }, 'MCP 不能内置凭据'],
    [{ oauth: { clientSecret: 'abc' } }, 'MCP 不能内置凭据'],
    [{ args: [] }, 'MCP 含非 V1 字段 args'],
    [{ enabled: 'yes' }, 'MCP enabled 无效'],
    [{ timeout: 0 }, 'MCP timeout 无效'],
  ])('is refused for %j', (changes, reason) => expect(() => check({ ...local, ...changes })).toThrow(reason));

  test('runs only scripts from its own verified skills', () => {
    const folder = testFolder(['team/skills/aa/run.mjs', 'team/agents/lead.md', 'outside.mjs']);
    const agentDir = join(folder, 'team');
    // The link lies inside `skills`, but its target is outside the team folder.
    symlinkSync(join(folder, 'outside.mjs'), join(agentDir, 'skills/link.mjs'));
    // The workspace is named "/$&" because `$&` in a replacement string of `String.replace` stands
    // for the matched text. Plain replacement would put "{workspaceDir}" back instead of the
    // folder's name.
    const resolve = (...command: string[]) =>
      resolvePackageMcpCommand(
        { ...local, command, environment: { DATA: '{workspaceDir}/data' } },
        agentDir,
        '/$&',
        '/node',
      );

    expect(resolve('{node}', '{agentDir}/skills/aa/run.mjs', '--in={workspaceDir}')).toEqual({
      type: 'local',
      command: ['/node', join(agentDir, 'skills/aa/run.mjs'), '--in=/$&'],
      environment: { DATA: '/$&/data', VELMOR_RUN_AS_SCRIPT: '1' },
    });
    expect(() => resolve('sh', '{node}')).toThrow('{node} 只能作为可执行文件');
    expect(() => resolve('sh', '--in={agentDir}/skills')).toThrow('包内脚本必须使用 {agentDir}/ 下的完整路径');
    // In turn: a path that climbs out through "..", a file of the package that is outside
    // `skills`, and a script that doesn't exist.
    for (const path of ['skills/../../outside.mjs', 'agents/lead.md', 'skills/none.mjs']) {
      expect(() => resolve('sh', `{agentDir}/${path}`)).toThrow('包内 MCP 脚本必须位于已校验的 skills 目录');
    }
    // As text this path is inside `skills`, so only following the link shows that it leaves the
    // folder. That is why it gets its own message.
    expect(() => resolve('sh', '{agentDir}/skills/link.mjs')).toThrow('包内 MCP 脚本不能越过专家目录');
  });
});
