/*
 * Runs the hook against a scripted host to check which answers may change the list. The test holds
 * back the first load, replaces it with a load for another query, and then fails and retries a
 * further page.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { failure, installTestHost, lateAnswer, success } from '../../shell/testing/test-host.ts';
import { useAgentTeams } from './use-agent-teams.ts';

const team = (slug: string, name = slug) => ({ slug, name });

test('keeps its rows when a further page fails, merges that page by slug, and drops an outdated answer', async () => {
  const outdated = lateAnswer();
  const answers = [
    outdated.handler(),
    { ...success([team('a'), team('b')]), nextCursor: 'next' },
    failure('busy', -1),
    success([team('c'), team('a', 'newer')]),
  ];
  // The answers go out in call order: first render, query "q", further page, retry.
  const host = installTestHost({ 'agentTeam:list': () => answers.shift() });
  const { result, rerender } = renderHook(useAgentTeams, { initialProps: '' });
  await act(async () => rerender('q'));
  // The load for "q" has raised the generation, so this late answer must leave a and b in place.
  await act(async () => outdated.give(success([team('outdated')])));

  await act(() => result.current.load(result.current.nextCursor));
  expect(result.current).toMatchObject({ items: [team('a'), team('b')], failure: { message: 'busy', cursor: 'next' } });

  await act(() => result.current.load(result.current.failure?.cursor));
  const { items, nextCursor, failure: left } = result.current;
  expect([items, nextCursor, left]).toEqual([[team('a', 'newer'), team('b'), team('c')], undefined, undefined]);
  expect(host.got('agentTeam:list')).toEqual([{}, { q: 'q' }, { q: 'q', cursor: 'next' }, { q: 'q', cursor: 'next' }]);
});
