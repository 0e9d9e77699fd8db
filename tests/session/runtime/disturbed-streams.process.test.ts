/*
 * The runtime against the real agent server and the host's real event forwarding, while streams are cut, the server is
 * killed and the user switches sessions. `VELMOR_SEEDS=100-199` runs other seeds; a failing test names its seed.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { SessionSnapshot } from '@velmor/shared/agent-server/session';
import type { Todo } from '@velmor/shared/agent-server/todo';
import { expect, it, onTestFinished } from 'vitest';
import { isOpenTodo, type SessionMessage } from '../../../pages/session/model/runtime/message-model.ts';
import { isPageMadeMessage } from '../../../pages/session/model/runtime/messages/message-cards.ts';
import { assistantsAfterLastUser } from '../../../pages/session/model/runtime/messages/message-operations.ts';
import { isCard } from '../../../pages/session/model/runtime/messages/part-rules.ts';
import { SessionRuntime } from '../../../pages/session/model/runtime/session-runtime.ts';
import { testInputs } from '../../../pages/session/model/runtime/testing/test-inputs.ts';
import { createAgentServerClient } from '../../../pages/shell/agent-server/agent-server-client.ts';
import { startServer } from '../../../platform/agent-server/testing/running-server.ts';
import {
  SCRIPTED_VARIABLES,
  type Script,
  type Step,
  startScriptedProvider,
} from '../../../platform/agent-server/testing/scripted-provider.ts';
import { installLaggingHost } from './testing/lagging-host.ts';

const [first = 1, last = first] = (process.env.VELMOR_SEEDS ?? '1-10').split('-').map(Number);
const SEEDS = Array.from({ length: last - first + 1 }, (_, index) => first + index);
const DISTURBANCES = 12;
/** Only a few short texts, so that a repeated delta is hard to tell from a new one. */
const WORDS = ['a ', 'a ', 'ab ', '好', 'b', '\n'];

it.each(SEEDS)('shows what the server has stored, seed %i', async (seed) => {
  const random = randomNumbers(seed);
  const provider = await startScriptedProvider();
  provider.otherwise = longAnswers(randomNumbers(-seed));
  onTestFinished(() => provider.close());
  const server = await startServer({ configuration: provider.configuration(), variables: SCRIPTED_VARIABLES });
  onTestFinished(() => server.dispose());
  const sessions = [(await server.createSession()).id, (await server.createSession()).id] as const;

  const lags = randomNumbers(seed + 0.5);
  const longestLag = 1 + random(3) * 30;
  const access = { baseUrl: server.url, token: server.tokens.client, hostToken: server.tokens.host };
  const host = installLaggingHost(() => lags(longestLag), access);
  await host.onStart(access);
  const inputs = testInputs(createAgentServerClient(access), { id: server.workspaceID, path: server.workspace });
  const runtime = new SessionRuntime(inputs);
  onTestFinished(runtime.start());
  const { sendPrompt, abort, refresh } = runtime.operations;

  const select = (index: number) => inputs.setState({ selectedSessionId: sessions[index] });
  const requests: Promise<unknown>[] = [];
  // A send or a stop may fail with the server. Only the resulting conversation matters.
  const attempt = (request: Promise<void>) => requests.push(Promise.allSettled([request]));
  const send = () => attempt(sendPrompt({ parts: [{ type: 'text', text: 'Tell me a long story' }] }));
  const sendWhenIdle = () => runtime.getState().status.type === 'idle' && !runtime.getState().loading && send();

  const disturbances = {
    sendWhenIdle,
    reload: () => void refresh(),
    stop: () => attempt(abort()),
    switchSession: () => select(random(2)),
    leaveAndReturn() {
      const { selectedSessionId } = inputs.getState();
      inputs.setState({ selectedSessionId: null });
      inputs.setState({ selectedSessionId });
    },
    async cutStream() {
      host.globalSse.pause();
      await delay(random(200));
      host.globalSse.resume();
    },
    async killServer() {
      await server.stop('SIGKILL');
      await server.start();
      if (random(2) === 0) return host.onReplaced();
      host.onStop();
      await host.onStart(access);
      inputs.setState({ client: createAgentServerClient(access) });
    },
  };
  const { killServer, stop, cutStream, ...frequent } = disturbances;
  const choices = [killServer, stop, cutStream, cutStream, ...Object.values(frequent), ...Object.values(frequent)];

  select(0);
  await expect.poll(() => runtime.getState().session, { interval: 5 }).not.toBeNull();
  send();
  const story: string[] = [];
  for (let step = 0; step < DISTURBANCES; step++) {
    await delay(random(150));
    sendWhenIdle();
    await delay(random(80));
    const disturb = choices[random(choices.length)] ?? send;
    story.push(disturb.name);
    await disturb();
  }
  await Promise.all(requests);

  // The test does not reload anything: the runtime has to recover by itself.
  await expect
    .poll(
      async () => {
        const stored = await server.snapshot(inputs.getState().selectedSessionId ?? '');
        const { messages, todos, status, loading, error, streamingMessageId, runTiming } = runtime.getState();
        expect(withoutPageParts(messages)).toEqual(stored.messages);
        const comparable = (todo: Todo) => (agreeOnOutcome(messages, stored) ? todo : withoutOutcome(todo));
        expect(todos.map(comparable)).toEqual(stored.todos.map(comparable));
        const running = host.activityStore.snapshot().flatMap(({ runningSessionIds }) => runningSessionIds);
        const activeInHost = running.includes(stored.session.id);
        return [stored.status.type, status.type, loading, error, streamingMessageId, runTiming.active, activeInHost];
      },
      { message: `seed ${seed}: ${story.join(', ')}` },
    )
    .toEqual(['idle', 'idle', false, null, null, false, false]);
});

