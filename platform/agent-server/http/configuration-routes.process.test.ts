/*
 * Checks the configuration routes from both sides: files are put on disk and read through the
 * server, or sent to the server and read back from disk. Every test starts a server for itself,
 * because they change the global file, place links or register things that would disturb the
 * others.
 */
import { readFileSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { localEntry } from '../testing/mcp-fixtures.ts';
import { writeTestFile } from '../testing/running-server.ts';
import { startedServer } from '../testing/server-for-test.ts';

test('an agent is listed as soon as it is in the file', async () => {
  const server = await startedServer();
  // The second round matters most: by then the configuration has been loaded once, and the changed
  // file must count without a call to sync or reload.
  for (const id of ['velmor-employee-a', 'velmor-employee-b']) {
    writeTestFile(server.globalFile, { agents: { [id]: { mode: 'primary', hidden: true } } });
    const { data } = await server.ok('GET', `${server.managing}/zarn2/api/agent`);
    expect(data).toContainEqual(expect.objectContaining({ id, mode: 'primary', hidden: true, native: false }));
  }
});

test('the configuration is written as it stands, and a text that is no JSON leaves the old one', async () => {
  const server = await startedServer();
  const route = `${server.managing}/zarn-config`;
  // A project file that does not exist reads as empty text, not as an error.
  expect(await server.ok('GET', `${route}?scope=project`)).toEqual({ content: '' });
  // The comment and the trailing comma would be lost if the server parsed the text and wrote it
  // out again.
  const content = '// Mine\n{ "permission": "ask", }\n';
  await server.ok('POST', route, { scope: 'project', content });
  expect((await server.call('POST', route, { scope: 'project', content: '{' })).status).toBe(400);
  expect(await server.ok('GET', `${route}?scope=project`)).toEqual({ content });
  expect(await server.ok('GET', `${route}?scope=global`)).toEqual({ content: '{}' });
});

test('nothing is read or written through a link that leads out of the workspace', async () => {
  const server = await startedServer();
  // With this link, the project's configuration folder is really the global one, so a project call
  // that followed it would read or change the global file.
  symlinkSync(dirname(server.globalFile), join(server.workspace, '.zarn'));
  for (const answer of [
    await server.call('GET', `${server.managing}/zarn-config?scope=project`),
    await server.call('POST', `${server.managing}/zarn-config`, { scope: 'project', content: '{"a":1}' }),
    await server.call('POST', `${server.managing}/mcp`, { name: 'a', config: localEntry('pids') }),
  ]) {
    expect(answer.status).toBe(403);
  }
  // The statuses alone would not show whether something was written before the refusal.
  expect(readFileSync(server.globalFile, 'utf8')).toBe('{}');
});

test('an MCP server is added, connected, asked for its tools and disconnected', async () => {
  const server = await startedServer({ files: { '.zarn/zarn.jsonc': { permission: 'ask' } } });
  const post = (path: string, body?: object) => server.call('POST', server.managing + path, body);
  // Both calls work on the server "a.b", whose dot also tests how names are turned into tool
  // names.
  const readiness = (what: string) => post(`/zarn2/api/rpc/halden.mcp-readiness/${what}`, { input: { server: 'a.b' } });
  // The placeholder must come back unchanged in the listing below, not replaced by its value.
  const config = { ...localEntry(join(server.root, 'pids'), '{env:HOME}'), codemode: false };

  expect((await post('/mcp', { name: 'a.b', config: { type: 'local' } })).status).toBe(400);
  await post('/mcp', { name: 'a.b', config });
  // Adding a server edits the existing file and must keep the settings that were there.
  expect(JSON.parse(readFileSync(join(server.workspace, '.zarn', 'zarn.jsonc'), 'utf8')).permission).toBe('ask');
  expect(await readiness('waitForTools')).toMatchObject({ status: 503, body: { code: 'mcp_tools_not_ready' } });

  expect((await post('/zarn2/mcp/a.b/connect')).body).toBe(true);
  expect((await readiness('waitForTools')).body).toEqual({ output: { ready: true } });
  // The dot of the server's name becomes an underscore: "a.b" and "look" give "a_b_look".
  expect((await readiness('catalog')).body.output.tools).toContain('a_b_look');
  expect(await server.ok('GET', `${server.managing}/mcp`)).toEqual({
    items: [{ name: 'a.b', source: 'config.project', config, status: 'connected' }],
  });

  await post('/zarn2/mcp/a.b/disconnect');
  // Disconnecting changes only the status; the server stays in the list.
  expect(await server.ok('GET', `${server.managing}/zarn2/api/mcp`)).toEqual({
    data: [{ name: 'a.b', status: { status: 'disconnected' } }],
  });
});

test('skills and commands are listed with what their front matter says', async () => {
  // The folded text spans two lines and contains a colon. It must arrive as one line, "Use when: a
  // report is due", without a line break at its end.
  const skill = '---\nname: report\ndescription: >\n  Use when: a report\n  is due\ndisplay_name: "周报"\n---\nText';
  // The copy in the folder that starts with a dot must not be listed.
  const server = await startedServer({
    files: {
      '.zarn/skills/report/SKILL.md': skill,
      '.zarn/skills/.staging/SKILL.md': skill,
      '.zarn/commands/review.md': '---\ndescription: Reviews\n---\n',
    },
  });
  // These files are empty, so the names can only come from their folders. "report" exists in the
  // workspace as well.
  for (const name of ['report', 'mail']) writeTestFile(join(server.root, 'home/.claude/skills', name, 'SKILL.md'), '');
  const items = async (path: string) => (await server.ok('GET', path)).items;

  const path = join(server.workspace, '.zarn/skills/report/SKILL.md');
  const own = { name: 'report', path, scope: 'project', description: 'Use when: a report is due', displayName: '周报' };
  expect(await items(`${server.managing}/skills`)).toEqual([own]);
  // The workspace's own "report" hides the global one, so of the two global skills only "mail" is
  // added. Without a workspace, below, both appear.
  expect(await items(`${server.managing}/skills?includeGlobal=true`)).toMatchObject([own, { name: 'mail' }]);
  expect(await items('/skills/global')).toMatchObject([{ name: 'mail', scope: 'global' }, { name: 'report' }]);
  expect(await items(`${server.managing}/commands?scope=workspace`)).toEqual([
    { name: 'review', description: 'Reviews' },
  ]);
});

test('the office plugin is the only one that can be registered', async () => {
  const server = await startedServer();
  const register = async (folder: string) => {
    const spec = pathToFileURL(join(folder, 'velmor-office-plugin')).href;
    return (await server.call('POST', `${server.managing}/plugins`, { spec })).status;
  };
  // The name of the folder is the same both times; only the one beside the global file is
  // accepted.
  expect([await register(server.workspace), await register(dirname(server.globalFile))]).toEqual([400, 204]);
});
