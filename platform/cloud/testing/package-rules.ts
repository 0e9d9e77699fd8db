// What the program asks of a package, written without the code that packs them. Each rule throws its reason.
import { createHash } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { crc32, inflateRawSync } from 'node:zlib';
import type { Json } from './cloud-user.ts';

const KIB = 1024;
/**
 * A lowercase letter and 1 to 63 more characters, so 2 to 64 in all.
 */
const SLUG = /^[a-z][a-z0-9-]{1,63}$/;
const MCP_KEYS = ['type', 'url', 'command', 'enabled', 'oauth', 'headers', 'environment', 'timeout'];
const AGENT_KEYS = ['name', 'description', 'mode', 'hidden', 'prompt', 'system', 'permission', 'permissions', 'tools'];
/**
 * In sorted order, because `checkTeam` sorts the keys it finds and compares them as one text. A
 * missing key fails just as an extra one does.
 */
const MANIFEST_KEYS = 'agents,dependencies,entryAgentId,files,kind,profile,schemaVersion,slug,version';

export type Files = Map<string, Buffer>;

/** Gives the answer of the hub to a path below its root. */
export type AskHub = (path: string) => Promise<Response>;

/** Fetches a version as the program does, checks it and gives its files. */
export async function fetchChecked(ask: AskHub, kind: string, slug: string, version: string): Promise<Files> {
  // The record says what the download must be. Each rule throws at once, so the order of the
  // checks decides which reason a package with several faults gets.
  const record: Json = await (await ask(`/${kind}s/${slug}/versions/${version}`)).json();
  const download = await ask(`/${kind}s/${slug}/download?version=${version}`);
  const content = Buffer.from(await download.arrayBuffer());
  const type = { json: 'application/json', markdown: 'text/markdown' }[String(record.format)] ?? 'application/zip';
  must(SLUG.test(slug) && record.version === version, 'not the version asked');
  // Only the beginning is compared, which leaves room for a parameter such as a charset.
  must(download.headers.get('Content-Type')?.startsWith(type), 'wrong content type');
  must(download.headers.get('Content-Length') === String(content.length), 'wrong length');
  must(download.headers.get('x-checksum-sha256') === sha256(content), 'wrong checksum');

  // Skills leave before the profile is checked, so that rule holds for MCP packages and agents
  // only.
  if (kind === 'skill') return checkSkill(slug, record, content);
  must(record.profile === 'zarn-v1', 'another profile');
  if (record.format === 'zip') return checkTeam(slug, record, content);

  must(record.files.length === 1 && content.length <= 1024 * KIB, 'not one file');
  // Without an archive the download is the file itself. Under its listed path it can go through
  // the same `checkListed` as unpacked files.
  const files = new Map([[record.files[0].path, content]]);
  checkListed(files, record.files);
  if (kind === 'mcp') {
    must(record.dependencies.length === 0, 'an MCP package has no dependencies');
    checkMcp(slug, content);
  } else {
    checkAgent(content);
    await checkDependencies(ask, slug, record);
  }
  return files;
}

function checkSkill(slug: string, record: Json, archive: Buffer): Files {
  const files = unzip(archive);
  checkListed(files, record.files);
  const skill = files.get('SKILL.md');
  must(skill && skill.length <= 64 * KIB, 'no SKILL.md');
  const { name, description } = frontMatter(skill);
  must(name === slug && description, 'no employee would find this skill');
  return files;
}

function checkMcp(slug: string, file: Buffer): void {
  const { mcp } = JSON.parse(file.toString());
  // A slug contains no comma, so the joined keys equal it only if it is the one key there.
  must(Object.keys(mcp).join() === slug, 'the key is not the slug');
  const entry = mcp[slug];
  must(Object.keys(entry).every((key) => MCP_KEYS.includes(key)) && entry.oauth !== true, 'unsupported option');
  // A remote entry needs no command and, in the next rule, a local one needs no address. Any other
  // type would have to satisfy both.
  must(entry.type === 'remote' || entry.command.every((word: string) => /^[^\r\n\0]+$/.test(word)), 'bad command');
  must(entry.type === 'local' || entry.url.startsWith('https://'), 'no https');
  // Absent headers or environment add nothing here. `Bearer {env:TOKEN}` passes under the name
  // Authorization, `Bearer abc` does not.
  for (const [name, value] of Object.entries({ ...entry.headers, ...entry.environment }))
    must(!/token|authorization/i.test(name) || String(value).includes('{env:'), 'MCP 不能内置凭据');
}

