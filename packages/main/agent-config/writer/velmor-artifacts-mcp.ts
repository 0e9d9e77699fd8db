import { statSync } from 'node:fs';
import { resolve } from 'node:path';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import * as z from 'zod';

// A program of its own, which the agent server starts in the folder of a run. The pages read its answers out of the
// conversation and show the files as cards.

const MAX_FILES = 20;

const request = z.object({
  files: z
    .array(z.string().trim().min(1))
    .min(1)
    .max(MAX_FILES)
    .describe('Absolute paths of the finished files, the most important one first.'),
  cwd: z.string().trim().optional().describe('The folder in which relative paths begin. Default: the working folder.'),
  explanation: z.string().trim().optional().describe("One sentence on what is delivered, in the user's language."),
});

const server = new McpServer({ name: 'velmor-artifacts', version: '1.0.0' });
server.registerTool(
  'present_files',
  {
    description:
      'Delivers finished files to the user, who sees them as cards and can open them. Call it once, after all ' +
      'deliverables exist and before the final answer. Not for helper scripts, temporary files or ordinary code edits.',
    inputSchema: request,
    annotations: { readOnlyHint: true },
  },
  (input) => ({ content: [{ type: 'text', text: JSON.stringify(presentFiles(input)) }] }),
);
await server.connect(new StdioServerTransport());

/** What this throws reaches the model as the tool's failure. */
function presentFiles({ files: named, cwd, explanation }: z.output<typeof request>) {
  const folder = resolve(cwd ?? '');
  const files = [...new Set(named.map((file) => resolve(folder, file)))];
  const missing = files.filter((file) => !statSync(file, { throwIfNoEntry: false })?.isFile());
  if (missing.length > 0) {
    throw new Error(
      `Nothing was presented, because these are not existing files: ${missing.join(', ')}. ` +
        'Create them first. In place of a folder, name its entry file.',
    );
  }
  return {
    type: 'present_files_result',
    version: 1,
    files,
    primary: files[0],
    ...(cwd && { cwd: folder }),
    ...(explanation && { explanation }),
  };
}
