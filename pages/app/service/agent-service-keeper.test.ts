/*
 * Runs `AgentServiceKeeper` on a fake clock against a fake host, and checks at which seconds it
 * asked for a server and which failure it reported in the end. `startKeeper` lets the first start
 * succeed and gives the later ones to the test. The tests then call `serverLost` and
 * `serverAnnounced` themselves, as the host's messages would, and move time with `pass`.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { failure, installTestHost, lateAnswer, success, toasts } from '../../shell/testing/test-host.ts';
import { AgentServiceKeeper } from './agent-service-keeper.ts';

const running = () => success({ baseUrl: 'http://127.0.0.1:1' });
const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000);

/** The first start succeeds. `answer` handles all later ones. */
async function startKeeper(answer: (keeper: AgentServiceKeeper) => unknown) {
  // The clock starts at 0, so `Date.now()` divided by 1000 gives the seconds since the start of
  // the test.
  vi.useFakeTimers({ now: 0 });
  // A `failure` of null means that the keeper is connected or still trying. An empty string means
  // that it has given up without a reason from the host.
  const seen = { askedAtSeconds: [] as number[], failure: null as string | null };
  const keeper = new AgentServiceKeeper({
    connected: () => (seen.failure = null),
    reconnecting: () => (seen.failure = null),
    failed: (error) => (seen.failure = (error as Error).message),
  });
  // `push` returns the new length of the list, so one expression both records the time and
  // recognises the first request.
  installTestHost({
    'halden:ensureStarted': () =>
      seen.askedAtSeconds.push(Math.round(Date.now() / 1000)) === 1 ? running() : answer(keeper),
  });
  onTestFinished(() => {
    keeper.stop();
    vi.useRealTimers();
  });
  await keeper.start();
  return { keeper, seen };
}

/**
 * Reports the loss while the request is still open. The keeper only notes it then, and decides
 * when the answer arrives.
 */
const losing = (answer: () => unknown) => (keeper: AgentServiceKeeper) => {
  keeper.serverLost();
  return answer();
};

/**
 * The server lives for 10 ms, far less than the 30 seconds that would reset the count of retries.
 * The recorded times are rounded, so these few milliseconds do not show in them.
 */
function startAndDie(keeper: AgentServiceKeeper) {
  keeper.serverAnnounced();
  setTimeout(() => keeper.serverLost(), 10);
  return running();
}

test.each<[string, (keeper: AgentServiceKeeper) => unknown, string]>([
  ['is refused', () => failure('No port'), 'No port'],
  ['fails on the channel', () => Promise.reject(new Error('Gone')), 'Gone'],
  ['is reported as lost and as refused', losing(() => failure('No port')), 'No port'],
  ['dies before its answer arrives', losing(running), ''],
  ['succeeds, and the server dies', startAndDie, ''],
])('a restart that always %s is tried after growing pauses, then given up', async (_, answer, message) => {
  const { keeper, seen } = await startKeeper(answer);
  keeper.serverLost();
  await pass(30);
  // The last attempt is due at second 31, so the keeper must still be trying here.
  expect(seen.failure).toBeNull();
  await pass(600);
  // The pauses of 0, 1, 2, 4, 8 and 16 seconds add up to 0, 1, 3, 7, 15 and 31. An attempt that
  // was counted twice would skip a pause and shorten this list.
  expect(seen).toEqual({ askedAtSeconds: [0, 0, 1, 3, 7, 15, 31], failure: message });
  expect(toasts()).toEqual([]);
});

// Each server lives for 60 seconds. After 30 the count of retries returns to 0, so every death
// gets the first pause, which is 0.
test('a server that dies only now and then is restarted at once every time', async () => {
  const { keeper, seen } = await startKeeper(running);
  for (let death = 0; death < 8; death++) {
    await pass(60);
    keeper.serverLost();
  }
  // Even a pause of 0 goes through a timer, so the restart after the eighth death needs one more
  // turn of the clock.
  await pass(0);
  expect(seen).toEqual({ askedAtSeconds: [0, 60, 120, 180, 240, 300, 360, 420, 480], failure: null });
});

test('after the last failure, a server that another page has started gets all attempts again', async () => {
  const { keeper, seen } = await startKeeper(() => failure('No port'));
  keeper.serverLost();
  await pass(100);
  keeper.serverAnnounced();
  keeper.serverLost();
  await pass(30);
  expect(seen.failure).toBeNull();
  // The new series runs at 100, 101, 103, 107 and 115 seconds, with the next attempt due at 131.
  // Without the reset by `serverAnnounced`, the loss would have failed at once.
  expect(seen.askedAtSeconds.at(-1)).toBe(115);
});

// After `stop` the late refusal belongs to an earlier turn and is dropped, so nothing is shown.
// `stopRetrying` lets the open request finish but uses up the retries, so its refusal is reported
// as final.
test.each<[string, (keeper: AgentServiceKeeper) => void, string | null]>([
  ['the stop', (keeper) => keeper.stop(), null],
  ['a cancelled repair', (keeper) => keeper.stopRetrying(), 'Refused'],
])('nothing more is asked after %s', async (_, end, shown) => {
  const late = lateAnswer();
  const { keeper, seen } = await startKeeper(late.handler);
  keeper.serverLost();
  // Runs the timer of 0 ms, so that the request is open when `end` is called. `stopRetrying` has
  // an effect only in that phase.
  await pass(0);
  end(keeper);
  late.give(failure('Refused'));
  keeper.serverLost();
  await pass(600);
  expect(seen).toEqual({ askedAtSeconds: [0, 0], failure: shown });
});
