// Packages that the program must refuse, each sound but for one fault. A test publishes one with POST /__dev/hub.
import {
  agentVersion,
  type Dependency,
  type Download,
  mcpVersion,
  type PackageFiles,
  type Packer,
  skillVersion,
  type Team,
  teamVersion,
} from '../hub/package-formats.ts';
import { type ArchiveEntry, zipArchive } from '../hub/zip-archive.ts';

export const SAMPLE = { slug: 'sample', version: '1.0.0' };

/**
 * The fault names the case. The reason is the text with which the rules in package-rules.ts refuse
 * the package.
 */
type Case = [fault: string, download: Download, reason: string];

const { slug, version } = SAMPLE;
/**
 * The upper 16 bits hold the Unix file mode. Their first hex digit is `a` for a link, where
 * `unzip` accepts only `8`, a regular file.
 */
const SYMBOLIC_LINK = 0xa1ff0000;
const SKILL = `---\nname: ${slug}\ndescription: A sample.\n---\n# Sample\n`;
const AGENT = '---\ndescription: A sample.\n---\nBe helpful.\n';
/**
 * Refused because a header named Authorization holds a literal value instead of an `{env:...}`
 * reference. It serves both as a package of its own and as a file inside a team.
 */
const CLEAR_TOKEN = { type: 'remote', url: 'https://example.com/mcp', headers: { Authorization: 'Bearer abc' } };
const ZIP_FEATURES = 'ZIP 加密、扩展字段、ZIP64、描述符、压缩方法或大小无效';
const NO_LINKS = '仅允许普通文件，不接受链接或特殊文件';

/** The body of POST /__dev/hub. */
export function publication(kind: string, { content, ...download }: Download): object {
  // The content is bytes, which JSON cannot carry, so it travels as base64. All else goes out as
  // the download has it, including a record or checksum that was made wrong on purpose.
  return { kind, ...SAMPLE, ...download, content: Buffer.from(content).toString('base64') };
}

/**
 * Changes a copy of the record and leaves the content and its checksum as they were, so that the
 * record contradicts what is really packed.
 */
function withRecord(download: Download, changes: object): Download {
  return { ...download, record: { ...download.record, ...changes } };
}

/** Packs the last entry otherwise than it is listed. */
function spoilLast(changes: Partial<ArchiveEntry>): Packer {
  // The last entry is found by identity. In `skill()` that is note.md and in `team()`
  // agents/a1.md, which is why the expected reasons name these files.
  return (entries) => zipArchive(entries.map((entry) => (entry === entries.at(-1) ? { ...entry, ...changes } : entry)));
}

function skill(files: PackageFiles = {}, pack?: Packer): Download {
  // The given files come last, so they add to the two standard ones or replace them. The three
  // bytes of note.md matter: "abcd" and "ab" break the listed size, while "abd" keeps the size and
  // breaks only the digest.
  return skillVersion(version, { 'SKILL.md': SKILL, 'note.md': 'abc', ...files }, pack);
}

/**
 * `entry` overrides single options of a valid remote server. `key` is the name inside the
 * configuration, which must equal the slug, so passing another one is a fault in itself.
 */
function mcp(entry: object = {}, key = slug): Download {
  return mcpVersion(version, key, { type: 'remote', url: 'https://example.com/mcp', ...entry });
}

/**
 * By default a required agent, which makes the package that lists it a team. The rules look it up
 * in the hub, so the sound package passes only if the hub has a proofreader of major version 1
 * that is no team itself.
 */
function needs(changes: Partial<Dependency> = {}): Dependency {
  return { kind: 'agent', slug: 'proofreader', versionRange: '^1.0.0', required: true, ...changes };
}

function agent(...dependencies: Dependency[]): Download {
  return agentVersion(version, slug, AGENT, dependencies);
}

/**
 * `size` counts the entry agent too: 2 gives a0, who leads, and a1. The limit is 17, so the sound
 * packages use 1 and 17, and 18 is the first size refused.
 */
