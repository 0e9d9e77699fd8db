// An MCP server with one tool. It speaks one line of JSON for each message and needs no library.
import { createInterface } from 'node:readline';

const TOOL = {
  name: 'count_words',
  description: '统计一段文字的字数：每个汉字算一个，每个其他单词算一个。',
  inputSchema: { type: 'object', properties: { text: { type: 'string' } }, required: ['text'] },
};
const WORD = /\p{Script=Han}|(?:(?!\p{Script=Han})[\p{L}\p{N}'])+/gu;

for await (const line of createInterface({ input: process.stdin })) {
  const { id, method, params } = JSON.parse(line);
  if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, ...outcomeOf(method, params) }));
}

/** @param {string} method @param {{ protocolVersion?: string, arguments?: { text?: string } }} params */
function outcomeOf(method, { protocolVersion, arguments: input } = {}) {
  const serverInfo = { name: 'word-count', version: '1.0.0' };
  if (method === 'initialize') return { result: { protocolVersion, capabilities: { tools: {} }, serverInfo } };
  if (method === 'ping') return { result: {} };
  if (method === 'tools/list') return { result: { tools: [TOOL] } };
  if (method !== 'tools/call') return { error: { code: -32601, message: 'Method not found' } };
  const count = String(input?.text ?? '').match(WORD)?.length ?? 0;
  return { result: { content: [{ type: 'text', text: String(count) }] } };
}
