/*
 * Runs the file tools against a real agent folder and compares the exact text that a model would
 * get back. Each test starts its own agent, puts files there either through the start options or
 * as raw bytes, and then sends tool calls together. The last test scripts the model's replies
 * instead, so that a parent run starts a sub-agent and both can be examined through the recorded
 * provider calls and events.
 */
import { writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { failure, startAgent } from '../../../testing/agent-activity.ts';

test('GBK and UTF-16 are decoded by read, grep and bash, and refused by edit', async () => {
  const agent = await startAgent({ files: { 'd/utf8': '中文目录\n' } });
  // The bytes are 中文目录 in GBK, two for each character (d6d0 is 中), and a line feed. They are no
  // valid UTF-8, so a reader has to notice the encoding.
  writeFileSync(agent.path('d/gbk'), Buffer.from('d6d0cec4c4bfc2bc0a', 'hex'));
  writeFileSync(agent.path('d/utf16'), Buffer.from('\uFEFF中文目录\n', 'utf16le'));
  // The pattern is not ASCII, so grep makes a second pass that decodes GBK; its matches are
  // appended to those of the first. The grep result is taken apart from the others because the
  // order of its lines is not fixed.
  const [grep, ...others] = await agent.results(
    { call: 'grep', input: { pattern: '中文' } },
    { call: 'read', input: { filePath: 'd/gbk' } },
    { call: 'read', input: { filePath: 'd/utf16' } },
    { call: 'bash', input: { command: 'cat utf8 gbk', cwd: 'd' } },
    { call: 'bash', input: { command: 'cat d/utf16' } },
    { call: 'bash', input: { command: 'pwd', workdir: 'd' } },
    { call: 'edit', input: { filePath: 'd/gbk', oldString: '中', newString: '英' } },
    { call: 'glob', input: { pattern: agent.path('d/g*') } },
  );
  expect(grep?.split('\n').sort()).toEqual(['gbk', 'utf16', 'utf8'].map((name) => `d/${name}:1:中文目录`));
  expect(others).toEqual([
    '1\t中文目录',
    '1\t中文目录',
    '中文目录\n中文目录',
    '中文目录',
    failure('workdir'),
    failure('keeps its encoding'),
    'd/gbk',
  ]);
});

test('UTF-8 beside an invalid byte or a GBK line is not changed, so grep recognises a denied name', async () => {
  const agent = await startAgent({ permission: { read: { résumé: 'deny' } } });
  // This is "1 中文" and a line feed in GBK. The pattern "1 " is ASCII, so one pass finds it, and
  // each printed line has a UTF-8 file name beside GBK text. Were the whole line decoded as GBK,
  // "résumé" would be garbled and the rule that denies it would not apply.
  const gbk = Buffer.from('3120d6d0cec40a', 'hex');
  for (const name of ['résumé', 'café']) writeFileSync(agent.path(name), gbk);
  writeFileSync(agent.path('stray'), Buffer.concat([Buffer.from('crème\n'), Buffer.from([0xff])]));
  expect(
    await agent.results({ call: 'grep', input: { pattern: '1 ' } }, { call: 'read', input: { filePath: 'stray' } }),
  ).toEqual(['café:1:1 中文', expect.stringContaining('1\tcrème')]);
});

test('a pattern may refer to files outside its folder, and to a folder with brackets in its name', async () => {
  const agent = await startAgent({ files: { 'a/one.md': 'word', '[2024]/two.md': 'word' } });
  // "[2024]" is an existing folder and is taken literally, whereas no folder is called "[a-c]", so
  // that one stays a wildcard and finds "a".
  expect(
    await agent.results(
      { call: 'glob', input: { pattern: '../a/*.md', cwd: '[2024]' } },
      { call: 'glob', input: { pattern: agent.path('[2024]/*.md') } },
      { call: 'glob', input: { pattern: agent.path('[a-c]/*.md') } },
      { call: 'grep', input: { pattern: 'word', include: agent.path('a/*.md') } },
    ),
  ).toEqual(['a/one.md', '[2024]/two.md', 'a/one.md', 'a/one.md:1:word']);
});

test("a sub-agent has its caller's limits and system text, and its files are reported to the parent", async () => {
  const agent = await startAgent({
    session: { source: 'cron' },
    files: { secret: 'word 1', open: 'word 2' },
    configuration: { agent: { velmor: { permission: { read: { secret: 'deny' }, webfetch: 'deny' } } } },
  });
  const { provider } = agent;
  const work = [
    { call: 'grep', input: { pattern: 'word' } },
    { call: 'bash', input: { command: 'mkdir new && touch new/file' } },
  ];
  // The replies are used up in the order of the calls: call 0 is the parent's and starts the
  // sub-agent, calls 1 and 2 are the sub-agent's, and call 3 is the parent's again. So calls[2]
  // carries the results of the sub-agent's work.
  provider.reply([{ call: 'subagent', input: { agent: 'general', prompt: 'Look' } }], work, 'Found', 'Done');
  await agent.run('Go', { system: 'Be brief' });
  expect(provider.calls[2]).toMatchObject({
    system: expect.stringContaining('Be brief'),
    results: ['open:1:word 2', '(no output)'],
  });
  expect(provider.calls.flatMap(({ tools }) => tools).filter((name) => /question|webfetch/.test(name))).toEqual([]);
  // The list must have exactly this one entry: the new folder itself gives no event, and the file
  // is found under the parent's id.
  expect(agent.events.of(agent.id).filter(({ type }) => type === 'file.watcher.updated')).toMatchObject([
    { properties: { file: agent.path('new/file'), event: 'add' } },
  ]);
});
