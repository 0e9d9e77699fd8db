/*
 * A scripted provider plays the model here, and the tests compare the request bodies it receives.
 * They cover what a later request repeats of earlier answers, how a conversation is shortened to
 * fit the model's context, and what stays the same between requests. Replies are used up in order,
 * one for each request, so the indexes into the provider's calls depend on the order of prompts,
 * retries and refusals.
 */
import { fieldsOf } from '@velmor/shared/is-record';
import { expect, test } from 'vitest';
import { startAgent } from '../../testing/agent-activity.ts';
import type { ModelCall } from '../../testing/scripted-requests.ts';

const event = (data: object) => ({ raw: `data: ${JSON.stringify(data)}\n\n` });
const sent = (call: ModelCall | undefined) => JSON.stringify(fieldsOf(call?.body).messages);

test.each([
  [{ reasoning: 'Hm' }, '"reasoning":"Hm"'],
  [{ reasoning_content: 'Hm' }, '"reasoning_content":"Hm"'],
  [
    { content: [{ type: 'thinking', thinking: [{ type: 'text', text: 'Hm' }] }] },
    '"thinking":[{"type":"text","text":"Hm"}]',
  ],
])('reasoning sent as %j goes back on later prompts and retries, and broken text does not', async (delta, echo) => {
  const agent = await startAgent();
  const { provider } = agent;
  // Call 0 gets the reasoning and "One", call 1 breaks off after "Broken", call 2 is the retry,
  // and call 3 goes to the other model.
  provider.reply([event({ choices: [{ delta }] }), { text: 'One' }], [{ text: 'Broken' }, 'end'], 'Two', 'Three');
  await agent.run();
  await agent.prompt();
  await agent.failure();
  await agent.post('retry');
  await agent.ended();
  expect(sent(provider.calls[1])).toContain(echo);
  // Equality shows both things at once: the reasoning is sent again, and "Broken" has left no
  // trace in the retry.
  expect(sent(provider.calls[2])).toBe(sent(provider.calls[1]));
  await agent.run('Go', { model: { providerID: 'scripted', modelID: 'other' } });
  // Reasoning is returned only to the model that produced it, so a change of model drops it.
  expect(sent(provider.calls[3])).not.toContain('Hm');
});

test('thinking blocks keep their place and signature, which the pages never get', async () => {
  const agent = await startAgent({ protocol: 'anthropic' });
  const blocks = [
    { type: 'thinking', thinking: 'First', signature: 'signed-1' },
    { type: 'text', text: 'Between' },
    { type: 'thinking', thinking: 'Second', signature: 'signed-2' },
  ];
  agent.provider.reply(
    blocks.map((block, index) => event({ type: 'content_block_start', index, content_block: block })),
    'Two',
  );
  await agent.run();
  await agent.run();
  // The whole array is compared, so a text block that moved before or after both thinking blocks
  // would fail.
  expect(agent.provider.calls[1]?.body).toMatchObject({ messages: [{}, { content: blocks }, {}] });
  // Both ways to the pages are searched: the stored snapshot and the published events. The shared
  // prefix finds either signature.
  expect(JSON.stringify([await agent.server.snapshot(agent.id), agent.events.all])).not.toContain('signed-');
});

test('the model is told of an answer that broke off, but not of the end of one whose next prompt was deleted', async () => {
  const agent = await startAgent();
  const { provider, server } = agent;
  // The finish reason "length" marks an answer that was cut at the output limit, although its
  // stream ends properly.
  const half = [
    event({ choices: [{ delta: { content: 'Half' }, finish_reason: 'length' }] }),
    { raw: 'data: [DONE]\n\n' },
    'end' as const,
  ];
  provider.reply('One', half, 'Rest', 'Three');
  await agent.run('First');
  await agent.run('Second');
  await agent.post('retry');
  await agent.ended();
  const { messages } = await server.snapshot(agent.id);
  const second = messages.filter(({ info }) => info.role === 'user')[1]?.info.id;
  // Only the prompt "Second" is deleted. Its answers stay, which puts "One" and "Half" directly
  // after each other.
  await server.ok('DELETE', `${server.agent}/session/${agent.id}/message/${second}`);
  await agent.run('Third');

  const note = { role: 'user', content: expect.stringContaining('broke off') };
  expect(fieldsOf(provider.calls[2]?.body).messages).toMatchObject([{}, {}, { content: 'One' }, {}, {}, note]);
  // "One" and "Half" are joined into one assistant message without a note between them, because
  // "One" had ended normally. The note after "Half" remains, since that answer did break off.
  expect(fieldsOf(provider.calls[3]?.body).messages).toMatchObject([
    { role: 'system' },
    { content: 'First' },
    { role: 'assistant', content: 'One\n\nHalf' },
    note,
    { role: 'assistant', content: 'Rest' },
    { content: 'Third' },
  ]);
});

