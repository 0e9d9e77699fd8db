/*
 * Signs a user in, adds a project in mode 'allow' and puts each sentence to a new session, judging
 * the joined assistant texts and the folder. The sentences share that folder, so their order
 * counts: the file written by the second is listed by the third and read by the fourth.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { signedInUser } from '../testing/new-user.ts';

it('without a model the agent says so, but still uses the file and command tools for plain sentences', async () => {
  const { home, agent } = await signedInUser();
  const workspace = await agent.addWorkspace(home.makeFolder('project'), 'allow');
  async function answerTo(words: string): Promise<string> {
    const session = await agent.openSession(workspace);
    await session.prompt(words);
    expect(await session.event('session.idle')).toMatchObject({ outcome: 'completed' });
    return (await session.texts('assistant')).join('\n');
  }

  expect(await answerTo('天空为什么是蓝的？')).toMatch(/没有连接模型.*VELMOR_MODEL_URL/s);
  await answerTo('把“第一行”写入 笔记.md');
  expect(readFileSync(join(workspace.path, '笔记.md'), 'utf8')).toBe('第一行');
  expect(await answerTo('Which files are in this folder?')).toContain('笔记.md');
  expect(await answerTo('请读取 笔记.md')).toContain('第一行');
  // With the m flag 42 has to fill a line of its own; with s, `.*` crosses line breaks to the
  // notice after it.
  expect(await answerTo('Run `echo $((6 * 7))`')).toMatch(/^42$.*no model is connected/ms);
});
