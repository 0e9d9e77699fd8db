/*
 * Checks which skills parseSkillMentions finds and what text it leaves, and how
 * enrichSkillDisplayMetadata adds display texts. A test host stands in for the real one and
 * answers or rejects the metadata call.
 */
import { expect, it } from 'vitest';
import { installTestHost, success } from '../../../shell/testing/test-host.ts';
import { enrichSkillDisplayMetadata } from './skill-display.ts';
import { parseSkillMentions } from './skill-mentions.ts';

/**
 * The name pdf begins two others, so longer names must be tried first, and the blank name must
 * never match.
 */
const SKILLS = ['pdf', 'pdf-tools', 'pdf pro', 'c++', ' '].map((name) => ({ name }));

it.each([
  ['use /pdf-tools now', ['pdf-tools'], 'use now'],
  ['/pdf pro /c++', ['pdf pro', 'c++'], ''],
  ['/pdf\n\n/pdf', ['pdf', 'pdf'], ''],
  ['x  /pdf  y\n\nz', ['pdf'], 'x y\n\nz'],
  ['check /pdf /c++ \nif a:\n    b()\n\tc()', ['pdf', 'c++'], 'check\nif a:\n    b()\n\tc()'],
  ['/pdf     a:\n      b: 1  # c', ['pdf'], '    a:\n      b: 1  # c'],
])('finds in %j the skills %j and leaves %j', (prompt, names, text) => {
  expect(parseSkillMentions(prompt, SKILLS)).toEqual({ skills: names.map((name) => ({ name })), text });
});

// The last text would mention the blank name if that were not filtered out: one blank follows the
// slash, and another ends the word.
it.each(['/pdf-toolsx', 'a/pdf', '/PDF', '/  x'])('finds no skill in %j', (prompt) => {
  expect(parseSkillMentions(prompt, SKILLS)).toBeNull();
});

it("fills in display texts without replacing a skill's own, and survives a failing host", async () => {
  const skills = [{ name: 'a', path: '/a', displayName: 'Own' }, { name: 'b', path: '/b' }, { name: 'c' }];
  installTestHost({
    'skill:getDisplayMetadata': () => success({ '/a': { displayName: 'Other', descriptionZh: '说明' } }),
  });
  expect(await enrichSkillDisplayMetadata(skills)).toEqual([
    { ...skills[0], descriptionZh: '说明' },
    ...skills.slice(1),
  ]);
  installTestHost({ 'skill:getDisplayMetadata': () => Promise.reject(new Error('gone')) });
  expect(await enrichSkillDisplayMetadata(skills)).toEqual(skills);
});

it('leaves out a display name that several skills have', async () => {
  const headings = {
    '/card': { displayName: 'Overview' },
    '/chat': { displayName: 'Overview' },
    '/pdf': { displayName: 'PDF' },
  };
  installTestHost({ 'skill:getDisplayMetadata': () => success(headings) });
  const shown = await enrichSkillDisplayMetadata(Object.keys(headings).map((path) => ({ name: path.slice(1), path })));
  // Both Overview headings are dropped, so card and chat fall back to their own names, while PDF
  // occurs once and stays.
  expect(shown.map(({ displayName, name }) => displayName ?? name)).toEqual(['card', 'chat', 'PDF']);
});