/**
 * A missing file is allowed as an argument and fails: it yields no keys, hence no description.
 * `checkTeam` relies on this for agents whose entry is not in the archive.
 */
function checkAgent(file: Buffer | undefined): void {
  const definition = frontMatter(file);
  must(definition.description && Object.keys(definition).every((key) => AGENT_KEYS.includes(key)), 'bad front matter');
}

async function checkDependencies(ask: AskHub, root: string, { agentMode, dependencies }: Json): Promise<void> {
  // Only a required agent makes a team. Skills and optional agents leave the mode at "single".
  const leads = dependencies.some(({ kind, required }: Json) => kind === 'agent' && required);
  must(agentMode === (leads ? 'team' : 'single'), 'a team needs a required member');
  must(dependencies.length <= 64, 'too many resources');
  for (const { kind, slug, versionRange, resolvedVersion, required } of dependencies) {
    must(slug !== root, 'depends on itself');
    // The samples use no range but "^1.0.0" and "^2.0.0".
    const fits = (version: string) => version.split('.')[0] === versionRange[1];
    // `versionRange[1]` is the digit after the caret: "^1.0.0" gives "1", which "1.4.2" fits and
    // "2.0.0" does not.
    must(!resolvedVersion || fits(resolvedVersion), 'resolved outside its range');
    const latest: Json = await (await ask(`/${kind}s/${slug}/versions/latest`)).json();
    // A resource without a latest version falls back to an empty text, which fits no range. That
    // is fatal only if the resource is required.
    must(!required || fits(latest.version ?? ''), 'no version satisfies');
    // This holds for optional agents too, and keeps teams one level deep.
    must(kind !== 'agent' || latest.agentMode === 'single', 'a member depends on an agent');
  }
}

function checkTeam(slug: string, record: Json, archive: Buffer): Files {
  must(isDeepStrictEqual(record.archive, { size: archive.length, sha256: sha256(archive) }), 'wrong archive');
  must(archive.length <= 512 * KIB && record.files.length <= 128, 'too large');
  const files = unzip(archive);
  checkListed(files, record.files);
  for (const [path, content] of files) {
    must(content.length > 0 && content.length <= 64 * KIB, `empty or too large: ${path}`);
    must(!content.includes(0), `不接受二进制或嵌套归档：${path}`);
  }

  const manifest = JSON.parse(String(files.get('manifest.json')));
  const { agents, dependencies } = manifest;
  // Comes before the members are used, so the rules below can count on all nine keys being there.
  must(Object.keys(manifest).sort().join() === MANIFEST_KEYS, '字段缺失或存在未知字段');
  must(manifest.schemaVersion === 2 && manifest.slug === slug && manifest.version === record.version, 'wrong manifest');
  must(agents.length >= 1 && agents.length <= 17, '专家数量必须为 1–17（包含入口负责人）');
  must(
    agents.some(({ id }: Json) => id === manifest.entryAgentId),
    '入口必须指向包内唯一的专家 ID',
  );
  const skills: string[] = agents.flatMap((agent: Json) => agent.skills);
  // Every file needs an owner: a skill folder that some agent names, an agent's entry, the
  // manifest itself or the path of a dependency. The slash after the folder keeps `skills/a` from
  // covering `skills/ab/x`.
  for (const path of files.keys()) {
    if (path.startsWith('skills/'))
      must(
        skills.some((skill) => path.startsWith(`${skill}/`)),
        '存在未引用的 Skill 目录',
      );
    else if (path.startsWith('agents/'))
      must(
        agents.some(({ entry }: Json) => entry === path),
        '存在未声明的 Agent 入口',
      );
    else must(path === 'manifest.json' || dependencies.some((each: Json) => each.path === path), 'a stray file');
  }
  // The opposite direction: each folder that an agent names must really hold a skill.
  must(
    skills.every((skill) => files.has(`${skill}/SKILL.md`)),
    'a skill without SKILL.md',
  );
  for (const { entry } of agents) checkAgent(files.get(entry));
  must(record.agentMode === (agents.length > 1 ? 'team' : 'single'), 'API 专家类型与包内人数不一致');
  must(isDeepStrictEqual(manifest, record.teamManifest), '包内 manifest 与 API teamManifest 不一致');
  // The manifest cannot list itself, as its digest would depend on its own text. The record did
  // list it, so it is removed only for this comparison.
  checkListed(new Map([...files].filter(([path]) => path !== 'manifest.json')), manifest.files);
  // `slug` is here that of the dependency, not of the team, so the packed configuration must use
  // the dependency's own key.
  for (const { slug, path } of dependencies) if (path) checkMcp(slug, files.get(path) ?? Buffer.from('{}'));
  return files;
}

