/*
 * Checks how far an "always" reaches, against a running server and real files and links. A test
 * first makes calls whose requests are answered with "always", then makes others that must pass
 * silently or ask again, and compares the requests in their order. Tool calls and answers overlap,
 * because a call waits until its request is settled. Sessions in other folders share the server,
 * the provider and the event stream of the first, so an answer given in one can be tried in
 * another.
 */
import { mkdirSync, rmSync, symlinkSync } from 'node:fs';
import type { PermissionResponse } from '@velmor/shared/agent-server/permission';
import { expect, test } from 'vitest';
import { AgentActivity, failure, startAgent } from '../../testing/agent-activity.ts';
import type { Step } from '../../testing/scripted-provider.ts';

/**
 * Reading asks nothing inside the project, so a request for a read comes from leaving it.
 */
const CAREFUL = { '*': 'ask', read: 'allow', external_directory: 'ask' };
const rejected = failure('rejected');

const bash = (command: string, cwd?: string) => ({ call: 'bash', input: { command, cwd } });
const grep = (pattern: string) => ({ call: 'grep', input: { pattern } });
const read = (filePath: string) => ({ call: 'read', input: { filePath } });
const list = (path: string) => ({ call: 'list', input: { path } });
const write = (filePath: string) => ({ call: 'write', input: { filePath, content: 'new' } });
const edit = (filePath: string) => ({ call: 'edit', input: { filePath, oldString: 'a', newString: 'b' } });
/**
 * A patch whose new name is /dev/null deletes the file; the removed line has to match the content
 * "a" of the test files.
 */
const deletion = (name: string) => ({
  call: 'apply_patch',
  input: { patch: `--- a/${name}\n+++ /dev/null\n@@\n-a` },
});

/** A further session of the same server, in a folder of the workspace. */
async function sessionIn(agent: AgentActivity, folder: string): Promise<AgentActivity> {
  const directory = agent.path(folder);
  mkdirSync(directory, { recursive: true });
  const { id } = await agent.server.createSession({}, { headers: { 'x-zarn-directory': directory } });
  return new AgentActivity(agent.provider, agent.server, agent.events, id);
}

/** Makes the calls and answers each request in turn. */
async function asked(agent: AgentActivity, response: PermissionResponse, requests: number, ...calls: Step[]) {
  // Not awaited yet: the calls cannot finish before the loop below has answered their requests. A
  // count of 0 therefore claims that no request comes, since nobody would answer one.
  const results = agent.results(...calls);
  const patterns: string[][] = [];
  while (patterns.length < requests) patterns.push(await agent.permit(response));
  return { patterns, results: await results };
}

test('one answer covers the edits of all files of the project, but none that reaches further', async () => {
  // Someone's home folder as a project contains the files of this program.
  const variables = { HALDEN_DATA_DIR: '../workspace/own' };
  // A bare repository has its HEAD and hooks directly in its folder, while a worktree inside it
  // holds ordinary files and names its repository in a `.git` file.
  const bare = { 'bare/HEAD': 'ref: refs/heads/main', 'bare/worktree/.git': 'gitdir: ../worktrees/worktree' };
  const files = { a: 'a', 'src/a': 'a', '.git/config': 'a', ...bare };
  const agent = await startAgent({ permission: CAREFUL, files, variables });
  agent.write('../user/key', 'a');
  // One link leads out of the project, one into the repository's data and one to an ordinary file,
  // so only the last may fall under the answer for the project.
  symlinkSync('../user/key', agent.path('outside'));
  symlinkSync('.git/config', agent.path('hidden'));
  symlinkSync('src/a', agent.path('inside'));
  // Git passes over it.
  mkdirSync(agent.path('bare/.git'));

  // These come close to protected names without being any: `.zarnish` merely begins like `.zarn`,
  // and `head` differs from `HEAD` in case.
  const plain = ['src/new', '.zarnish/new', 'head/new', 'bare/worktree/new'].map((path) => write(path));
  const all = [edit('a'), edit('inside'), ...plain];
  const first = await asked(agent, 'always', 1, ...all);
  // Six calls lead to a single request, which names the whole workspace instead of the first file.
  expect(first.patterns).toEqual([['edit', agent.server.workspace]]);
  expect(first.results.filter((result) => result.startsWith('Error'))).toEqual([]);
  expect(agent.read('src/a')).toBe('b');

  // Each call stands beside the request it must still raise. Links are named by their targets,
  // `own` is the data folder set above, and deleting counts as a permission of its own, even for a
  // file that the answer allowed to be written.
  const further = [
    [edit('outside'), ['external_directory', agent.path('../user/key')]],
    [edit('hidden'), ['edit', agent.path('.git/config')]],
    [write('.zarn/zarn.jsonc'), ['write', agent.path('.zarn/zarn.jsonc')]],
    [write('packages/.Velmor/jobs'), ['write', agent.path('packages/.Velmor/jobs')]],
    [write('.git/hooks/pre-commit'), ['write', agent.path('.git/hooks/pre-commit')]],
    [write('sample/HEAD'), ['write', agent.path('sample/HEAD')]],
    [write('bare/hooks/pre-commit'), ['write', agent.path('bare/hooks/pre-commit')]],
    [write('own/trusted-mcp'), ['write', agent.path('own/trusted-mcp')]],
    [deletion('src/new'), ['file_delete', agent.path('src/new')]],
  ] as const;
  const { patterns, results } = await asked(agent, 'reject', further.length, ...further.map(([call]) => call));
  expect(patterns).toEqual(further.map(([, request]) => request));
  expect(results).toEqual(further.map(() => rejected));
});

