/*
 * These tests start an agent on a prepared folder, let it make one tool call and read the system
 * prompt from the requests that the provider received. The first overfills each kind of folder
 * text at once and checks what is cut, named or counted. The second checks that ordinary long
 * instructions are not cut.
 */
import { APP_MANAGED_BEGIN, APP_MANAGED_END } from '@velmor/shared/managed-block';
import { expect, test } from 'vitest';
import { startAgent } from '../../testing/agent-activity.ts';

/**
 * 12 bytes repeated 250,000 times make 3 MB, so a single copy exceeds every limit.
 */
const LONG = '规则 rule '.repeat(250_000);

test('a folder with megabytes of texts adds little to a request, and neither the app nor the user loses any', async () => {
  const many = <Content>(count: number, entry: (index: number) => [string, Content]) =>
    Object.fromEntries(Array.from({ length: count }, (_, index) => entry(index)));
  const described = `---\ndescription: ${LONG.slice(0, 5000)}\n---\n`;
  const lists = ['one.md', 'two.md', 'three.md', 'app.md'];
  const agent = await startAgent({
    configuration: { agent: { 'image-agent': { mode: 'subagent', description: 'Looks at images' } } },
    files: {
      '.zarn/zarn.jsonc': { instructions: lists },
      '.zarn/agents/velmor.md': `${LONG}${APP_MANAGED_BEGIN}You are Velmor.${APP_MANAGED_END}${LONG}`,
      ...many(3, (index) => [lists[index] ?? '', `Text ${index}: ${LONG}`]),
      'app.md': 'Deliver files as cards.',
      ...many(1000, (index) => [`.zarn/skills/skill-${index}/SKILL.md`, described]),
      ...many(60, (index) => [`.zarn/agents/agent-${index}.md`, described]),
      '../home/.zarn/skills/own/SKILL.md': `---\ndescription: ${'Mine. '.repeat(2000)}END\n---\n`,
    },
  });
  await agent.results({ call: 'list', input: {} });
  const [first = '', second] = agent.provider.calls.map(({ system }) => system);
  // The folder's budgets come to 100 + 120 + 48 + 48 = 316 KiB. The user's own skill adds about 12
  // KB on top, as it is not cut.
  expect(Buffer.byteLength(first)).toBeLessThan(330 * 1024);
  // The provider answers the same beginning from its cache.
  expect(second).toBe(first);
  for (const text of ['You are Velmor.', 'Text 0: ', 'Deliver files as cards.', 'Mine. END', 'Looks at images']) {
    expect(first).toContain(text);
  }
  const skillsLeftOut = Number(/\((\d+) more skills of this folder/.exec(first)?.[1]);
  // Splitting gives one part more than there are matches, hence the - 1. Without the note the
  // number is NaN and the test fails.
  expect(first.split('\n- skill-').length - 1 + skillsLeftOut).toBe(1000);
  expect(first.split('\n- agent-').length - 1).toBe(60);
  expect(first).toContain(
    `Read these files when the task needs them:\n${agent.path('two.md')}\n${agent.path('three.md')}`,
  );
});

// 30,001 characters of 3 bytes each are 90,003 bytes, below the 102,400 for one text.
test('30,000 Chinese characters of instructions are kept whole', async () => {
  const rules = `${'规则'.repeat(15_000)}完`;
  const agent = await startAgent({ files: { '.zarn/zarn.jsonc': { instructions: ['rules.md'] }, 'rules.md': rules } });
  await agent.results({ call: 'list', input: {} });
  expect(agent.provider.calls[0]?.system).toContain(rules);
});
