/*
 * Installs skills and agent teams from a test hub and checks what is on disk after a success, a
 * refusal, a changed cache or a kill. One cloud serves all tests and is reset after each, while
 * every call of prepare gives installers with a folder of their own. A test publishes packages,
 * installs them and then compares files, settings and sessions. The last test records the hub's
 * answers in this process and hands them to child processes, which it kills at random moments.
 */
import { spawn } from 'node:child_process';
import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import {
  appendFileSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { serialize } from 'node:v8';
import { build } from 'rolldown';
import { afterAll, afterEach, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest';
import { testFolder } from '../../packages/main/core/testing/test-folder.ts';
import type { AgentTeamRuntime } from '../../packages/main/tools/teams/agent-team-runtime.ts';
import { verifyTeam } from '../../packages/main/tools/teams/team-cache.ts';
import {
  agentVersion,
  type Dependency,
  type Download,
  skillVersion,
  teamVersion,
} from '../../platform/cloud/hub/package-formats.ts';
import { INVALID_PACKAGES, publication, SOUND_PACKAGES } from '../../platform/cloud/testing/invalid-packages.ts';
import { RunningCloud } from '../../platform/cloud/testing/running-cloud.ts';
import { hubInstallers } from './testing/hub-installers.ts';
import { zeroBomb } from './testing/zero-bomb.ts';

const API = '/api/velmor/v1';
const AGENT = '---\ndescription: A sample.\n---\nBe helpful.\n';
/**
 * The least number of kills. The loop runs longer if some package has not yet been caught in the
 * middle of an installation.
 */
const KILLS = 100;

let cloud: RunningCloud;
let apiKey: string;

beforeAll(async () => {
  cloud = await RunningCloud.start();
  ({ apiKey } = await cloud.control<{ apiKey: string }>('GET', 'hub-key'));
});
afterEach(async () => {
  // The cloud outlives the test, so packages, faults and recorded requests would otherwise reach
  // the next one.
  for (const control of ['hub', 'fault', 'requests']) await cloud.control('DELETE', control);
});
afterAll(() => cloud.stop());

/**
 * The folder is new on each call, so two calls share only the cloud and its key. A test passes
 * just the parts of the agent runtime that matter to it.
 */
function prepare(runtime?: Partial<AgentTeamRuntime>) {
  const folder = testFolder();
  return {
    folder,
    skillsFolder: join(folder, '.zarn/skills'),
    ...hubInstallers(folder, cloud.origin, apiKey, runtime),
  };
}

/**
 * The slug and version come after the spread and so win over those of publication. The version is
 * taken from the record, which keeps the hub's entry and the package in step.
 */
function publish(kind: string, download: Download, slug = 'sample') {
  return cloud.control('POST', 'hub', { ...publication(kind, download), slug, version: download.record.version });
}

/**
 * Returns relative paths of files only, so an empty folder goes unnoticed here. Tests that care
 * about folders call readdirSync themselves. Sorting makes two lists comparable.
 */
function filesIn(folder: string): string[] {
  const paths = readdirSync(folder, { recursive: true, encoding: 'utf8' });
  return paths.filter((path) => statSync(join(folder, path)).isFile()).sort();
}

const readJson = (...path: string[]) => JSON.parse(readFileSync(join(...path), 'utf8'));

/** The program's messages, for the samples whose name does not contain the expected message. */
const REFUSALS: Record<string, string> = {
  'skill: "skill.md"': '技能清单缺少 SKILL.md 或大小超限',
  'skill: the path ../x': '技能包包含不安全路径: ../x',
  'skill: the path a\\b': '技能包包含不安全路径: a\\b',
  'skill: the path c:x': '技能包包含不安全路径: c:x',
  'skill: the path /x': '技能包包含不安全路径: /x',
  'skill: names that differ in case': '技能文件清单无效: Note.md',
  'skill: a symbolic link': 'ZIP 包含符号链接或特殊文件',
  'skill: an unlisted entry': 'ZIP 文件不符合清单: more',
  'skill: a missing file': 'ZIP 缺少清单中的文件',
  'skill: one byte more': 'ZIP 文件不符合清单: note.md',
  'skill: one byte less': 'ZIP 文件不符合清单: note.md',
  'skill: a wrong digest': '技能文件摘要或大小不匹配: note.md',
  'skill: no checksum': '技能 ZIP 摘要缺失或校验失败',
  'skill: a wrong checksum': '技能 ZIP 摘要缺失或校验失败',
  'skill: the version "latest"': '技能版本清单不匹配',
  'agent: an unknown key': 'Agent 包含首版尚不支持的配置字段',
  'agent: no required member': 'Agent 没有必需成员',
  'agent: a team as a member': '成员必须是单个专家：writing-team',
  'agent: itself as a member': 'Agent 依赖形成循环',
  'agent: a version outside its range': 'proofreader 锁定版本不符合依赖范围',
  'agent: 65 resources': '资源依赖清单无效',
  'agent: a range that nothing satisfies': '必需依赖不可用：agent proofreader ^2.0.0',
  // The check of every MCP entry comes before that of the package format.
  'agent: a token in clear': 'MCP 请求头 Authorization 不能写入明文凭证',
};

/**
 * Turns the shared faulty packages of one kind into test rows. The refusal is looked up by kind
 * and fault, as in "skill: no checksum". A fault without an entry must be an agent fault whose
 * message ends in its own reason, because the fallback text begins with "Agent ZIP".
 */
function invalid(wanted: string) {
  return INVALID_PACKAGES.filter(({ kind }) => kind === wanted).map(({ kind, fault, download, reason }) => ({
    fault,
    download,
    refusal: REFUSALS[`${kind}: ${fault}`] ?? `Agent ZIP 无效：${reason}`,
  }));
}

describe('a skill', () => {
  const sound = { 'SKILL.md': 'old' };
  // Keeps the archive but replaces its record with one that lists SKILL.md alone. Whatever else
  // the archive holds is then an entry that the list does not mention.
  const listedAsSound = (download: Download) => ({ ...download, record: skillVersion('1.0.0', sound).record });

  test('replaces its older version and its disabled copy, even when the hub is busy at first', async () => {
    const { skills, skillsFolder, folder } = prepare();
    // A disabled copy is a folder beside the active one with this prefix. The installation must
    // remove it, which the exact listing further down proves.
    mkdirSync(join(skillsFolder, '.disabled_weekly-report'), { recursive: true });
    // The first two downloads fail with 503, so the call succeeds only if the installer asks at
    // least three times.
    await cloud.control('POST', 'fault', { path: `${API}/skills/weekly-report/download`, status: 503, times: 2 });
    expect(await skills.downloadSkill('weekly-report')).toMatchObject({
      code: 0,
      msg: '下载成功',
      data: { version: '1.1.0' },
    });
    expect(filesIn(skillsFolder)).toContain('weekly-report/template.md');

    // This time the download breaks off after 40 bytes. It also asks for an older version than the
    // installed 1.1.0, so the installer must go back as well as forward.
    await cloud.control('POST', 'fault', { path: `${API}/skills/weekly-report/download`, cut: true, afterBytes: 40 });
    expect((await skills.downloadSkill('weekly-report', undefined, '1.0.0')).code).toBe(0);
    // The listing is exact and includes folders. It shows that template.md of version 1.1.0, the
    // disabled copy and any temporary folder are gone.
    expect(readdirSync(skillsFolder, { recursive: true }).sort()).toEqual([
      'weekly-report',
      'weekly-report/.velmor-install.json',
      'weekly-report/SKILL.md',
    ]);
    expect(readJson(skillsFolder, 'weekly-report/.velmor-install.json')).toEqual({
      slug: 'weekly-report',
      version: '1.0.0',
      digest: expect.any(String),
    });
    expect(readJson(folder, 'skillSetting/localSkills.json')).toMatchObject([
      { slug: 'weekly-report', version: '1.0.0' },
    ]);

    // The removal takes the skill's name, not the slug used for the download. Loading the list
    // again catches a skill that would come back afterwards.
    skills.removeLocalSkill('周报');
    skills.loadLocalSkills();
    expect(skills.getLocalSkills().data).toEqual([]);
    expect((await skills.getCategories()).data).toEqual(['数字员工', '写作', '连接']);
  });

  test("replaces the user's own files only when asked to", async () => {
    const { skills, skillsFolder } = prepare();
    const install = async (options?: { replaceOwn: boolean }) =>
      (await skills.downloadSkill('weekly-report', undefined, undefined, options)).code;
    // Creates missing parent folders, so it can change an installed file as well as add one in a
    // new or disabled folder.
    const change = (path: string, text: string) => {
      mkdirSync(dirname(join(skillsFolder, path)), { recursive: true });
      writeFileSync(join(skillsFolder, path), text);
    };
    const ownFiles = () => filesIn(skillsFolder).filter((path) => path.endsWith('own.md'));

    change('weekly-report/own.md', 'written by hand');
    // The elements are evaluated from left to right, so ownFiles looks at the folder after the
    // installation has ended. Code 409 means that nothing was replaced, and the user's file is
    // still there.
    expect([await install(), ownFiles()]).toEqual([409, ['weekly-report/own.md']]);
    expect([await install({ replaceOwn: true }), ownFiles()]).toEqual([0, []]);

    // The program's own traces are no changes.
    change('weekly-report/scripts/__pycache__/a.pyc', 'x');
    expect(await install()).toBe(0);
    // The three paths are an edited file of the package, an added file in a new subfolder, and a
    // file in a disabled copy. Each round ends with a forced installation, so the next one starts
    // from an unchanged skill.
    for (const path of ['weekly-report/SKILL.md', 'weekly-report/more/own.md', '.disabled_weekly-report/own.md']) {
      change(path, 'changed');
      expect([path, await install()]).toEqual([path, 409]);
      expect(readFileSync(join(skillsFolder, path), 'utf8')).toBe('changed');
      expect(await install({ replaceOwn: true })).toBe(0);
    }
  });

  test('is installed into a workspace, but not through a link there', async () => {
    const { skills } = prepare();
    // symlinkSync creates no parent folder, so the second workspace starts with a file in .zarn to
    // make the link possible.
    const [plain, linked, elsewhere] = [testFolder(), testFolder(['.zarn/zarn.jsonc']), testFolder()];
    symlinkSync(elsewhere, join(linked, '.zarn/skills'));
    expect((await skills.downloadSkill('meeting-notes', plain, 'latest')).code).toBe(0);
    expect(filesIn(plain)).toContain('.zarn/skills/meeting-notes/SKILL.md');
    expect((await skills.downloadSkill('meeting-notes', linked)).msg).toContain('symbolic link');
    // The message alone would not show whether something was written through the link before the
    // refusal.
    expect(readdirSync(elsewhere)).toEqual([]);
  });

  test('is not reported as installed after an empty answer or with an invalid slug', async () => {
    const { skills, folder } = prepare();
    // The status reports success but the answer has no content, so the installer cannot rely on
    // the status alone.
    await cloud.control('POST', 'fault', { path: `${API}/skills/meeting-notes`, status: 200 });
    expect(await skills.downloadSkill('meeting-notes')).toEqual({ code: -1, data: null, msg: '无法获取技能详情' });
    expect((await skills.downloadSkill('../meeting-notes')).msg).toBe('技能标识无效');
    expect(filesIn(folder)).toEqual([]);
  });

  // The rows join the shared faulty packages with four made here. Three of those have an archive
  // that holds more than its list, and the fourth unpacks to far more than its list declares.
  test.each([
    ...invalid('skill'),
    {
      fault: 'four gigabytes of zeros',
      download: skillVersion('1.0.0', sound, zeroBomb(4096)),
      refusal: 'ZIP 解压大小超过清单',
    },
    {
      fault: 'an unlisted ".."',
      download: listedAsSound(skillVersion('1.0.0', { ...sound, '../x': 'x' })),
      refusal: '技能包包含不安全路径: ../x',
    },
    {
      fault: 'an unlisted folder',
      download: listedAsSound(skillVersion('1.0.0', { ...sound, 'x/': '' })),
      refusal: 'ZIP 包含清单外目录: x',
    },
    {
      fault: 'a second SKILL.md',
      download: listedAsSound(skillVersion('1.0.0', { ...sound, 'skill.md': 'x' })),
      refusal: 'ZIP 包含重复路径: skill.md',
    },
  ])('with $fault is refused, and the installed one stays', async ({ download, refusal }) => {
    const { skills, skillsFolder, folder } = prepare();
    // Version 0.9.0 is installed first, so that a refusal has something to damage.
    await publish('skill', skillVersion('0.9.0', sound));
    await skills.downloadSkill('sample');
    const before = filesIn(folder);
    // Unlike publish, this leaves the slug and version as publication sets them, since the version
    // in the record may be the very fault.
    await cloud.control('POST', 'hub', publication('skill', download));

    expect(await skills.downloadSkill('sample')).toMatchObject({ code: -1, msg: expect.stringContaining(refusal) });
    expect(filesIn(folder)).toEqual(before);
    // filesIn skips empty folders, so this looks for an abandoned temporary folder beside the
    // skill.
    expect(readdirSync(skillsFolder)).toEqual(['sample']);
    expect(readJson(skillsFolder, 'sample/.velmor-install.json').version).toBe('0.9.0');
  });
});

describe('a team', () => {
  // By default a dependency accepts any version and is required. An installation fails on a
  // required one that it cannot get, but goes on without an optional one.
  const needs = (kind: Dependency['kind'], slug: string, versionRange = '*', required = true) => ({
    kind,
    slug,
    versionRange,
    required,
  });
  const single = {
    entryAgentId: 'lead',
    agents: [{ id: 'lead', entry: 'agents/lead.md', skills: [] }],
    dependencies: [],
  };
  // Builds a team with a single agent. With a pack, its content takes the place of the normal
  // archive while the team's manifest stays the same.
  const packed = (pack?: ReturnType<typeof zeroBomb>) =>
    teamVersion('1.0.0', 'sample', single, { 'agents/lead.md': AGENT }, pack);
  const inWorkspace = { workspaceId: 'ws', workspacePath: '/work' };
  // A summon is refused while a required MCP server is not connected, so tests that need a session
  // report this one as connected.
  const connected = { mcpStatus: async () => [{ name: 'word-count', status: 'connected' }] };

  test.each([
    ...invalid('agent'),
    { fault: '400 MiB of zeros', download: packed(zeroBomb(400)), refusal: '文件解压失败：agents/lead.md' },
    {
      fault: 'a wrong digest',
      download: { ...packed(), checksum: '0'.repeat(64) },
      refusal: 'Agent 下载内容与版本清单不一致',
    },
  ])('with $fault is refused and leaves no file', async ({ download, refusal }) => {
    const { teams, folder } = prepare();
    await publish('agent', download);
    // A refused team rejects the promise, whereas a refused skill returns a code and a message.
    await expect(teams.install('sample')).rejects.toThrow(refusal);
    expect(filesIn(folder)).toEqual([]);
  });

  test('may have one agent or seventeen', async () => {
    const { teams } = prepare();
    const members = [];
    for (const [, download] of SOUND_PACKAGES.filter(([, { record }]) => record.format === 'zip')) {
      await publish('agent', download);
      members.push((await teams.install('sample')).members.length);
    }
    // The lead is not counted among the members, so one agent gives 0 and seventeen give 16.
    expect(members).toEqual([0, 16]);
  });

  test('of single files gives each agent the version of a skill that it requires', async () => {
    const { teams, folder } = prepare();
    mkdirSync(join(folder, 'config'));
    // The model and the agent "other" stand for the user's own settings, which must still be there
    // after the installation.
    writeFileSync(join(folder, 'config/zarn.jsonc'), '{ "model": "m", /* mine */ "agents": { "other": {} } }');
    await publish(
      'agent',
      agentVersion('1.0.0', 'helper', AGENT, [needs('skill', 'weekly-report', '~1.0.0')]),
      'helper',
    );
    // No published version satisfies this range. Because the dependency is optional, the
    // installation must succeed without it.
    const unmet = needs('skill', 'meeting-notes', '^9.0.0', false);
    await publish(
      'agent',
      agentVersion('1.0.0', 'sample', AGENT, [needs('agent', 'helper'), needs('skill', 'weekly-report'), unmet]),
    );

    const { runtimeAgentId, members, cacheDirectory, fingerprint } = await teams.install('sample');
    const { model, agents } = readJson(folder, 'config/zarn.jsonc');
    // The member's id is made of its slug, its version with hyphens for dots, and the first 12
    // characters of the team's fingerprint. Helper 1.0.0 therefore gives "helper-1-0-0-" and those
    // characters.
    const memberId = `velmor-employee-member-helper-1-0-0-${fingerprint.slice(0, 12)}`;
    const skillFolder = (version: string) => `${cacheDirectory}/resources/skill/weekly-report/${version}/files`;
    expect([model, Object.keys(agents)]).toEqual(['m', ['other', memberId, runtimeAgentId]]);
    // The helper asks for ~1.0.0 and gets 1.0.0, while the lead accepts any version and gets
    // 1.1.0. Both versions lie side by side in the cache, so neither agent sees the other's.
    expect(members[0]?.skillPaths).toEqual([`${skillFolder('1.0.0')}/SKILL.md`]);
    expect(agents[runtimeAgentId].system).toContain(
      `1. ${memberId}（A sample.）\n\n按需使用 read 读取技能入口：${skillFolder('1.1.0')}/SKILL.md`,
    );
    expect(agents[memberId]).toMatchObject({ mode: 'subagent', hidden: true });
    // The agent may read its skill but not edit it. An edit would make the cached files differ
    // from their digests, and the next session check would refuse the team.
    expect(agents[memberId].permissions).toContainEqual({
      action: 'edit',
      resource: `${skillFolder('1.0.0')}/**`,
      effect: 'deny',
    });
  });

  test('may have at most 64 resources', async () => {
    // The list has 64 entries, s0 to s63, one fewer than the list of 65 that is refused as
    // invalid. The installation still finds more than 64 resources, so it counts more than the
    // listed skills.
    const slugs = Array.from({ length: 64 }, (_, index) => `s${index}`);
    for (const slug of slugs) await publish('skill', skillVersion('1.0.0', { 'SKILL.md': slug }), slug);
    await publish(
      'agent',
      agentVersion(
        '1.0.0',
        'sample',
        AGENT,
        slugs.map((slug) => needs('skill', slug)),
      ),
    );
    await expect(prepare().teams.install('sample')).rejects.toThrow('Agent 资源依赖超过 64 项');
  });

  test('gets no session while a required MCP server is not connected', async () => {
    const createSession = vi.fn();
    const { teams } = prepare({ createSession, mcpStatus: async () => [{ name: 'clock', status: 'failed' }] });
    // The runtime does not report the optional server at all, and the refusal must still name only
    // the required one.
    await publish(
      'agent',
      agentVersion('1.0.0', 'sample', AGENT, [needs('mcp', 'clock'), needs('mcp', 'feishu-lark-cli', '*', false)]),
    );
    await expect(teams.summon({ ...inWorkspace, slug: 'sample' })).rejects.toMatchObject({
      message: '必需 MCP 未连接：clock@1.0.0。请先在当前项目安装或完成授权后重试',
      requiredMcps: [{ slug: 'clock', version: '1.0.0' }],
    });
    // The check of the servers must come before the session is created, or a refused summon would
    // leave an unusable session behind.
    expect(createSession).not.toHaveBeenCalled();
  });

  test('is downloaded once, gets its name later, and is available to its sessions without the hub', async () => {
    const { teams } = prepare(connected);
    // Only the request for the team's details fails. The package can still be fetched, and the
    // slug stands in for the missing name.
    await cloud.control('POST', 'fault', { path: `${API}/agents/report-team`, status: 500 });
    // Both summons start together and an installation follows, yet only one download may reach the
    // hub. The second call also brings its own name with spaces around it.
    const [{ team, session }] = await Promise.all([
      teams.summon({ ...inWorkspace, slug: 'report-team' }),
      teams.summon({ ...inWorkspace, slug: 'report-team', displayName: ' 甲 ' }),
    ]);
    await teams.install('report-team');
    const requests = await cloud.control<{ path: string }[]>('GET', 'requests');
    expect(requests.filter(({ path }) => path.includes('/download'))).toHaveLength(1);
    // In this setup the session's id equals its title. The first one uses the slug, and the other
    // is later found under the trimmed name.
    expect(session.id).toBe('Agent · report-team');

    const binding = (id: string) => teams.prepareSession('ws', id, '/work');
    // The hub has two seconds to return the name. A busy machine may miss that, and then the next prompt asks again.
    await expect
      .poll(() => binding(session.id))
      .toMatchObject({
        teamDisplayName: '报告小组',
        runtimeAgentId: team.runtimeAgentId,
      });
    // From here on the hub fails for every path. A new summon needs the hub and is rejected, but
    // existing sessions must work from the cache and keep their names.
    await cloud.control('POST', 'fault', { path: `${API}/*`, status: 500, times: 99 });
    await expect(teams.summon({ ...inWorkspace, slug: 'report-team' })).rejects.toThrow('(500)');
    expect((await binding(session.id))?.teamDisplayName).toBe('报告小组');
    expect((await binding('甲'))?.teamDisplayName).toBe('甲');
    // A session that was not made by a summon has no team, which is an answer and not an error.
    expect(await binding('another session')).toBeNull();
  });

  test('knows its own MCP entry again, whichever program ran the script when it was written', async () => {
    const ensureMcp = vi.fn<AgentTeamRuntime['ensureMcp']>(async () => {});
    const { teams } = prepare({ ...connected, ensureMcp });
    await teams.summon({ ...inWorkspace, slug: 'report-team' });
    // The fourth argument is the entry to write, and the fifth lists older entries that may be
    // replaced by it. There the executable is the placeholder {node}, so an entry matches by its
    // script even if another program had run it.
    const [, , , entry, replaceable] = ensureMcp.mock.calls[0] ?? [];
    expect(replaceable).toEqual([{ ...entry, command: ['{node}', expect.stringMatching(/word-count\.mjs$/)] }]);
  });

  // Changes the last byte and keeps the length, so a check of the size finds nothing and only the
  // digest can. The bytes 1, 2, 3 become 3, 2, 1, then 0x41, 2, 1, and at last 1, 2, 0x41.
  const flipByte = (path: string) => writeFileSync(path, readFileSync(path).reverse().fill(0x41, 0, 1).reverse());
  // The cache folder is known only after the summon, so a row holds a function that waits for it.
  const at = (path: string, change: (path: string) => void) => (cache: string) => change(join(cache, path));
  // The rows cover changed content, extra files and folders, a second hard link, changed settings
  // and missing parts. The hard link leaves the content as it is and only raises the file's link
  // count.
  test.each<[slug: string, refusal: string, (cache: string) => void]>([
    ['report-team', '文件大小或摘要不匹配：agents/lead.md', at('package/agents/lead.md', flipByte)],
    [
      'report-team',
      '缓存含链接、清单外文件或大小不符',
      at('package/agents/more.md', (path) => writeFileSync(path, 'x')),
    ],
    [
      'report-team',
      '缓存含链接、清单外文件或大小不符',
      at('package/agents/lead.md', (path) => linkSync(path, join(testFolder(), 'x'))),
    ],
    ['report-team', '缓存含清单外目录', at('package/more', mkdirSync)],
    ['report-team', 'Agent 缓存配置校验失败，请重新召唤', at('agents.json', (path) => appendFileSync(path, ' '))],
    [
      'report-team',
      '会话选用的 Agent 版本缓存已缺失，请重新召唤',
      at('.', (path) => rmSync(path, { recursive: true })),
    ],
    ['writing-team', '资源下载摘要或大小校验失败', at('resources/agent/proofreader/1.0.0/payload', flipByte)],
    [
      'writing-team',
      '技能文件摘要或大小不匹配: template.md',
      at('resources/skill/weekly-report/1.1.0/files/template.md', flipByte),
    ],
    ['writing-team', '解压内容缺少清单中的文件', at('resources/skill/weekly-report/1.1.0/files/template.md', rmSync)],
  ])('%s with a changed cache is refused until it is summoned again: %s', async (slug, refusal, change) => {
    const { teams } = prepare(connected);
    const { team, session } = await teams.summon({ ...inWorkspace, slug });
    change(team.cacheDirectory);
    await expect(teams.prepareSession('ws', session.id, '/work')).rejects.toThrow(refusal);
    // This summon is for another session, but it repairs the cache that both share.
    await teams.summon({ ...inWorkspace, slug, displayName: 'another session' });
    // The first session works again without a summon of its own, because the repaired team has the
    // same fingerprint.
    expect(await teams.prepareSession('ws', session.id, '/work')).toMatchObject({ fingerprint: team.fingerprint });
  });
});

test(`after ${KILLS} kills during installations, no incomplete package is used`, async () => {
  const { folder, skillsFolder, hub, skills, teams } = prepare();
  // The spy lets the calls through and only records them, so that the children can later install
  // without the hub.
  const request = vi.spyOn(hub, 'ostrelRequest');
  // Every file of a version contains that version's number. A folder with files from two versions
  // can then be told from a complete one.
  const names = ['SKILL.md', ...Array.from({ length: 8 }, (_, index) => `notes/${index}.md`)];
  for (const version of ['1.0.0', '2.0.0']) {
    await publish('skill', skillVersion(version, Object.fromEntries(names.map((name) => [name, version]))));
    await skills.downloadSkill('sample', undefined, version);
  }
  const slugs = ['report-team', 'writing-team'];
  const installTeams = () => Promise.all(slugs.map((slug) => teams.install(slug)));
  const records = await installTeams();

  const [program, answersFile] = [join(folder, 'installer.mjs'), join(folder, 'answers')];
  const { calls, settledResults } = request.mock;
  // The key is the request as JSON and the value is what its promise resolved to, which
  // settledResults holds and results does not.
  const answers = new Map(calls.map(([asked], index) => [JSON.stringify(asked), settledResults[index]?.value]));
  // The V8 format keeps a Map and binary data, which JSON would lose.
  writeFileSync(answersFile, serialize(answers));
  const input = fileURLToPath(new URL('./testing/package-installer.ts', import.meta.url));
  // The installer becomes a single plain script, so each child starts without the TypeScript
  // sources.
  await build({ input, platform: 'node', external: ['undici'], output: { file: program, codeSplitting: false } });

  const parents = [skillsFolder, ...records.map(({ cacheDirectory }) => dirname(cacheDirectory))];
  // A name that starts with a dot marks an installation that did not finish.
  const hasLeftovers = (parent: string) => readdirSync(parent).some((name) => name.startsWith('.'));
  // Continue until the skill and each team have been killed during an installation.
  let notInterrupted = parents;
  // The remainder of 3 picks the package: kill 0 takes the skill, 1 report-team, 2 writing-team,
  // and 3 the skill again. After 100 kills the loop goes on only while some folder has never shown
  // a leftover.
  for (let kill = 0; kill < KILLS || notInterrupted.length > 0; kill++) {
    // The skill, which has no slug here, and the teams are installed alternately.
    const teamSlug = ['', ...slugs][kill % parents.length] ?? '';
    const child = spawn(process.execPath, [program, folder, answersFile, teamSlug], {
      env: {},
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    // Stops the child even if an expectation fails before the timer does.
    onTestFinished(() => void child.kill('SIGKILL'));
    // Choose any moment of the next installation, however fast the machine is.
    child.stdout.once('data', (ms) => setTimeout(() => child.kill('SIGKILL'), randomInt(Number.parseInt(ms, 10) + 1)));
    // An exit code here would mean that the installer ended by itself, through an error or because
    // it was done, and that nothing was interrupted.
    expect(await once(child, 'close')).toEqual([null, 'SIGKILL']);
    // The folders must be inspected before the recovery below, which may clear the traces.
    notInterrupted = notInterrupted.filter((parent) => !hasLeftovers(parent));

    // Do what the next start of the program does.
    await skills.recoverInterruptedInstalls();
    // The recovery may settle on either version, but every file must then belong to the one that
    // the install record names.
    const { version } = readJson(skillsFolder, 'sample/.velmor-install.json');
    expect(names.map((name) => readFileSync(join(skillsFolder, 'sample', name), 'utf8'))).toEqual(
      names.map(() => version),
    );
    expect(readJson(folder, 'skillSetting/localSkills.json')).toHaveLength(1);
    expect(Object.keys(readJson(folder, 'config/zarn.jsonc').agents)).toEqual(
      expect.arrayContaining(records.map(({ runtimeAgentId }) => runtimeAgentId)),
    );
    // Check the files directly, because an installation would replace a damaged version.
    for (const record of records) if (existsSync(record.cacheDirectory)) await verifyTeam(record);
  }

  // Empties the caches so that the teams are really installed again. A kill may have left no
  // folder, which force tolerates.
  for (const { cacheDirectory } of records) rmSync(cacheDirectory, { recursive: true, force: true });
  await installTeams();
  // By now the recovery and the new installations must have cleared what the kills left in all
  // three places.
  expect(parents.filter(hasLeftovers)).toEqual([]);
});
