// The MCP server of a test project. Started as a program it speaks over the standard streams.
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js';

const inputSchema = /** @type {const} */ ({ type: 'object' });
const pages = [
  [{ name: 'answer', inputSchema }],
  [
    { name: 'look', inputSchema, annotations: { readOnlyHint: true } },
    { name: 'run', inputSchema, annotations: { readOnlyHint: false } },
  ],
];

/**
 * Like a real one it keeps its job outside of its process.
 * @param {string} jobFile
 * @returns {Record<string, (input: Record<string, any>) => any>}
 */
const toolsOf = (jobFile) => ({
  /** Gives the result that it is asked for. */
  answer: (input) => input,
  look: () => structured({ folder: process.cwd(), environment: process.env }),
  run(input) {
    const job = { id: `job-${input.name}`, key: input.idempotencyKey, polls: 0, ...input };
    writeFileSync(jobFile, JSON.stringify(job));
    return structured({ id: job.id, status: 'running', exitCode: null });
  },
  status({ id, idempotencyKey }) {
    const job = existsSync(jobFile) ? JSON.parse(readFileSync(jobFile, 'utf8')) : {};
    if (job.id !== id || job.key !== idempotencyKey) return { isError: true, content: [] };
    job.polls += 1;
    writeFileSync(jobFile, JSON.stringify(job));
    const output = `${'x'.repeat(40_000)}poll ${job.polls}`;
    return structured(job.polls < job.length ? { id, status: 'running', exitCode: null } : { id, output, ...job.end });
  },
  die: () => process.exit(1),
});

/** @param {object} structuredContent */
function structured(structuredContent) {
  return { content: [], structuredContent };
}

/** @param {string} folder */
export function projectServer(folder) {
  const tools = toolsOf(join(folder, 'job.json'));
  const server = new Server({ name: 'project', version: '1' }, { capabilities: { tools: {} } });
  server.setRequestHandler(ListToolsRequestSchema, ({ params }) => {
    const page = Number(params?.cursor ?? 0);
    return { tools: pages[page] ?? [], nextCursor: page + 1 < pages.length ? `${page + 1}` : undefined };
  });
  server.setRequestHandler(CallToolRequestSchema, ({ params }) => tools[params.name]?.(params.arguments ?? {}));
  return server;
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  await projectServer(process.cwd()).connect(new StdioServerTransport());
}
