/*
 * Starts an agent with two sets of rules and calls tools of MCP servers that only read, to see
 * which of them ask the user and that a rejected call fails while the others return their result.
 */
import { expect, test } from 'vitest';
import { failure, startAgent } from '../../testing/agent-activity.ts';
import { localEntry } from '../../testing/mcp-fixtures.ts';

const CAREFUL = { '*': 'ask', read: 'allow' };

test.each([
  [CAREFUL, ['velmor-board', 'mine'], ['mine_show']],
  [{ read: 'ask' }, ['velmor-board'], ['velmor-board_show']],
  [{ ...CAREFUL, 'velmor-board_show': 'ask' }, ['velmor-board'], ['velmor-board_show']],
])('with the rules %j, tools of %j that only read ask for %j', async (permission, servers, requests) => {
  const mcp = Object.fromEntries(servers.map((name) => [name, localEntry('/dev/null', 'annotated')]));
  const agent = await startAgent({ permission, configuration: { mcp } });
  const calls = servers.map((name) => ({ call: `${name}_show`, input: {} }));
  // Not awaited yet: a call that asks finishes only after the reply below.
  const results = agent.results(...calls);
  for (const name of requests) expect(await agent.permit('reject')).toEqual([name, '*']);
  const expected = calls.map(({ call }) => (requests.includes(call) ? failure('rejected') : 'Shown'));
  expect(await results).toEqual(expected);
});
