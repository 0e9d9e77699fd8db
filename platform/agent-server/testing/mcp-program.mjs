// An MCP server on the standard streams, for tests. Arguments: a file that it adds its process id to, and any words.
// With the word "stubborn" it outlives its input, ignores SIGTERM and keeps a child of the same kind in another group.
import { spawn } from 'node:child_process';
import { appendFileSync } from 'node:fs';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';

const [pidFile = '', ...words] = process.argv.slice(2);
appendFileSync(pidFile, `${process.pid}\n`);

if (words.includes('stubborn')) {
  process.on('SIGTERM', () => undefined);
  const child = spawn('sh', ['-c', 'trap "" TERM; exec sleep 600'], { detached: true, stdio: 'ignore' });
  appendFileSync(pidFile, `${child.pid}\n`);
}

/** @param {string} text */
const entry = (text) => /** @type {const} */ ({ type: 'text', text });

const server = new McpServer({ name: 'test', version: '1' });
server.registerTool('look', {}, ({ _meta }) => ({
  content: [entry(JSON.stringify({ folder: process.cwd(), words, environment: process.env, ..._meta }))],
}));
if (words.includes('annotated')) {
  const annotations = { readOnlyHint: true };
  server.registerTool('show', { annotations }, () => ({ content: [entry('Shown')] }));
}
server.registerTool('refuse', {}, () => ({ isError: true, content: [entry('Not'), entry('today')] }));
server.registerTool('hang', {}, ({ _meta: { progressToken = 'none' } = {}, signal }) => {
  const params = { progressToken, progress: 1 };
  signal.addEventListener('abort', () => server.server.notification({ method: 'notifications/progress', params }));
  return new Promise(() => undefined);
});
server.registerTool('die', {}, () => process.exit(1));
server.registerTool('grow', {}, () => {
  server.registerTool(`a.${'very'.repeat(20)}.long`, {}, () => ({ content: [] }));
  return { content: [] };
});

console.log('A greeting that is no message');
await server.connect(new StdioServerTransport());
