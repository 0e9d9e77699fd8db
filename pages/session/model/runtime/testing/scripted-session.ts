/*
 * Builds a SessionRuntime whose client, host channel and fetch are mocks, along with small
 * builders for messages and snapshots. A test selects a session through the inputs, pushes events
 * to the registered listeners and reads the runtime's state. Most helpers return the promise of
 * settle, so awaiting them also waits for the publication that follows. Clean-up is registered
 * when the runtime is made, so tests need not stop it themselves.
 */
import { fieldsOf } from '@velmor/shared/is-record';
import { onTestFinished, vi } from 'vitest';
import type { AgentServerClient } from '../../../../shell/agent-server/agent-server-client.ts';
import { installTestHost, success } from '../../../../shell/testing/test-host.ts';
import { SessionRuntime } from '../session-runtime.ts';
import { testInputs } from './test-inputs.ts';

/**
 * The id is also the text, which lets a test recognise the message in texts(). Its time of 1 puts
 * it before an answer, which has 2.
 */
export const user = (id: string, created = 1) => ({
  info: { id, sessionID: 'A', role: 'user', time: { created } },
  parts: [textPart(id, id)],
});

/**
 * The given info is spread last, so it can replace the time or add an error.
 */
export const answer = (id: string, parts: object[] = [], info: object = {}) => ({
  info: { id, sessionID: 'A', role: 'assistant', time: { created: 2 }, ...info },
  parts,
});

/**
 * The part id follows from the message id, and delta() builds the same one to reach this part.
 */
export const textPart = (messageID: string, text: string) => ({
  id: `${messageID}.text`,
  messageID,
  sessionID: 'A',
  type: 'text',
  text,
});

export const snapshot = (type: string, messages: object[] = [], todos: object[] = []) => ({
  item: { session: { id: 'A', directory: '/work' }, status: { type }, messages, todos },
});

/** Lets every promise settle and the next publication happen. */
export const settle = (ms = 20) => vi.advanceTimersByTimeAsync(ms);

/** A runtime on fake timers, with a client and a host that answer as the test says. No session is selected yet. */
export function scriptedRuntime(handlers?: Parameters<typeof installTestHost>[0]) {
  // Has to come before the runtime exists, so that the timers it sets are fake ones.
  vi.useFakeTimers();
  const host = installTestHost({ 'agentTeam:getSessionBinding': () => success(), ...handlers });
  // Takes any parameters, so that a test can look at them later, and resolves to the same result
  // on every call.
  const call = (result?: unknown) => vi.fn(async (..._parameters: unknown[]) => result);
  const client = {
    getSessionSnapshot: call(snapshot('idle')),
    getSessionMessages: call({ items: [] }),
    getSessionDiff: call([]),
    getTurnsWithChanges: call([]),
    getSessionMessage: call(),
    sessionPromptAsync: call(),
    sessionAbort: call(),
    sessionRetry: call({ result: 'started' }),
    deleteMessage: call(),
    permissionReply: call(),
    questionList: call([]),
    questionReply: call(),
    questionReject: call(),
  };

  const listeners = new Set<(message: unknown) => void>();
  // Ignores the channel, so one set holds all listeners and its size shows whether any were left
  // behind.
  const on = (_channel: string, listener: (message: unknown) => void) => {
    listeners.add(listener);
    return () => listeners.delete(listener);
  };
  vi.stubGlobal('rawChannels', { on });
  const fetch = vi.fn(async (_url: string, _request: { body: string }): Promise<unknown> => ({ ok: true }));
  vi.stubGlobal('fetch', fetch);

  const inputs = testInputs(client as unknown as AgentServerClient, { id: 'ws', path: '/work' });
  const runtime = new SessionRuntime(inputs);
  const stop = runtime.start();
  // The time after the stop lets remaining work end on the fake clock before the real one returns.
  onTestFinished(async () => {
    stop();
    await settle();
    vi.useRealTimers();
  });

  const push = (action: string, params: object) => {
    for (const listener of listeners) listener({ action, params });
  };
  const emit = (type: string, properties: object = {}) => {
    push('sessionEvent', { sessionID: 'A', payload: { type, properties: { sessionID: 'A', ...properties } } });
    // The default of 20 ms is longer than the store's flush delay of 16 ms, so the change is
    // visible afterwards.
    return settle();
  };

  return {
    ...runtime.operations,
    state: runtime.getState,
    runtime,
    host,
    client,
    inputs,
    fetch,
    listeners,
    push,
    emit,
    select(selectedSessionId: string | null) {
      inputs.setState({ selectedSessionId });
      return settle();
    },
    send: (text = 'Go', messageID?: string) =>
      runtime.operations.sendPrompt({ messageID, parts: [{ type: 'text', text }] }),
    busy: () => emit('session.status', { status: { type: 'busy' } }),
    // Reports the end of a run with two events, first the status and then the idle event.
    async idle() {
      await emit('session.status', { status: { type: 'idle' } });
      await emit('session.idle');
    },
    delta: (messageID: string, delta: string) =>
      emit('message.part.delta', { messageID, partID: `${messageID}.text`, field: 'text', delta }),
    /** The texts of all parts, in the order shown. */
    texts: () => runtime.getState().messages.flatMap(({ parts }) => parts.flatMap((part) => fieldsOf(part).text ?? [])),
    /** The bodies that were posted to an "app://" address that ends like this. */
    posted: (end: string) =>
      fetch.mock.calls.filter(([url]) => url.endsWith(end)).map(([, { body }]) => JSON.parse(body)),
  };
}

/** The same with session "A" open. */
export async function openSession(first = snapshot('idle'), handlers?: Parameters<typeof installTestHost>[0]) {
  const session = scriptedRuntime(handlers);
  // Stays in force for later requests too, so a refresh gets the same snapshot unless the test
  // sets another.
  session.client.getSessionSnapshot.mockResolvedValue(first);
  await session.select('A');
  return session;
}

/** Delays the next answer of a mock until the test gives it. To make it fail, give a rejected promise. */
export function holdNext(mock: { mockImplementationOnce(handler: () => Promise<unknown>): unknown }) {
  // Does nothing until the mock has been called. An answer given earlier is lost, and the request
  // then stays open.
  let give: (answer: unknown) => void = () => {};
  mock.mockImplementationOnce(() => new Promise((resolve) => (give = resolve)));
  return (answer?: unknown) => {
    give(answer);
    return settle();
  };
}
