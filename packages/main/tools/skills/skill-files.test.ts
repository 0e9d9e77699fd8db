/*
 * Tests how skills are validated, described, imported, recovered and deleted, on real files in
 * temporary folders. `testFolder` fills each file it creates with the file's own relative path, so
 * a later read shows which copy survived. Several tests are one sequence in which each step builds
 * on the files the step before has left, so their order matters.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { hostLogger } from '../../core/base/host-logger.ts';
import { testFolder } from '../../core/testing/test-folder.ts';
import { sha256 } from '../hub/digest.ts';
import { checkSkillFileList } from './skill-archive.ts';
import { deleteGlobalSkill, deleteSkillByPath, deleteWorkspaceSkill } from './skill-deletion.ts';
import { displayMetadataOf } from './skill-front-matter.ts';
import { importSkill } from './skill-import.ts';
import { SkillPlacement } from './skill-placement.ts';
import { validateSkill } from './skill-validation.ts';

const skillText = (block: string, body = '') => `---\n${block}\n---\n${body}`;

function write(path: string, text: string | Buffer): string {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
  return path;
}

describe('validation', () => {
  // An unclosed block and one closed by four dashes both count as no front matter. In the last row
  // the description is empty, and the line after it must not be taken for its value.
  test.each([
    ['My_Skill', skillText('description: d'), 'invalid_folder_name'],
    ['notes', '---\ndescription: d\n', 'invalid_frontmatter'],
    ['notes', '---\ndescription: d\n----\n', 'invalid_frontmatter'],
    ['notes', skillText('description: ""'), 'missing_description'],
    ['notes', skillText('description:\nname: notes'), 'missing_description'],
  ])('refuses %s with %j', (folder, text, code) => {
    expect(validateSkill(text, `/a/${folder}/`)).toMatchObject({ ok: false, code, folderName: folder });
  });

  // Null means that no repair is needed. A "name:" in the body does not count as the skill's name,
  // while "Name :" in the block is found and replaced. The "$&" must come through as it is, though
  // it has a special meaning in a replacement text. A byte order mark stays in front.
  test.each([
    [skillText("name: 'notes'\ndescription: d"), null],
    [skillText('description: d', 'name: body'), skillText('name: "notes"\ndescription: d', 'name: body')],
    [
      '---\r\nName : My Notes\r\ndescription: d\r\n---\r\n$&\r\n',
      '---\r\nname: "notes"\ndescription: d\r\n---\r\n$&\r\n',
    ],
    [`\uFEFF${skillText('description: d')}`, `\uFEFF${skillText('name: "notes"\ndescription: d')}`],
  ])('accepts %j and repairs it to %j', (text, repaired) => {
    const expected = { ok: true, name: 'notes', needsNameRepair: repaired !== null, repairedContent: repaired ?? text };
    expect(validateSkill(text, '/a/notes')).toMatchObject(expected);
  });

  // The digest is well formed in each row, so a refusal comes from the count, the size or the
  // path.
  const listed = (path: string, size = 1) => ({ path, size, sha256: sha256('') });
  // The first list is one file over the limit of 10,000. The size 2 ** 31 is a valid whole number,
  // but far above the 256 MiB allowed in total.
  test.each([
    [Array.from({ length: 10_001 }, (_, index) => listed(`${index}`)), '技能文件清单无效'],
    [[listed('SKILL.md', 2 ** 31)], '技能清单缺少 SKILL.md 或大小超限'],
    [[listed('SKILL.md', 1.5)], '技能文件清单无效: SKILL.md'],
    [[listed('a/b ')], '技能包包含不安全路径: a/b '],
    [[listed('a\nb')], '技能包包含不安全路径: a\nb'],
  ])('refuses file list %#', (files, message) => {
    // An error object is compared by its whole message. A plain string would also match a part,
    // and the first message is the beginning of the third.
    expect(() => checkSkillFileList({ files })).toThrow(new Error(message));
  });
});

test('reads display metadata, and writes a Chinese heading back only into a plain skill of the user', () => {
  const folder = testFolder();
  // The level-one heading has to win although another heading comes before it. Its quotation mark
  // tests the escaping when the name is written back.
  const plain = skillText('description: d\ndisplay_name: ""', '## 小节\n# 周"报 \n');
  const skill = (name: string, text = plain) => write(join(folder, '.zarn/skills', name, 'SKILL.md'), text);
  const [own, fromHub, english] = [skill('own'), skill('hub'), skill('english', skillText('a: b', '# Notes'))];
  write(join(dirname(fromHub), '.velmor-install.json'), '{}');
  const named = skill('named', skillText(`displayName: 'It''s'\ndescription_zh: "说明"`, '# 标题'));
  const outside = write(join(folder, 'docs/SKILL.md'), plain);
  const shared = write(join(folder, 'project/.zarn/skills/shared/SKILL.md'), plain);
  // This link lies inside the skills folder but its target does not: the name may be read through
  // it, but the target must stay unchanged.
  const linked = join(folder, '.zarn/skills/SKILL.md');
  symlinkSync(outside, linked);
  const missing = join(folder, '.zarn/skills/missing/SKILL.md');

  // `own` is listed twice but gives one entry. The file in "docs", given directly or by way of
  // "..", and the number 7 are left out of the result.
  const paths = [
    own,
    own,
    fromHub,
    english,
    named,
    linked,
    missing,
    outside,
    shared,
    `${folder}/.zarn/skills/../../docs/SKILL.md`,
    7,
  ];
  const globalFolder = join(folder, '.zarn/skills');
  expect(displayMetadataOf(paths, globalFolder)).toEqual({
    [own]: { displayName: '周"报' },
    [fromHub]: { displayName: '周"报', fromHub: true },
    [linked]: { displayName: '周"报' },
    [english]: { displayName: 'Notes' },
    [named]: { displayName: "It's", descriptionZh: '说明' },
    [missing]: {},
    [shared]: { displayName: '周"报' },
  });
  // The name fills the empty value as a quoted text with its inner quote escaped, and the body
  // stays as it was.
  expect(readFileSync(own, 'utf8')).toBe(skillText('description: d\ndisplay_name: "周\\"报"', '## 小节\n# 周"报 \n'));
  expect([fromHub, outside, shared].map((path) => readFileSync(path, 'utf8'))).toEqual([plain, plain, plain]);
  // One call answers for at most 500 paths. None of these files exists, and a missing file still
  // gets an entry.
  const many = Array.from({ length: 600 }, (_, index) => join(folder, `.zarn/skills/${index}/SKILL.md`));
  expect(Object.keys(displayMetadataOf(many, globalFolder))).toHaveLength(500);
});

test('imports a folder over the installed skill, and repairs its name or replaces its own files only when asked', async () => {
  const folder = testFolder(['skills/notes/kept.md', 'skills/notes/same.md', 'from/notes/same.md', 'empty/a']);
  const run = (source: string, repairName = false, replaceOwn = false) =>
    importSkill(
      { sourcePath: join(folder, source), repairName, replaceOwn },
      join(folder, 'skills'),
      new SkillPlacement(hostLogger),
    );
  const read = (path: string) => readFileSync(join(folder, path), 'utf8');
  // The text is the user's from now on, so the program must not take it for a skill of the hub.
  write(join(folder, 'skills/notes/.velmor-install.json'), '{}');
  const misnamed = skillText('name: Other\ndescription: d');
  write(join(folder, 'from/notes/SKILL.md'), misnamed);
  // One link stays within the skill and the other leads out of it. The first must keep its
  // relative text, the second must arrive as an absolute path.
  symlinkSync('same.md', join(folder, 'from/notes/link.md'));
  symlinkSync('../../empty', join(folder, 'from/notes/outside'));

  // A source that does not exist gives 404, a folder without a "SKILL.md" gives 422.
  expect([(await run('nowhere')).code, (await run('empty')).code]).toEqual([404, 422]);
  expect(await run('from/notes')).toMatchObject({ code: 409, data: { canRepair: true, frontmatterName: 'Other' } });
  expect(read('skills/notes/same.md')).toBe('skills/notes/same.md');

  // Consent to repair the name is not consent to overwrite: the import stops again and names the
  // skill in question.
  expect(await run('from/notes', true)).toMatchObject({ code: 409, data: { ownSkill: 'notes' } });
  expect(read('skills/notes/same.md')).toBe('skills/notes/same.md');

  expect(await run('from/notes', true, true)).toMatchObject({ code: 0, data: { name: 'notes', repaired: true } });
  // The import merges: a file that only the installed skill has is kept, and one that both have
  // comes from the source.
  expect(['kept.md', 'same.md', 'SKILL.md'].map((name) => read(`skills/notes/${name}`))).toEqual([
    'skills/notes/kept.md',
    'from/notes/same.md',
    skillText('name: "notes"\ndescription: d'),
  ]);
  const linkTo = (name: string) => readlinkSync(join(folder, 'skills/notes', name));
  expect([linkTo('link.md'), linkTo('outside')]).toEqual(['same.md', join(folder, 'empty')]);
  expect(readdirSync(join(folder, 'skills/notes'))).not.toContain('.velmor-install.json');
  expect(read('from/notes/SKILL.md')).toBe(misnamed);
  // Repeating the import needs no `replaceOwn`, as the installed files now equal what it brings.
  expect((await run('from/notes', true)).code).toBe(0);

  // Here the source is the installed folder itself, which must be repaired without being lost and
  // without leaving a work folder beside it.
  write(join(folder, 'skills/notes/SKILL.md'), misnamed);
  expect((await run('skills/notes', true)).msg).toBe('Skill imported and repaired');
  expect(read('skills/notes/SKILL.md')).toContain('name: "notes"');
  expect(readdirSync(join(folder, 'skills'))).toEqual(['notes']);

  // "会议" in GBK.
  const gbk = Buffer.from(skillText('name: minutes\ndescription: \xbb\xe1\xd2\xe9'), 'latin1');
  // "latin1" writes each character as one byte, so the file really holds GBK. The installed copy
  // must be UTF-8, while the source keeps its bytes.
  write(join(folder, 'from/minutes/SKILL.md'), gbk);
  expect((await run('from/minutes')).msg).toBe('Skill imported');
  expect(read('skills/minutes/SKILL.md')).toBe(skillText('name: minutes\ndescription: 会议'));
  expect(readFileSync(join(folder, 'from/minutes/SKILL.md'))).toEqual(gbk);
});

test('puts back the old version of a skill when the program died between the two renames', async () => {
  const skills = testFolder(['notes/SKILL.md']);
  await new Promise<void>((died) => {
    // The callback does the first rename itself and then never settles, so `place` can neither
    // finish nor clean up, just as after a crash.
    void new SkillPlacement(hostLogger).place(skills, 'notes', (folder) => {
      write(join(folder, 'SKILL.md'), 'new');
      renameSync(join(skills, 'notes'), join(folder, '../previous'));
      died();
      return new Promise(() => {});
    });
  });
  // A new object knows nothing of the broken run and has to find the old version on the disk.
  await new SkillPlacement(hostLogger).recover(skills);
  expect(readdirSync(skills, { recursive: true })).toEqual(['notes', 'notes/SKILL.md']);
  expect(readFileSync(join(skills, 'notes/SKILL.md'), 'utf8')).toBe('notes/SKILL.md');
});

test('deletes skills, but nothing outside that a name, a path or a link refers to', async () => {
  const folder = testFolder([
    'skills/a/SKILL.md',
    'skills/group/b/SKILL.md',
    'own/c/SKILL.md',
    'project/.zarn/zarn.jsonc',
  ]);
  const skills = join(folder, 'skills');
  // The workspace's whole skills folder is a link here, while in the global folder only the skill
  // "c" is one. The first is refused, the second is deleted as a link.
  symlinkSync(join(folder, 'own'), join(folder, 'project/.zarn/skills'));
  symlinkSync(join(folder, 'own/c'), join(skills, 'c'));

  // Joined to the folder, an empty name or "." would mean all skills, and ".." the folder above.
  // "none" is a valid name without a skill.
  for (const name of ['', '.', '..', '../own', 'group/b', 'none']) {
    await expect(deleteGlobalSkill(skills, name)).rejects.toThrow('skill directory not found');
  }
  // The paths are put together as text because `join` would resolve the ".." before the function
  // sees it.
  for (const path of ['skills/SKILL.md', 'skills/a/../../own/c/SKILL.md', 'skills/a/notes.md']) {
    await expect(deleteSkillByPath(`${folder}/${path}`)).rejects.toThrow('invalid skill path');
  }
  await expect(deleteWorkspaceSkill(join(folder, 'project'), 'c')).rejects.toThrow('symbolic link');

  await deleteGlobalSkill(skills, 'a');
  await deleteSkillByPath(join(skills, 'group/b/SKILL.md'));
  await deleteSkillByPath(join(skills, 'c/SKILL.md'));
  // The emptied group folder stays, since only the skill's own folder is deleted.
  expect(readdirSync(skills, { recursive: true })).toEqual(['group']);
  expect(existsSync(join(folder, 'own/c/SKILL.md'))).toBe(true);
});