function team({ size = 2, changes = {}, files = {}, pack = zipArchive as Packer } = {}): Download {
  const agents = Array.from({ length: size }, (_, at) => ({ id: `a${at}`, entry: `agents/a${at}.md`, skills: [] }));
  // `changes` comes last, so it can replace a member of the manifest, such as `entryAgentId`, or
  // add one that is not allowed, such as `author`.
  const manifest: Team = { entryAgentId: 'a0', agents, dependencies: [], ...changes };
  const entries = Object.fromEntries(agents.map(({ entry }) => [entry, AGENT]));
  // A file given under an existing path replaces its text but keeps its place in the order. Other
  // paths are appended and thereby become the last entry.
  return teamVersion(version, slug, manifest, { ...entries, ...files }, pack);
}

/** The valid packages into which the faults below are inserted. */
export const SOUND_PACKAGES: [kind: string, Download][] = [
  ['skill', skill()],
  ['mcp', mcp({ oauth: { clientId: 'velmor' }, headers: { Authorization: 'Bearer {env:TOKEN}' } })],
  ['agent', agent(needs(), needs({ kind: 'skill', slug: 'nowhere', required: false }))],
  ['agent', team({ size: 1 })],
  ['agent', team({ size: 17 })],
];

/**
 * An unlisted entry and a missing file are mirror images: the first packs `more` under a record
 * without it, the second lists `more` in the record but does not pack it.
 */
const SKILLS: Case[] = [
  ['"skill.md"', skillVersion(version, { 'skill.md': SKILL }), 'no SKILL.md'],
  ...['../x', 'a\\b', 'c:x', '/x'].map(
    (path): Case => [`the path ${path}`, skill({ [path]: 'x' }), `不安全路径：${path}`],
  ),
  ['names that differ in case', skill({ 'Note.md': 'x' }), 'names differ only in case'],
  ['a symbolic link', skill({}, spoilLast({ flaw: { attributes: SYMBOLIC_LINK } })), NO_LINKS],
  ['an unlisted entry', withRecord(skill({ more: 'x' }), skill().record), 'not the files listed'],
  ['a missing file', withRecord(skill(), skill({ more: 'x' }).record), 'not the files listed'],
  ['one byte more', skill({}, spoilLast({ content: Buffer.from('abcd') })), 'not as listed: note.md'],
  ['one byte less', skill({}, spoilLast({ content: Buffer.from('ab') })), 'not as listed: note.md'],
  ['a wrong digest', skill({}, spoilLast({ content: Buffer.from('abd') })), 'not as listed: note.md'],
  ['no checksum', { ...skill(), checksum: '' }, 'wrong checksum'],
  ['a wrong checksum', { ...skill(), checksum: '0'.repeat(64) }, 'wrong checksum'],
  ['the version "latest"', withRecord(skill(), { version: 'latest' }), 'not the version asked'],
];

/**
 * For two files, only the list is borrowed from a skill, while the content stays a single
 * configuration. Plain http is refused even for a loopback address.
 */
const MCPS: Case[] = [
  ['two files', withRecord(mcp(), { files: skill().record.files }), 'not one file'],
  ['a dependency', withRecord(mcp(), { dependencies: [needs()] }), 'an MCP package has no dependencies'],
  ['another profile', withRecord(mcp(), { profile: 'other' }), 'another profile'],
  ['another key', mcp({}, 'other'), 'the key is not the slug'],
  ['plain http', mcp({ url: 'http://127.0.0.1/mcp' }), 'no https'],
  ['oauth: true', mcp({ oauth: true }), 'unsupported option'],
  ['a token in clear', mcp(CLEAR_TOKEN), 'MCP 不能内置凭据'],
];

/**
 * `replace` with a string changes only the first line break, so `model: x` lands inside the front
 * matter. The 65 resources need not exist, because the limit of 64 is checked before the hub is
 * asked for any of them.
 */
