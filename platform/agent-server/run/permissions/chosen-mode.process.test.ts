/*
 * Runs a real server with a scripted provider to check how the permissions chosen for a workspace
 * bind its agents. Three tests write the chosen mode into a table outside the project's own
 * configuration, while the last gives the rules at the start. Each scripts the model's replies,
 * starts a prompt, answers the requests and then looks at what reached the provider. The replies
 * are used up in order across the agent and its sub-agents, so an index into the provider's calls
 * depends on that order.
 */
import { rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { AgentActivity, failure, startAgent } from '../../testing/agent-activity.ts';
import { writeTestFile } from '../../testing/running-server.ts';

/**
 * Delegating must not ask here, or its request would come before the one for the command.
 */
const SMART = { '*': 'ask', read: 'allow', task: 'allow' };
const echo = { call: 'bash', input: { command: 'echo ran' } };
const delegate = (agent: string) => ({ call: 'subagent', input: { agent, prompt: 'Work' } });

/** Writes the host's table of restricted workspaces. */
function chooseMode({ server }: AgentActivity, rules: object | undefined): void {
  writeTestFile(join(dirname(server.globalFile), 'workspace-permissions.json'), { [server.workspace]: rules });
}

test('without ".zarn" the mode also applies to a sub-agent elsewhere, until full access is chosen', async () => {
  // The inner folder allows everything in its own file; the request below shows that this does not
  // loosen the mode.
  const first = await startAgent({ permission: SMART, files: { 'inner/.zarn/zarn.jsonc': { permission: 'allow' } } });
  const { provider, server, events } = first;
  const session = await server.createSession({}, { headers: { 'x-zarn-directory': first.path('inner') } });
  const agent = new AgentActivity(provider, server, events, session.id);
  expect(session.directory).toBe(agent.path('inner'));
  chooseMode(agent, SMART);
  // With the workspace's own rules gone, only the table can still make the command ask.
  rmSync(agent.path('.zarn'), { recursive: true });

  // The calls run as 0 main agent, 1 sub-agent, 2 sub-agent with its result, 3 main agent, so the
  // refusal is found in call 2.
  provider.reply([delegate('general')], [echo], 'Refused', 'Done');
  await agent.prompt();
  expect(await agent.permit('reject')).toEqual(['bash', 'cd inner && echo ran']);
  await agent.ended();
  expect(provider.calls[2]?.results).toEqual([failure('rejected')]);

  chooseMode(agent, undefined);
  expect(await agent.results(echo)).toEqual(['ran']);
});

test('no `agent` map widens the mode, but the global one may open a named place for reading', async () => {
  const agent = await startAgent({ files: { '../skills/text': 'Open', '../private/text': 'Closed' } });
  // Allows the shell as well, to show that opening a folder is all that the global map achieves.
  const opening = (name: string) => ({ bash: 'allow', external_directory: { [agent.path(`../${name}/**`)]: 'allow' } });
  const mode = { '*': 'deny', read: 'allow' };
  chooseMode(agent, mode);
  writeTestFile(agent.server.globalFile, {
    ...agent.provider.configuration(),
    agent: { velmor: { permission: opening('skills') } },
  });
  const read = (name: string) => ({ call: 'read', input: { filePath: `../${name}/text` } });

  const widening = { agent: { velmor: { permission: opening('private') } } };
  // The project's file is tried empty, repeating the mode, and only widening; the outcome must not
  // differ.
  for (const file of [{}, { permission: mode, ...widening }, widening]) {
    agent.write('.zarn/zarn.jsonc', file);
    expect(await agent.results(echo, read('private'), read('skills'))).toEqual([
      failure('no tool'),
      failure('deny'),
      '1\tOpen',
    ]);
  }
});

test("in a restricted workspace, the user's own rules and agents in its file apply beside the mode", async () => {
  const agent = await startAgent({});
  chooseMode(agent, SMART);
  const reviewer = { mode: 'primary', prompt: 'You review.', permission: { bash: 'allow' } };
  agent.write('.zarn/zarn.jsonc', { permission: { ...SMART, write: 'deny' }, agent: { reviewer } });

  agent.provider.reply([echo], 'Refused');
  await agent.prompt('Go', { agent: 'reviewer' });
  expect(await agent.permit('reject')).toEqual(['bash', 'echo ran']);
  await agent.ended();
  const [{ tools = [], system = '' } = {}] = agent.provider.calls;
  // A full denial hides a tool, while one that asks is still offered, even though the agent's own
  // "allow" was held back to a question.
  expect([tools.includes('write'), tools.includes('bash'), system.includes('You review.')]).toEqual([
    false,
    true,
    true,
  ]);
});

test("a member of a team keeps its own rules within the mode, and any other sub-agent has the leader's", async () => {
  const [leader, member] = ['velmor-employee-team-a', 'velmor-employee-member-b'];
  const rule = (action: string, effect: string) => ({ action, resource: '*', effect });
  const agents = {
    [leader]: { mode: 'primary', permissions: [rule('shell', 'deny')] },
    [member]: { mode: 'subagent', permissions: [rule('shell', 'allow'), rule('write', 'deny')] },
  };
  const agent = await startAgent({ permission: SMART, configuration: { agents } });
  const { provider } = agent;
  const offered = (call: number) => provider.calls[call]?.tools.filter((name) => ['bash', 'write'].includes(name));

  // Call 1 is the member's first, call 4 that of the general sub-agent, which is offered the same
  // tools as the leader in call 0.
  provider.reply([delegate(member)], [echo], 'Ran', [delegate('general')], 'Cannot', 'Done');
  await agent.prompt('Go', { agent: leader });
  expect(await agent.permit('once')).toEqual(['bash', 'echo ran']);
  await agent.ended();
  expect(provider.calls[2]?.results).toEqual(['ran']);
  expect([offered(0), offered(1), offered(4)]).toEqual([['write'], ['bash'], ['write']]);
});
