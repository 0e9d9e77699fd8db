/*
 * Exercises the path of a skill from its folder to a prompt, on real files in fresh test folders.
 * The first group packs folders, the second materializes packages as read-only copies and damages
 * them, and the last two cover the catalogue's listing and its normalizing of an employee's
 * capabilities. Most refusal tests start from a sound skill and change one thing, so that the
 * expected message points to a single check. Links, pipes and mode bits are made for real, so the
 * tests need a POSIX system with `mkfifo`.
 */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  cpSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { EmployeeCatalogue } from './employee-catalogue.ts';
import { DEFAULT_ROLE_ID, officialSkills } from './role-catalogue.ts';
import { readSkillPackage, skillPackageHash } from './skill-package.ts';
import { SkillSnapshots } from './skill-snapshots.ts';

const PUBLISHED = join(import.meta.dirname, '../../../../platform/cloud/published/hub/skills');

/**
 * The mode takes effect only when the file is created. Overwriting an existing file keeps its old
 * mode.
 */
function write(path: string, content: string | Buffer, mode?: number): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content, { mode });
}

/**
 * The name in the front matter equals the folder's name, because packing refuses a skill where
 * they differ.
 */
function addSkill(root: string, name: string, description = `about ${name}`): string {
  const folder = join(root, name);
  write(join(folder, 'SKILL.md'), `---\nname: ${name}\ndescription: ${description}\n---\nDo it.\n`);
  return folder;
}

describe('packages', () => {
  test('take every file in a fixed order, and leave hidden ones out', () => {
    const folder = addSkill(testFolder(), 'notes');
    write(join(folder, 'a/z.txt'), 'z');
    // These bytes are not valid UTF-8, so they would not survive a detour through text. As base64,
    // 00 FF is "AP8=".
    write(join(folder, 'a.txt'), Buffer.from([0, 255]));
    write(join(folder, 'run.sh'), 'true', 0o755);
    write(join(folder, '.env'), 'SECRET=1');
    write(join(folder, '.git/config'), 'secret');

    const skill = readSkillPackage(folder, { version: '2' });
    expect(skill).toMatchObject({ id: 'notes', description: 'about notes', version: '2' });
    // Names are sorted folder by folder: "a" comes before "a.txt", so "a/z.txt" does too. Sorting
    // whole paths would swap them, because "." sorts before "/".
    expect(skill.package.files.map(({ path, executable }) => [path, executable])).toEqual([
      ['SKILL.md', false],
      ['a/z.txt', false],
      ['a.txt', false],
      ['run.sh', true],
    ]);
    expect(skill.package.files[2]?.base64).toBe('AP8=');
    expect(readSkillPackage(folder).version).toBe(`sha256:${skill.package.hash.slice(0, 12)}`);
  });

  // The sizes sit just past each limit. The entry sorts before "b" and takes the first of 512
  // places, so the last of the 512 added files is one too many. Likewise the entry's own bytes
  // push the 8 MiB file over the total, and 65,537 is one byte more than 64 KiB.
  test.each<[string, (folder: string) => void, string]>([
    ['a link', (folder) => symlinkSync('/etc/passwd', join(folder, 'b')), '技能包不支持符号链接：b'],
    ['a pipe', (folder) => execFileSync('mkfifo', [join(folder, 'b')]), '技能包包含不支持的文件：b'],
    ['too many files', (folder) => addFiles(join(folder, 'b'), 512), '512 个文件'],
    ['too many bytes', (folder) => write(join(folder, 'b'), Buffer.alloc(8 * 1024 * 1024)), '超过 8 MiB'],
    ['a long entry', (folder) => write(join(folder, 'SKILL.md'), Buffer.alloc(65_537)), '技能入口超过 64 KiB'],
    ['no entry', (folder) => rmSync(join(folder, 'SKILL.md')), '技能包缺少 SKILL.md'],
    ['no front matter', (folder) => write(join(folder, 'SKILL.md'), 'text'), '技能格式不合法：'],
    [
      'another name',
      (folder) => write(join(folder, 'SKILL.md'), '---\nname: other\ndescription: d\n---\n'),
      '技能名称须与目录名一致',
    ],
    ['a link in its place', swapForLink, '目录不合法'],
  ])('are refused with %s', (_, damage, message) => {
    const folder = addSkill(testFolder(), 'notes');
    damage(folder);
    expect(() => readSkillPackage(folder)).toThrow(message);
  });
});

