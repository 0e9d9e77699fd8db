/*
 * Drives the team runtime against a stubbed fetch and judges it by the error it gives or the
 * bodies it posts. The cases cover when an existing MCP entry counts as the team's own, when it
 * may be overwritten, and how a broken configuration is repaired and the request repeated.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { SessionApiClient } from '../../agent-server/sessions/session-api-client.ts';
import { agentTeamRuntime } from './agent-team-runtime.ts';

const service = {
  getServiceInfo: () => ({ baseUrl: 'http://server', token: 't', hostToken: 'h' }),
  repairConfigurationOf: async () => false,
};
const sessions = new SessionApiClient(service, { loadSelectedModel: () => null });

/**
 * The repeated pair gives the 64 hexadecimal digits that the runtime expects in the name of a
 * version folder.
 */
const SCRIPT = `velmor-data/agent-teams/teams/word-team/${'0a'.repeat(32)}/package/skills/count/count.mjs`;

test.each([
  ['{env:NOTES_TOKEN}', true],
  ['{env:VELMOR_MCP_INPUT_0A1B}', true],
  ['{env:OTHER_TOKEN}', false],
])("takes a connected entry with the credential %s for the team's own: %s", async (reference, expected) => {
  // The second reference stays the same in all cases, so the comparison also has to keep several
  // references in step.
  const entryWith = (token: string) => ({
    type: 'remote',
    url: 'https://example.com/mcp',
    headers: { Authorization: `Bearer ${token}`, Region: '{env:REGION}' },
  });
  // The extra codemode field must not count as a difference, because the runtime adds it to what
  // it writes.
  const item = { name: 'notes', status: 'connected', config: { codemode: false, ...entryWith(reference) } };
  vi.stubGlobal('fetch', async () => Response.json({ items: [item] }));
  onTestFinished(() => void vi.unstubAllGlobals());

  const ensured = agentTeamRuntime(service, sessions).ensureMcp('ws', '/', 'notes', entryWith('{env:NOTES_TOKEN}'), []);
  // Success is an empty string. With nothing replaceable, an entry that is not recognised can only
  // end in the error about the name.
  expect(await ensured.then(() => '', String)).toEqual(
    expected ? '' : expect.stringContaining('不同的同名 MCP：notes'),
  );
});

// The first row differs only in the program. The third also has another home folder and version
// digest, which are cut away before comparing. An added argument or another team's folder remains
// a difference.
test.each([
  [['/old/node', 'count.mjs'], true],
  [['/old/node', 'count.mjs', '--mine'], false],
  [['/old/node', `/home/ada/.config/Velmor/${SCRIPT.replace('0a', 'ff')}`], true],
  [['/old/node', `/home/ada/.config/Velmor/${SCRIPT}`, '--mine'], false],
  [['/old/node', `/home/ada/other/${SCRIPT.replace('word-team', 'other-team')}`], false],
])("when the app has moved, writes the team's entry over one with the command %j: %s", async (command, expected) => {
  const posted: unknown[] = [];
  vi.stubGlobal('fetch', async (_address: string, { body }: { body?: string }) => {
    // Reading the entries sends no body, so the first item recorded is the written configuration,
    // if there is one.
    if (body) posted.push(JSON.parse(body));
    return Response.json({ items: [{ name: 'count', status: 'failed', config: { type: 'local', command } }] });
  });
  onTestFinished(() => void vi.unstubAllGlobals());

  const entryOf = (program: string) => ({ type: 'local', command: [program, 'count.mjs'] });
  const entry = entryOf('/new/node');
  // A refusal rejects, which is expected in some rows; the posted bodies decide the result, so the
  // error is dropped.
  await agentTeamRuntime(service, sessions)
    .ensureMcp('ws', '/', 'count', entry, [
      entryOf('{node}'),
      { type: 'local', command: ['{node}', `/home/bob/.config/Velmor/${SCRIPT}`] },
    ])
    .catch(() => {});
  // A refused entry must cause no post at all, hence undefined.
  expect(posted[0]).toEqual(expected ? { name: 'count', config: { ...entry, codemode: false } } : undefined);
});

test.each([
  [true, ''],
  [false, 'Error: 项目的 Agent 配置有误，请修复后重试'],
])('asks for the repair of a broken configuration, and goes on after it: %s', async (repairable, failure) => {
  // Shared by the stubbed server and the repair: while it is true, every request is answered with
  // the configuration error.
  let broken = true;
  const entry = { type: 'local', command: ['node', 'count.mjs'] };
  vi.stubGlobal('fetch', async (address: string) => {
    if (broken) return Response.json({ code: 'engine_config_invalid' }, { status: 502 });
    if (address.includes('/api/agent')) return Response.json({ data: [{ id: 'lead' }] });
    return Response.json({ items: [{ name: 'count', status: 'connected', config: entry }] });
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  // Passed to the runtime and to a new session client, because each asks its own service for the
  // repair.
  const repairing = {
    ...service,
    async repairConfigurationOf() {
      broken = !repairable;
      return repairable;
    },
  };

  const runtime = agentTeamRuntime(repairing, new SessionApiClient(repairing, { loadSelectedModel: () => null }));
  expect(await runtime.ensureMcp('ws', '/', 'count', entry, []).then(() => '', String)).toBe(failure);
  // Broken again, so that the agent request, which goes through the session client, needs a repair
  // of its own.
  broken = true;
  const agent = runtime.ensureAgent('ws', '/', 'lead').then(() => '', String);
  expect(await agent).toEqual(repairable ? '' : expect.stringContaining('HTTP 502'));
});