const NATIVE_AGENTS: Case[] = [
  ['an unknown key', agentVersion(version, slug, AGENT.replace('\n', '\nmodel: x\n')), 'bad front matter'],
  [
    'no required member',
    withRecord(agent(needs({ required: false })), { agentMode: 'team' }),
    'a team needs a required member',
  ],
  ['a team as a member', agent(needs({ slug: 'writing-team' })), 'a member depends on an agent'],
  ['itself as a member', agent(needs({ slug })), 'depends on itself'],
  ['a version outside its range', agent(needs({ resolvedVersion: '2.0.0' })), 'resolved outside its range'],
  ['65 resources', agent(...Array.from({ length: 65 }, (_, at) => needs({ slug: `a${at}` }))), 'too many resources'],
  ['a range that nothing satisfies', agent(needs({ versionRange: '^2.0.0' })), 'no version satisfies'],
];

/** These reasons are the program's own, as they follow "Agent ZIP 无效：". */
const TEAMS: Case[] = [
  ['a data descriptor', team({ pack: spoilLast({ flaw: { flags: 0b1000 } }) }), ZIP_FEATURES],
  ['an extra field', team({ pack: spoilLast({ flaw: { extra: new Uint8Array(4) } }) }), ZIP_FEATURES],
  ['a byte between two entries', team({ pack: spoilLast({ flaw: { gapBefore: 1 } }) }), 'ZIP 本地头与中央目录不一致'],
  ['a symbolic link', team({ pack: spoilLast({ flaw: { attributes: SYMBOLIC_LINK } }) }), NO_LINKS],
  ['a wrong CRC-32', team({ pack: spoilLast({ flaw: { crc: 1 } }) }), 'ZIP 文件大小或 CRC32 不一致：agents/a1.md'],
  ['a zero byte', team({ files: { 'agents/a1.md': `${AGENT}\0` } }), '不接受二进制或嵌套归档：agents/a1.md'],
  ['a path that leads out', team({ files: { 'skills/../x': 'x' } }), '不安全路径：skills/../x'],
  ['an extra skill', team({ files: { 'skills/more/SKILL.md': SKILL } }), '存在未引用的 Skill 目录'],
  ['an extra agent', team({ files: { 'agents/more.md': AGENT } }), '存在未声明的 Agent 入口'],
  ['18 agents', team({ size: 18 }), '专家数量必须为 1–17（包含入口负责人）'],
  ['an unknown entry agent', team({ changes: { entryAgentId: 'nobody' } }), '入口必须指向包内唯一的专家 ID'],
  ['"single" with a member', withRecord(team(), { agentMode: 'single' }), 'API 专家类型与包内人数不一致'],
  [
    'another manifest in its record',
    withRecord(team(), { teamManifest: team({ changes: { entryAgentId: 'a1' } }).record.teamManifest }),
    '包内 manifest 与 API teamManifest 不一致',
  ],
  [
    'a token in clear',
    team({
      changes: { dependencies: [{ kind: 'mcp', slug: 'tool', version, required: true, path: 'mcps/tool.json' }] },
      files: { 'mcps/tool.json': JSON.stringify({ mcp: { tool: CLEAR_TOKEN } }) },
    }),
    'MCP 不能内置凭据',
  ],
  ['an unknown key in its manifest', team({ changes: { author: 'x' } }), '字段缺失或存在未知字段'],
];

/**
 * Native agents and teams are both published under the kind "agent". Flattening gives one object
 * per case, with its kind beside it.
 */
export const INVALID_PACKAGES = Object.entries({
  skill: SKILLS,
  mcp: MCPS,
  agent: [...NATIVE_AGENTS, ...TEAMS],
}).flatMap(([kind, cases]) => cases.map(([fault, download, reason]) => ({ kind, fault, download, reason })));