describe('snapshots', () => {
  // The skill is packed into memory here, so copies are later written from the package and not
  // from this folder. The snapshot root does not exist yet, which makes the first copy create it
  // along with its parent.
  function snapshotOf(build: (folder: string) => void = () => {}) {
    const folder = addSkill(testFolder(), 'notes');
    build(folder);
    const snapshots = new SkillSnapshots(join(testFolder(), 'velmor-data/snapshots'));
    return { skill: readSkillPackage(folder), snapshots };
  }

  test.each<[string, (folder: string) => void]>([
    [
      'an edited file',
      (folder) => {
        // The copy is read-only, so it must be made writable first. Afterwards the mode is put
        // back and "evil" is as long as "true", so only a comparison of the bytes can notice the
        // edit.
        chmodSync(join(folder, 'a/run.sh'), 0o700);
        write(join(folder, 'a/run.sh'), 'evil');
        chmodSync(join(folder, 'a/run.sh'), 0o500);
      },
    ],
    ['a writable file', (folder) => chmodSync(join(folder, 'SKILL.md'), 0o600)],
    ['an added file', (folder) => write(join(folder, 'a/more'), '')],
    ['a removed file', (folder) => rmSync(join(folder, 'a/run.sh'))],
    ['a file that no longer runs', (folder) => chmodSync(join(folder, 'a/run.sh'), 0o400)],
    ['a link to the same text', (folder) => swapForLink(join(folder, 'SKILL.md'))],
    ['a link in its place', (folder) => swapForLink(folder)],
  ])('are rebuilt after %s', (_, damage) => {
    const { skill, snapshots } = snapshotOf((folder) => write(join(folder, 'a/run.sh'), 'true', 0o755));
    const entry = snapshots.materializeSkillSnapshot(skill);
    expect(entry).toBe(join(snapshots.root, `notes-${skill.package.hash}/SKILL.md`));
    // A rebuild moves a new folder into place, which has another inode. The same number after the
    // second call shows that an intact copy is left alone.
    const created = statSync(dirname(entry)).ino;
    snapshots.materializeSkillSnapshot(skill);
    expect(statSync(dirname(entry)).ino).toBe(created);

    damage(dirname(entry));
    expect(snapshots.materializeSkillSnapshot(skill)).toBe(entry);
    const files = readdirSync(dirname(entry), { recursive: true, withFileTypes: true }).filter((file) => file.isFile());
    const modes = files.map((file) => [file.name, statSync(join(file.parentPath, file.name)).mode & 0o777]);
    // The comparison is exact, so it also fails if the added file "more" survives the rebuild.
    expect(Object.fromEntries(modes)).toEqual({ 'SKILL.md': 0o400, 'run.sh': 0o500 });
    expect(readFileSync(join(dirname(entry), 'a/run.sh'), 'utf8')).toBe('true');
    // Staging folders start with a dot, and none may remain after a rebuild.
    expect(readdirSync(snapshots.root).filter((name) => name.startsWith('.'))).toEqual([]);
  });

  // The last path is harmless by itself but duplicates the entry. The others climb out, have an
  // empty or "." segment, or contain a colon or backslash.
  test.each(['../a', '/a', 'a//b', 'a/./b', 'C:/a', 'a\\b', 'SKILL.md'])('write no file to %j', (path) => {
    const { skill, snapshots } = snapshotOf();
    const files = [...skill.package.files, { path, base64: '', executable: false }];
    // The hash is computed again for the forged list, so that the path check is reached. The
    // second expectation keeps the old hash and therefore fails earlier, at the comparison of
    // hashes.
    const forged = { ...skill, package: { ...skill.package, files, hash: skillPackageHash(files) } };
    expect(() => snapshots.materializeSkillSnapshot(forged)).toThrow('技能快照文件路径不合法');
    expect(() => snapshots.materializeSkillSnapshot({ package: { ...skill.package, files } })).toThrow('校验失败');
  });

  test('are named in the prompt, where an old skill without a package stands in full', () => {
    const { skill, snapshots } = snapshotOf();
    const entry = JSON.stringify(snapshots.materializeSkillSnapshot(skill));
    // The copy's path depends only on the package's name and hash, so the changed version and
    // description still lead to the same entry. Of the 600 characters, 512 are shown.
    const block = snapshots.skillPromptBlock({ ...skill, version: '1.0', description: 'd'.repeat(600) });
    expect(block).toBe(`【notes 1.0】\n适用条件：${'d'.repeat(512)}\n技能入口：${entry}`);
    const old = { ...skill, package: undefined, version: '1.0', instruction: '做。' };
    expect(snapshots.skillPromptBlock(old)).toBe('【notes 1.0】做。');
  });
});

