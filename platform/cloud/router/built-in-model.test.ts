import { expect, it } from 'vitest';
import { builtInReply } from './built-in-model.ts';

const tools = ['list', 'read', 'write', 'bash'].map((name) => ({ function: { name } }));
const replyTo = (content: string, ...later: { role: string; content: string }[]) =>
  builtInReply({ model: '', tools, messages: [{ role: 'user', content }, ...later] });

it.each([
  ['列出文件', 'list', { path: '.' }],
  ['请帮我看看当前目录下有哪些文件？', 'list', { path: '.' }],
  ['列出 src/文档 目录下的文件', 'list', { path: 'src/文档' }],
  ['List the files', 'list', { path: '.' }],
  ['What files are in this folder?', 'list', { path: '.' }],
  ['Please show me the files in docs/api.', 'list', { path: 'docs/api' }],
  ['读取 README.md', 'read', { filePath: 'README.md' }],
  ['帮我看一下周报.md的内容', 'read', { filePath: '周报.md' }],
  ['Can you read the file "my notes.txt"?', 'read', { filePath: 'my notes.txt' }],
  ['Open src/a.test.ts.', 'read', { filePath: 'src/a.test.ts' }],
  ['把“你好”写入 hello.txt', 'write', { filePath: 'hello.txt', content: '你好' }],
  ['创建文件 a.md，内容是：第一行\n第二行。', 'write', { filePath: 'a.md', content: '第一行\n第二行。' }],
  ['Write "it\'s me" to hello.txt', 'write', { filePath: 'hello.txt', content: "it's me" }],
  ['Create a file called a.txt with the text hello world', 'write', { filePath: 'a.txt', content: 'hello world' }],
  ['运行 `git status`', 'bash', { command: 'git status' }],
  ['执行命令：ls -la。', 'bash', { command: 'ls -la' }],
  ['Run `echo "a" > b.txt`.', 'bash', { command: 'echo "a" > b.txt' }],
  ['run the command ls ..', 'bash', { command: 'ls ..' }],
  ['/tool grep {"pattern": "x"}', 'grep', { pattern: 'x' }],
])('does "%s" with a tool', (wish, name, input) => {
  expect(replyTo(wish).toolCalls).toEqual([{ name, input }]);
});

it.each([
  ['把总结写入 README.md', '没有连接模型'],
  ['不要运行 rm -rf build', '没有连接模型'],
  ['运行一下测试', '没有连接模型'],
  ['Write a summary to README.md', 'No model is connected'],
  ['Run the tests', 'No model is connected'],
  ['Read a.txt and translate it', 'No model is connected'],
  ['What does “你好” mean?', 'No model is connected'],
  ['“Hello” 是什么意思？', '没有连接模型'],
  ['/tool grep {broken', 'No model is connected'],
])('guesses nothing from "%s", and says why', (question, words) => {
  const { text, toolCalls } = replyTo(question);
  expect(toolCalls).toBeUndefined();
  for (const part of [words, question, 'VELMOR_MODEL_URL']) expect(text).toContain(part);
});

it.each(['你好', 'Hello'])('can do every example that it offers after "%s"', (greeting) => {
  const examples = replyTo(greeting).text.match(/(?<=^- ).+/gm) ?? [];
  expect(examples.map((example) => replyTo(example).toolCalls?.[0]?.name)).toEqual(['list', 'read', 'write', 'bash']);
});

it("quotes a tool's answer inside a fence that it cannot close, and calls nothing more", () => {
  const reply = replyTo('Read a.md', { role: 'assistant', content: '' }, { role: 'tool', content: '```\nx' });
  expect(reply).toEqual({ text: expect.stringContaining('\n````\n```\nx\n````\n') });
});

it('calls no tool that the agent was not given', () => {
  expect(builtInReply({ model: '', messages: [{ role: 'user', content: 'run ls' }] }).toolCalls).toBeUndefined();
});
