import { join } from 'node:path';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { CallToolResultSchema } from '@modelcontextprotocol/sdk/types.js';
import { expect, onTestFinished, test } from 'vitest';
import { readJson, testHost, writeFiles } from '../testing/test-host.ts';

/** Starts the server by the entry that the host writes for it. */
async function connect() {
  const { home, injector } = testHost();
  const folder = writeFiles(join(home, 'work'), { '报告.md': '', 'site/index.html': '' });
  injector.writeGlobalConfig({ configDir: home });
  const { command: words, environment: env } = readJson(home, 'zarn.jsonc').mcp['velmor-artifacts'];
  const [command, ...args] = words;
  const client = new Client({ name: 'test', version: '1' });
  onTestFinished(() => client.close());
  await client.connect(new StdioClientTransport({ command, args, env, cwd: folder }));

  const present = async (input: Record<string, unknown>) => {
    const { content, isError } = CallToolResultSchema.parse(
      await client.callTool({ name: 'present_files', arguments: input }),
    );
    expect(content).toHaveLength(1);
    return { isError, text: content[0]?.type === 'text' ? content[0].text : '' };
  };
  return { folder, client, present };
}

test('presents existing files once each, by their absolute paths', async () => {
  const { folder, client, present } = await connect();
  const [report, page] = [join(folder, '报告.md'), join(folder, 'site', 'index.html')];
  expect((await client.listTools()).tools.map(({ name }) => name)).toEqual(['present_files']);

  const both = await present({ files: [page, '报告.md', ` ${report} `], explanation: ' Done ' });
  const result = { type: 'present_files_result', version: 1, primary: page };
  expect(JSON.parse(both.text)).toEqual({ ...result, files: [page, report], explanation: 'Done' });

  const inSite = await present({ files: ['index.html'], cwd: 'site' });
  expect(JSON.parse(inSite.text)).toEqual({ ...result, files: [page], cwd: join(folder, 'site') });
});

test('explains to the model what cannot be presented', async () => {
  const { folder, present } = await connect();
  expect(await present({ files: ['报告.md', 'missing.pdf', 'site'] })).toEqual({
    isError: true,
    text: expect.stringContaining(`files: ${join(folder, 'missing.pdf')}, ${join(folder, 'site')}.`),
  });
  for (const files of [[], [' '], Array(21).fill('报告.md'), '报告.md']) {
    expect((await present({ files })).isError).toBe(true);
  }
});