describe('the catalogue', () => {
  test('reads every official skill that the hub publishes', () => {
    const root = testFolder();
    const catalogue = new EmployeeCatalogue(() => [root]);
    // The official skills are listed even when no folder holds them, with an empty version.
    expect(catalogue.listCatalogSkills().map(({ installed, version }) => [installed, version])).toEqual(
      Array(4).fill([false, '']),
    );
    // Copies the published folders under the versions that the role catalogue names, so a version
    // without a published folder fails here.
    for (const { id, version } of officialSkills.values()) {
      cpSync(join(PUBLISHED, id, version), join(root, id), { recursive: true });
      write(join(root, id, '.velmor-install.json'), JSON.stringify({ slug: id, version }));
    }
    for (const { id, name, version, description } of officialSkills.values()) {
      expect(catalogue.findSkill(id)).toMatchObject({ id, name, version, description });
    }
    expect(catalogue.listCatalogSkills()).toHaveLength(4);
    expect(catalogue.listCatalogSkills()[3]).toMatchObject({ id: 'mr-description', version: '1.2.0', installed: true });
  });

  test('offers sound global skills, of two with one name the first', () => {
    const folder = testFolder();
    const [first, second] = [join(folder, 'first'), join(folder, 'second')];
    const receipt = (skill: string, content: object) =>
      write(join(skill, '.velmor-install.json'), JSON.stringify(content));
    receipt(addSkill(first, 'b'), { slug: 'b', version: '3.1' });
    // This receipt names another skill, so its version must not be used: the listing below expects
    // "installed" for "a", not "9".
    receipt(addSkill(first, 'a'), { slug: 'other', version: '9' });
    addSkill(second, 'b', 'hidden');
    addSkill(second, 'c');
    addSkill(second, '.hidden');
    addSkill(second, 'Bad_Name');
    // A linked skill folder and, below, a folder whose entry is a link must both stay out of the
    // listing.
    symlinkSync(join(first, 'a'), join(second, 'linked'));
    mkdirSync(join(second, 'd'));
    symlinkSync(join(second, 'c/SKILL.md'), join(second, 'd/SKILL.md'));
    // The pipe does not keep this skill out of the listing. It surfaces only when the skill is
    // looked up, which throws.
    execFileSync('mkfifo', [join(addSkill(second, 'broken'), 'pipe')]);

    // The first folder does not exist, which must not disturb the others.
    const catalogue = new EmployeeCatalogue(() => [join(folder, 'none'), first, second]);
    // The first four entries are the official skills.
    expect(catalogue.listCatalogSkills().slice(4)).toEqual(
      [
        ['a', 'installed'],
        ['b', '3.1'],
        ['broken', 'installed'],
        ['c', 'installed'],
      ].map(([name, version]) => {
        return { id: `global:${name}`, name, description: `about ${name}`, version, source: 'global', installed: true };
      }),
    );
    // Looking a skill up gives a version derived from its content, where the listing only says
    // "installed".
    expect(catalogue.findSkill('global:a')).toMatchObject({
      id: 'global:a',
      version: expect.stringMatching(/^sha256:\w{12}$/),
    });
    expect([catalogue.findSkill('a'), catalogue.findSkill('global:none')]).toEqual([null, null]);
    expect(() => catalogue.findSkill('global:broken')).toThrow('不支持的文件：pipe');
  });
});