// With 32 KiB, three outputs (98,304 bytes) already exceed the first limit of 32,000 * 0.9 * 3.3 =
// 95,040 bytes, so nothing is asked of the cache. With 2 KiB, shortening must be rare enough for
// 90% of the requests to continue the one before.
test.each([
  { kib: 32, leastCachedShare: 0 },
  { kib: 2, leastCachedShare: 0.9 },
])(
  '200 steps with outputs of $kib KiB fit into 32,000 tokens and keep a loaded skill',
  async ({ kib, leastCachedShare }) => {
    const files = {
      big: `${'x'.repeat(1023)}\n`.repeat(kib),
      '.zarn/skills/rules/SKILL.md': `Always sign. ${'Really. '.repeat(20)}`,
    };
    const agent = await startAgent({ model: { limit: { context: 32_000 } }, files });
    const requests: string[] = [];
    const { promise: finished, resolve } = withResolver();
    agent.provider.otherwise = (call) => {
      // A request without tools is the one for a summary. It is answered apart and not counted as
      // a step.
      if (call.tools.length === 0) return 'The summary';
      if (JSON.stringify(call.body).length > 32_000 * 4) throw new Error('The request is too large');
      // The closing bracket of the array is cut off. With it, a longer list of messages could
      // never start with the text of a shorter one.
      requests.push(sent(call).slice(0, -1));
      if (requests.length === 1) return [{ call: 'skill', input: { name: 'rules' } }];
      if (requests.length <= 200) return [{ call: 'read', input: { filePath: 'big' } }];
      resolve();
      return 'Done';
    };
    await agent.prompt();
    await finished;
    expect((await agent.ended()).outcome).toBe('completed');
    // The skill was loaded in the first step, so its text is among the oldest and has to outlast
    // all shortening.
    expect(requests.at(-1)).toContain('Always sign');
    // After slice(1), the same index in the full list is the request before. 201 requests give 200
    // such pairs.
    const cached = requests.slice(1).filter((request, index) => request.startsWith(requests[index] ?? ''));
    expect(cached.length / 200).toBeGreaterThanOrEqual(leastCachedShare);
  },
);

test('a single step that is too large is shortened, its skill last, and the limit is remembered', async () => {
  const skill = 'Always sign. '.repeat(1000).trim();
  const files = { big: `${'x'.repeat(1023)}\n`.repeat(30), '.zarn/skills/rules/SKILL.md': skill };
  const agent = await startAgent({ files });
  const read = { call: 'read', input: { filePath: 'big' } };
  // One step holds about 13,000 characters of skill and three outputs of 30 KiB. There is nothing
  // older to remove, so the step itself has to shrink.
  const step = [{ call: 'skill', input: { name: 'rules' } }, read, read, read];
  let refusals = 0;
  agent.provider.otherwise = (call) => {
    if (call.tools.length === 0) return 'The summary';
    // The provider's real limit is lower than the configuration says. Each refusal multiplies the
    // limit by 0.6: after 100,000 bytes come at most 60,000, then at most 36,000, which passes.
    if (JSON.stringify(call.body).length < 50_000) return call.results.length > 0 ? 'Done' : step;
    refusals += 1;
    return { status: 400, body: { error: { message: 'Range of input length should be [1, 15000]' } } };
  };
  expect((await agent.run()).outcome).toBe('completed');
  expect(agent.provider.calls.at(-1)?.results[0]).toContain(skill);
  expect(agent.provider.calls.at(-1)?.results[1]).toContain('the middle is left out');
  expect(refusals).toBeGreaterThan(0);
  // The count starts again, so that the second run shows whether the accepted size was remembered:
  // it must not be refused even once.
  refusals = 0;
  expect([(await agent.run()).outcome, refusals]).toEqual(['completed', 0]);
});

test('a command and an attachment go out as they first did, and a refused temperature stays out', async () => {
  const files = { '.zarn/commands/review.md': '---\ndescription: d\n---\nReview $ARGUMENTS closely', note: 'Before' };
  const agent = await startAgent({ files, configuration: { agent: { velmor: { temperature: 0.2 } } } });
  // The refusal takes the first call and its repetition gets "One", so the second run is call 2.
  agent.provider.reply({ status: 400, body: { error: { message: 'No temperature' } } }, 'One', 'Two');
  const file = { type: 'file', url: `file://${agent.path('note')}`, filename: 'note', mime: 'text/plain' };
  await agent.run('', { parts: [{ type: 'text', text: '/review this' }, file] });
  // The file changes between the runs. The later request must still carry the old text, or the
  // beginning of the conversation would differ from what was sent before.
  agent.write('note', 'After');
  await agent.run();
  // The dot does not match a line break, so exactly one line, the opening of the attachment,
  // stands between command and content.
  expect(agent.provider.calls[2]?.prompts[0]).toMatch(/^Review this closely\n.*\nBefore/);
  expect(agent.provider.calls[2]?.body).not.toHaveProperty('temperature');
});

function withResolver() {
  let resolve: () => void = () => undefined;
  const promise = new Promise<void>((done) => {
    // The executor runs at once, inside the constructor, so the returned object already holds the
    // real function and not the placeholder.
    resolve = done;
  });
  return { promise, resolve };
}
