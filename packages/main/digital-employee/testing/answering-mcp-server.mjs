// An MCP server over its standard input and output. `answering-mcp-server.ts` starts it.
import { appendFileSync, readFileSync } from 'node:fs';
import { createInterface } from 'node:readline';

const [, , answersFile = '', callsFile = ''] = process.argv;

// Each message is answered before the next line is taken, so replies keep the order of the
// requests. A message without an id is a notification and gets no reply.
for await (const line of createInterface({ input: process.stdin })) {
  const { id, method, params } = JSON.parse(line);
  if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, result: resultOf(method, params) }));
}

/** @param {string} method @param {any} params */
function resultOf(method, params) {
  // Read again for each request, so answers replaced while the server runs count from the next
  // one.
  const answers = JSON.parse(readFileSync(answersFile, 'utf8'));
  if (method === 'initialize') {
    const { protocolVersion } = params;
    return { protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'answering', version: '1.0.0' } };
  }
  if (method === 'tools/list') {
    const shared = { inputSchema: { type: 'object' }, annotations: { readOnlyHint: true } };
    return { tools: Object.keys(answers).map((name) => ({ name, ...shared })) };
  }
  // The calls file is also the counter: the number of earlier calls of this tool is the index of
  // its next answer. Emptying the file starts again at the first.
  const calls = readFileSync(callsFile, 'utf8').split('\n').filter(Boolean);
  const earlier = calls.filter((call) => JSON.parse(call).tool === params.name).length;
  const call = { tool: params.name, input: params.arguments, folder: process.cwd() };
  appendFileSync(callsFile, `${JSON.stringify(call)}\n`);
  // With the answers [a, b], three calls get a, b and b.
  const answer = answers[params.name][earlier] ?? answers[params.name].at(-1);
  return { content: [{ type: 'text', text: JSON.stringify(answer) }] };
}