/** Every prompt gets reasoning, text and two tool calls, followed by another long text. */
function longAnswers(random: (below: number) => number): Script {
  const stream = (kind: 'text' | 'reasoning', length: number) =>
    Array.from({ length }, (): Step[] => {
      const word = WORDS[random(WORDS.length)] ?? '';
      return [kind === 'text' ? { text: word } : { reasoning: word }, { wait: () => delay(6) }];
    }).flat();
  const todos = [{ content: 'Tell the story', status: 'in_progress' }];
  const calls: Step[] = [
    { call: 'todowrite', input: { todos } },
    { call: 'write', input: { filePath: 'story.md', content: 'Once' } },
  ];
  return ({ results }) =>
    results.length > 0
      ? [{ text: 'So: ' }, ...stream('text', 70)]
      : [...stream('reasoning', 20), ...stream('text', 30), ...calls];
}

function withoutPageParts(messages: readonly SessionMessage[]): SessionMessage[] {
  return messages
    .filter(({ info }) => !isPageMadeMessage(info.id))
    .map(({ info, parts }) => ({ info, parts: parts.filter((part) => !isCard(part) && part.type !== 'session-diff') }));
}

/** Whether page and server must show an unfinished todo with the same status, "completed" or "cancelled". */
function agreeOnOutcome(shown: readonly SessionMessage[], { session }: SessionSnapshot): boolean {
  const lastTurn = assistantsAfterLastUser(shown).flatMap(({ parts }) => parts);
  // The server uses the outcome of the last run, the page that of the run that left the todo open.
  const wroteTheList = lastTurn.some(
    (part) => part.type === 'tool' && part.tool === 'todowrite' && part.state?.status === 'completed',
  );
  // The page cancels todos when the user stops the run, even if the run had just completed on the server.
  const stoppedTooLate = session.outcome === 'completed' && lastTurn.some(isCard);
  return wroteTheList && !stoppedTooLate;
}

function withoutOutcome(todo: Todo) {
  return { id: todo.id, content: todo.content, open: isOpenTodo(todo) };
}

/** Random whole numbers below a limit, always the same for one seed. */
function randomNumbers(seed: number): (below: number) => number {
  let state = Math.imul(seed * 2, 0x9e3779b1);
  return (below) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}