describe('capabilities', () => {
  // Builds a new folder with the same single skill on each call, so no test depends on another
  // one's files.
  const root = () => {
    const folder = testFolder();
    addSkill(folder, 'own');
    return folder;
  };
  const normalize = (capabilities?: unknown, check?: boolean) =>
    new EmployeeCatalogue(() => [root()]).normalizeCapabilities(capabilities, DEFAULT_ROLE_ID, check);

  test('have the defaults of the role', () => {
    expect(normalize()).toEqual({
      skillIds: ['bug-analysis', 'test-strategy', 'code-delivery', 'mr-description'],
      workflowId: 'software-bug-fix-v1',
      projectSkillsEnabled: false,
      memory: { enabled: true, limit: 5 },
      knowledge: {},
    });
  });

  test('know each skill by one id, and read the same when they are read again', () => {
    // "global:bug-analysis" and "bug-analysis" mean the same official skill and collapse into one,
    // while "software-task" is dropped. The two knowledge paths are equal once trimmed.
    const stored = normalize({
      skillIds: ['global:bug-analysis', 'global:own', 'software-task', 'bug-analysis'],
      knowledge: { ws: [' docs/guide.MD', 'docs/guide.MD '] },
    });
    expect(stored).toMatchObject({ skillIds: ['bug-analysis', 'global:own'], knowledge: { ws: ['docs/guide.MD'] } });
    // The employee store normalizes capabilities on saving and again on each read, so a second
    // pass must change nothing.
    expect(normalize(stored)).toEqual(stored);
    // Without the check a skill that is gone keeps its id, which lets stored employees still be
    // read.
    expect(normalize({ skillIds: ['global:gone'] }, false).skillIds).toEqual(['global:gone']);
  });

  const knowledge = (path: unknown) => ({ knowledge: { ws: [path] } });
  // The two rows with many skills belong together. 31 ids exceed the limit, but "software-task"
  // plus 30 others do not, because it is dropped before counting. That row fails only because the
  // others are not installed.
  test.each<[unknown, string]>([
    [[], '能力配置不合法'],
    [{ skillIds: ['../own'] }, '技能未安装或不合法'],
    [{ skillIds: ['global:gone'] }, '技能未安装或已停用'],
    [{ skillIds: range(31).map((n) => `global:s${n}`) }, '最多配置 30 项技能'],
    [{ skillIds: ['software-task', ...range(30).map((n) => `global:s${n}`)] }, '技能未安装或已停用'],
    [{ workflowId: 'other' }, '工作流与当前岗位不兼容'],
    [{ projectSkillsEnabled: 1 }, '项目技能配置不合法'],
    [{ memory: { enabled: true, limit: 11 } }, '记忆条数须为 1 至 10'],
    [{ memory: { enabled: true, limit: 1.5 } }, '记忆条数须为 1 至 10'],
    [{ knowledge: [] }, '知识来源配置不合法'],
    ...['docs/../outside.md', '/etc/notes.md', ' /etc/notes.md', 'C:notes.md', 'notes.pdf', 'a\n.md', 7].map(
      (path): [unknown, string] => [knowledge(path), '知识来源须为项目内的 Markdown 或文本相对路径'],
    ),
    [{ knowledge: { ws: range(6).map((n) => `${n}.md`) } }, '每个项目最多 5 份'],
  ])('%j are refused', (capabilities, message) => {
    expect(() => normalize(capabilities)).toThrow(message);
  });
});

function range(length: number): number[] {
  return [...Array(length).keys()];
}

/**
 * The content stays reachable under the old path, so only a check that does not follow links can
 * tell the difference.
 */
function swapForLink(path: string): void {
  const target = join(testFolder(), 'moved');
  renameSync(path, target);
  symlinkSync(target, path);
}

/**
 * The files are empty, so they reach the limit on the count without touching the one on bytes.
 */
function addFiles(folder: string, count: number): void {
  for (const n of range(count)) write(join(folder, `${n}`), '');
}