test('an answer for a folder outside covers what really lies in it, but no edit and nothing behind a link', async () => {
  // `next-2` shares its beginning with `next`, which would let it through if folders were compared
  // as plain text.
  const names = ['next/a', 'next/b', 'next/sub/key', 'next-2/a', 'user/key', 'file'];
  const files = Object.fromEntries(names.map((name) => [`../${name}`, 'a']));
  const agent = await startAgent({ permission: { ...CAREFUL, list: 'allow' }, files });
  symlinkSync('../user', agent.path('../next/link'));
  const outside = (name: string) => ['external_directory', agent.path(name)];

  const calls = [list('../next'), read('../next/a'), list('../next/sub'), read('../next/sub/key'), edit('../next/a')];
  const first = await asked(agent, 'always', 3, ...calls, read('../file'));
  // The answer for the folder, marked by the slash at its end, covers the next three calls. The
  // edit in it asks on its own, and the answer for a single file names just that file.
  expect(first.patterns).toEqual([outside('../next/'), ['edit', agent.path('../next/a')], outside('../file')]);
  expect(first.results.filter((result) => result.startsWith('Error'))).toEqual([]);

  // What was allowed is now replaced: a file and a subfolder by links, and the single file by a
  // folder. Answers must follow what lies there now, not the names that were once approved.
  for (const name of ['../next/a', '../next/sub', '../file']) rmSync(agent.path(name), { recursive: true });
  symlinkSync('b', agent.path('../next/a'));
  symlinkSync('../user', agent.path('../next/sub'));
  agent.write('../file/key', 'a');
  // The last edit goes through the new link to `next/b`. The folder's answer still covers the
  // access, but the earlier edit was allowed for `next/a` only.
  const further = [
    [read('../next/link/key'), outside('../user/key')],
    [read('../next/sub/key'), outside('../user/key')],
    [read('../next/../user/key'), outside('../user/key')],
    [read('../next-2/a'), outside('../next-2/a')],
    [read('../file/key'), outside('../file/key')],
    [edit('../next/a'), ['edit', agent.path('../next/b')]],
  ] as const;
  const { patterns, results } = await asked(agent, 'reject', further.length, ...further.map(([call]) => call));
  expect(patterns).toEqual(further.map(([, request]) => request));
  expect(results).toEqual(further.map(() => rejected));
});

