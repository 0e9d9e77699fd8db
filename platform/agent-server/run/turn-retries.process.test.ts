/*
 * Checks how a turn that failed for a passing reason is repeated, by the published events and the
 * requests that reach the scripted model. The first test sits out a real pause. The others end the
 * pause by a request, a stop or a new prompt, after waiting for the failure that begins it.
 */
import { expect, test } from 'vitest';
import { startAgent } from '../testing/agent-activity.ts';

const BUSY = { status: 503, body: 'Busy' };
const read = [{ call: 'read', input: { filePath: 'a' } }];

test('a turn that nobody watches is repeated after a pause, and ends only with its outcome', async () => {
  const agent = await startAgent({ files: { a: 'A' } });
  // Three answers: a complete step, one that breaks off after "Half", and the repeated one. The
  // broken answer stays in the session.
  agent.provider.reply(read, [{ text: 'Half' }, 'cut'], 'Done');
  const { outcome, answers } = await agent.run();

  expect([outcome, answers.map(({ parts }) => parts.find(({ type }) => type === 'text'))]).toMatchObject([
    'completed',
    [undefined, { text: 'Half' }, { text: 'Done' }],
  ]);
  const events = agent.events.of(agent.id).filter(({ type }) => /^session.(status|error|idle)$/.test(type));
  const [, failure, next] = events;
  expect(events.map(({ type, properties }) => ('status' in properties ? properties.status.type : type))).toEqual([
    ...['busy', 'session.error', 'busy', 'idle', 'session.idle'],
  ]);
  // Measured from the error to the next "busy". There is only a lower bound, so a slow machine
  // does not fail the test.
  expect((next?.at ?? 0) - (failure?.at ?? 0)).toBeGreaterThan(4900);
});

test('five attempts follow a failure, each only once, and more after progress', async () => {
  const agent = await startAgent({ files: { a: 'A' } });
  const { provider } = agent;
  const retry = async (attempt: number) => {
    const path = `${agent.server.agent}/session/${agent.id}/retry`;
    const { status, body } = await agent.server.call('POST', path, { attempt });
    return body.result ?? status;
  };
  provider.reply(BUSY, BUSY, read);
  provider.otherwise = BUSY;
  await agent.prompt();
  // The second attempt succeeds with the read, and this progress sets the count back. The next
  // failure therefore announces attempt 1 again, and five more attempts follow.
  for (const attempt of [1, 2, 1, 2, 3, 4, 5]) {
    expect((await agent.failure()).nextAttempt).toBe(attempt);
    // The late request of a page whose countdown ended after the attempt was made.
    expect(await retry(attempt - 1)).toBe(409);
    expect(await retry(attempt)).toBe('started');
  }
  expect((await agent.failure()).nextAttempt).toBeNull();
  expect(await agent.ended()).toMatchObject({ outcome: 'failed', error: { data: { statusCode: 503 } } });
  expect(await retry(5)).toBe('nothing_to_retry');
  // The prompt, the seven attempts of the loop, and the step after the successful read make nine
  // requests.
  expect(provider.calls).toHaveLength(9);
});

test('a stop or a new prompt ends the pause, and a refused prompt does not', async () => {
  const agent = await startAgent();
  const { provider } = agent;
  provider.reply(BUSY);
  await agent.prompt('First');
  await agent.failure();
  await agent.post('abort');
  expect(await agent.ended()).toMatchObject({ outcome: 'interrupted', error: { name: 'MessageAbortedError' } });
  // The stop is published as a failure too. Taking that event here keeps it from being mistaken
  // for the failure of the second prompt.
  await agent.failure();

  provider.reply(BUSY, 'Answer');
  await agent.prompt('Second');
  await agent.failure();
  await expect(agent.prompt('Nobody', { agent: 'nobody' })).rejects.toThrow('agent_not_found');
  expect((await agent.server.snapshot(agent.id)).status).toEqual({ type: 'busy', nextAttempt: 1 });
  expect((await agent.run('Third')).outcome).toBe('completed');
  // "Second" was sent once only: the third prompt took the place of its next attempt.
  expect(provider.calls.map(({ prompts }) => prompts.at(-1))).toEqual(['First', 'Second', 'Third']);
  expect(await agent.post('retry')).toEqual({ result: 'nothing_to_retry' });
});

test('a sub-agent is repeated too, and its caller gets the answer', async () => {
  const agent = await startAgent();
  agent.provider.reply([{ call: 'subagent', input: { agent: 'general', prompt: 'Look' } }], BUSY, 'Found', 'Done');
  await agent.prompt();
  const { sessionID, nextAttempt } = (await agent.events.next('session.error')).properties;
  // The failure belongs to the sub-agent's own session, so the retry has to name that session and
  // not the caller's.
  expect([sessionID === agent.id, nextAttempt]).toEqual([false, 1]);
  // Without a number, the request means whichever attempt is due.
  await agent.server.ok('POST', `${agent.server.agent}/session/${sessionID}/retry`, {});
  expect((await agent.ended()).tools).toMatchObject([{ state: { output: expect.stringContaining('Found') } }]);
});
