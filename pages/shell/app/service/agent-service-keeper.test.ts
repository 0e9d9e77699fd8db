/*
 * Drives the keeper with a fake clock and a fake host, and compares the seconds at which it asks
 * for a start. The helpers send the host's events, and `seen` gathers the asks and the last
 * failure shown.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { untypedHub } from '../host/event-hub.ts';
import { failure, installTestHost, lateAnswer, success, toasts } from '../testing/test-host.ts';
import { AgentServiceKeeper, type ServiceFailure } from './agent-service-keeper.ts';

const lose = () => untypedHub.emit('haldenServiceLost', {});
const update = () => untypedHub.emit('haldenServiceUpdated', {});
const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000);

function startKeeper(answer: () => unknown) {
  // The clock begins at 0, so that `Date.now()` reads as time since the start.
  vi.useFakeTimers({ now: 0 });
  const seen = { askedAtSeconds: [] as number[], failure: null as ServiceFailure | null };
  installTestHost({
    'halden:ensureStarted': () => {
      // Rounding hides the 10 ms that `startAndDie` adds to each round.
      seen.askedAtSeconds.push(Math.round(Date.now() / 1000));
      return answer();
    },
  });
  const keeper = new AgentServiceKeeper((shown) => (seen.failure = shown));
  keeper.start();
  // Runs after a failed expectation too, so no keeper or fake clock reaches the next test.
  onTestFinished(() => {
    keeper.stop();
    vi.useRealTimers();
  });
  return { keeper, seen };
}

async function startAndDie() {
  await update();
  // The timer lets the answer arrive before the loss, unlike the case that loses the server first.
  setTimeout(() => void lose(), 10);
  return success();
}

test.each<[string, () => unknown, string]>([
  ['is refused', () => failure('No port'), 'No port'],
  ['fails on the channel', () => Promise.reject(new Error('Gone')), 'Gone'],
  ['is told as lost and as refused', () => lose().then(() => failure('No port')), 'No port'],
  ['dies before its answer arrives', () => lose().then(() => success()), ''],
  ['succeeds, and the server dies', startAndDie, ''],
])('a start that always %s is tried after growing pauses, then given up', async (_, answer, message) => {
  const { seen } = startKeeper(answer);
  // The pauses are 0, 1, 2, 4, 8 and 16 seconds, so the last ask comes at 31. At 30 there must be
  // no failure yet.
  await pass(30);
  expect(seen.failure).toBeNull();
  await pass(600);
  expect(seen).toEqual({ askedAtSeconds: [0, 0, 1, 3, 7, 15, 31], failure: { message } });
  expect(toasts()).toEqual([]);
});

test('a server that dies only now and then is back at once every time', async () => {
  const { seen } = startKeeper(success);
  for (let death = 0; death < 8; death++) {
    // A minute of life between deaths restores the patience, so each ask follows its loss without
    // a pause.
    await pass(60);
    await lose();
  }
  await pass(0);
  expect(seen).toEqual({ askedAtSeconds: [0, 60, 120, 180, 240, 300, 360, 420, 480], failure: null });
});

test.each<[string, (keeper: AgentServiceKeeper) => unknown]>([
  ['the user', (keeper) => keeper.retry()],
  ['a server that somebody else has started', () => update().then(lose)],
])('after giving up, %s clears the failure and brings the patience back', async (_, revive) => {
  const { keeper, seen } = startKeeper(() => failure('No port'));
  await pass(100);
  await revive(keeper);
  await pass(30);
  expect(seen.failure).toBeNull();
  // Revived at 100, the pauses begin again: 100 + 1 + 2 + 4 + 8 = 115. The next ask would come at
  // 131, after the 30 seconds watched here.
  expect(seen.askedAtSeconds.at(-1)).toBe(115);
});

test('nothing is asked after the stop, whatever was under way', async () => {
  const late = lateAnswer();
  const { keeper, seen } = startKeeper(late.handler);
  // The first ask is still open here; neither its late refusal nor the loss may lead to another.
  keeper.stop();
  late.give(failure('Stopped'));
  await lose();
  await pass(600);
  expect(seen).toEqual({ askedAtSeconds: [0], failure: null });
});