test('an answer from a worktree holds in all worktrees, and one from the checkout also there, except for commands', async () => {
  const agent = await startAgent({ permission: CAREFUL, files: { a: 'a' } });
  // One name is the beginning of the other, so the folder must be replaced as a whole in a
  // command, not just its first characters.
  const [first, second] = [
    await sessionIn(agent, '.velmor/worktrees/a1'),
    await sessionIn(agent, '.velmor/worktrees/a1-2'),
  ];
  const folderOf = { first: agent.path('.velmor/worktrees/a1'), second: agent.path('.velmor/worktrees/a1-2') };
  const work = (folder: string) => [bash('echo 1'), bash(`ls "${folder}"`), grep('a'), write('src/new')];

  const learned = await asked(first, 'always', 4, ...work(folderOf.first));
  // The name of the worktree becomes a star both in the folder and within the command. Thus `ls`
  // on `a1` and on `a1-2` give the same text, and one answer fits both.
  expect(learned.patterns).toEqual([
    ['bash', "cd '.velmor/worktrees/*' && echo 1"],
    ['bash', `cd '.velmor/worktrees/*' && ls "${agent.path('.velmor/worktrees/*')}"`],
    ['grep', '.velmor/worktrees/*: a'],
    ['write', agent.path('.velmor/worktrees')],
  ]);
  // Nothing may ask here. The edit fails only because the file holds "new" and not "a", which
  // shows that it got past the permissions.
  const known = await asked(second, 'always', 0, ...work(folderOf.second), edit('src/new'));
  expect(known.results.filter((result) => result.startsWith('Error'))).toEqual([failure('oldString')]);

  // Settings and repository data stay apart in a worktree too, and the checkout counts as a place
  // outside it.
  const rights = await asked(second, 'reject', 3, write('.zarn/zarn.jsonc'), write('.git'), edit(agent.path('a')));
  expect(rights.patterns).toEqual([
    ['write', `${folderOf.second}/.zarn/zarn.jsonc`],
    ['write', `${folderOf.second}/.git`],
    ['external_directory', agent.path('a')],
  ]);

  // Nothing learned in a worktree holds in the checkout: all four calls ask again.
  const here = await asked(agent, 'reject', 4, ...work(agent.server.workspace));
  expect(here.results).toEqual([rejected, rejected, rejected, rejected]);

  const inCheckout = [grep('new'), bash('echo 2'), bash('ls', 'src')];
  // The folder is needed as the working directory of `ls`. The write to `src/new` was rejected
  // above, so it does not exist yet.
  mkdirSync(agent.path('src'));
  expect((await asked(agent, 'always', 3, ...inCheckout)).patterns[2]).toEqual(['bash', 'cd src && ls']);
  // The search passes with the checkout's answer, but both commands ask, now named by the folder
  // of the worktrees.
  const there = await asked(second, 'reject', 2, ...inCheckout);
  expect(there.patterns).toEqual([
    ['bash', "cd '.velmor/worktrees/*' && echo 2"],
    ['bash', "cd '.velmor/worktrees/*/src' && ls"],
  ]);
  expect(there.results).toEqual([expect.stringContaining('src/new'), rejected, rejected]);
});

test('one answer settles the open requests of all sub-agents that it covers, and no others', async () => {
  const agent = await startAgent({ permission: { ...CAREFUL, task: 'allow' } });
  // "echo 1" is also the beginning of "echo 12", so a comparison by prefix would settle too much.
  const commands = ['echo 1', 'echo 12', 'echo 1', 'echo 1'];
  agent.provider.reply(commands.map((prompt) => ({ call: 'subagent', input: { agent: 'general', prompt } })));
  // Each sub-agent runs its prompt as a command and then returns the result as its answer, which
  // carries the outcome up to the main agent.
  agent.provider.otherwise = ({ prompts: [command = ''], results: [result] }) => result ?? [bash(command)];
  await agent.prompt();
  // All four requests must be open before the first answer, or there would be nothing for it to
  // settle.
  const requests = await Promise.all(commands.map(() => agent.events.next('permission.asked')));
  const answer = async (command: string, response: PermissionResponse) => {
    const request = requests.find(({ properties }) => properties.patterns[0] === command)?.properties;
    const session = `${agent.server.agent}/session/${request?.sessionID}`;
    await agent.server.ok('POST', `${session}/permissions/${request?.id}`, { response });
  };
  // This posts a single answer to one session. The run can only end if it also releases the other
  // two sub-agents with the same command.
  await answer('echo 1', 'always');
  await answer('echo 12', 'reject');
  await agent.ended();
  expect(agent.provider.calls.at(-1)?.results).toEqual(['1', rejected, '1', '1']);
});