function checkListed(files: Files, list: Json[]): void {
  // With equal counts, finding each listed path below also shows that nothing unlisted was packed.
  must(files.size === list.length, 'not the files listed');
  for (const { path, size, sha256: digest } of list) {
    const content = files.get(path);
    must(content?.length === size && content && sha256(content) === digest, `not as listed: ${path}`);
  }
}

/** As strict as the program's reader of team packages. */
function unzip(zip: Buffer): Files {
  // The end record is 22 bytes long if no archive comment follows, so it is looked for at exactly
  // that place.
  const end = zip.length - 22;
  const directory = zip.readUInt32LE(end + 16);
  must(zip.readUInt32LE(end) === 0x06054b50 && directory + zip.readUInt32LE(end + 12) === end, 'no end record');
  const files: Files = new Map();
  // Where the next local header must begin. It moves to the end of each entry's data, so entries
  // have to follow one another without a gap and in the order of the directory.
  let local = 0;
  // A central header has 46 fixed bytes and then the name: for "SKILL.md" the step is 54.
  for (let central = directory; central < end; central += 46 + zip.readUInt16LE(central + 28)) {
    const nameLength = zip.readUInt16LE(central + 28);
    const path = zip.toString('utf8', central + 46, central + 46 + nameLength);
    must(zip.readUInt32LE(central) === 0x02014b50, 'no central header');
    // The pattern already refuses backslashes, colons and a leading slash. It lets `..` through,
    // since dots are allowed in names, hence the second test.
    must(/^[\w.-]+(\/[\w.-]+)*$/.test(path) && !path.split('/').includes('..'), `不安全路径：${path}`);
    must(![...files.keys()].some((other) => other.toLowerCase() === path.toLowerCase()), 'names differ only in case');
    must(zip.readUInt32LE(central + 38) >>> 28 === 0x8, '仅允许普通文件，不接受链接或特殊文件');
    const plain = zip.readUInt16LE(central + 8) === 0 && zip.readUInt16LE(central + 30) === 0;
    must(plain && zip.readUInt16LE(central + 10) === 8, 'ZIP 加密、扩展字段、ZIP64、描述符、压缩方法或大小无效');
    // The local header holds the same 26 bytes, from the needed version to the length of the extra
    // field, two bytes earlier than the central one.
    const agrees = zip.subarray(local + 4, local + 30).equals(zip.subarray(central + 6, central + 32));
    must(zip.readUInt32LE(central + 42) === local && agrees, 'ZIP 本地头与中央目录不一致');

    const data = local + 30 + nameLength;
    local = data + zip.readUInt32LE(central + 20);
    const content = inflateRawSync(zip.subarray(data, local));
    const sound =
      content.length === zip.readUInt32LE(central + 24) && crc32(content) === zip.readUInt32LE(central + 16);
    must(sound, `ZIP 文件大小或 CRC32 不一致：${path}`);
    files.set(path, content);
  }
  // The last entry must end where the directory begins, and the end record must count as many
  // entries as were read.
  must(local === directory && files.size === zip.readUInt16LE(end + 10), 'incomplete layout');
  return files;
}

/** The top-level keys. A value with ": " or " #" in it would not be plain text to a YAML reader. */
function frontMatter(file: Buffer | undefined): Record<string, string> {
  // Something other than white space must follow the block. Without a match there are no keys, and
  // the callers refuse the file for lack of a description.
  const [, block = ''] = /^---\n(.*?)\n---\n\s*\S/s.exec(String(file)) ?? [];
  // Only lines that start with a key count, so indented ones are passed over.
  const pairs = [...block.matchAll(/^(\w+): ?(.*)$/gm)].map(([, key, value = '']) => [key, value]);
  must(
    pairs.every(([, value = '']) => !/: | #/.test(value)),
    'bad front matter',
  );
  return Object.fromEntries(pairs);
}

function sha256(content: Buffer): string {
  return createHash('sha256').update(content).digest('hex');
}

/**
 * The `asserts` type lets callers use a checked value afterwards, as `checkSkill` does with a file
 * that might be missing.
 */
function must(condition: unknown, reason: string): asserts condition {
  if (!condition) throw new Error(reason);
}
