/*
 * Benchmarks running agent servers and yields the figures one at a time, each set against a
 * baseline: an empty Node.js process, a store with little in it, or a single session. Both servers
 * talk to one scripted provider, so no real model takes part. The steps share the first server and
 * run strictly in order: it is restarted for the start times, then gets its small store, then
 * streams sessions. Wherever times are compared, the two sides take turns and their medians count.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { type Figure, median, ratio, surplus } from '../../scripts/figure.ts';
import { newId, newMessageId } from './identifiers.ts';
import { SessionStore } from './store/session-store.ts';
import type { EventReader } from './testing/event-reader.ts';
import { type RunningServer, startServer } from './testing/running-server.ts';
import { SCRIPTED_VARIABLES, type ScriptedProvider, startScriptedProvider } from './testing/scripted-provider.ts';

export const title = 'Agent server';

export async function* measure(): AsyncIterable<Figure> {
  const provider = await startScriptedProvider();
  const setUp = { configuration: provider.configuration(), variables: SCRIPTED_VARIABLES };
  const [server, fullServer] = await Promise.all([startServer(setUp), startServer(setUp)]);
  try {
    yield* startAndMemory(server);
    yield* reading(fullServer, server);
    // The event reader is opened only now, after the restarts in startAndMemory, so it belongs to
    // the server process that runs the sessions.
    yield await manyAtOnce(server, provider, await server.events());
  } finally {
    await Promise.all([server.dispose(), fullServer.dispose(), provider.close()]);
  }
}

async function* startAndMemory(server: RunningServer): AsyncIterable<Figure> {
  // Both measurements below overwrite their number in every turn, so the memory figure compares
  // the processes of the eleventh turn and has to be yielded after sideBySide.
  const memory = { ours: 0, bare: 0, unit: 'MB' };
  const starts = await sideBySide(
    11,
    async () => {
      await server.stop();
      const ms = await timeOf(() => server.start());
      memory.ours = residentMegabytes(server.pid);
      return ms;
    },
    async () => {
      const begun = performance.now();
      // The open stdin keeps the empty process alive after its first output, so that its memory
      // can be read. Ending stdin lets it exit before the next turn begins.
      const empty = spawn(process.execPath, ['-e', 'console.log(); process.stdin.resume()']);
      await once(empty.stdout, 'data');
      const ms = performance.now() - begun;
      memory.bare = residentMegabytes(empty.pid);
      empty.stdin.end();
      await once(empty, 'exit');
      return ms;
    },
  );
  yield surplus('Start until healthy, over an empty Node.js', starts, 250);
  yield ratio('Idle memory, against an empty Node.js', memory, { atMost: 2 });
}

/** The same question to a store that holds far more, and to one that holds just what is asked for. */
async function* reading(full: RunningServer, small: RunningServer): AsyncIterable<Figure> {
  // The ids are those of the last session in each store, which holds all the messages. Filling
  // ends before the first request, so no write falls into a timing.
  const [inFull, inSmall] = [fill(full, 10_000, 5000), fill(small, 100, 300)];
  const ask = (server: RunningServer, path: string) => () => timeOf(() => server.ok('GET', server.managing + path));
  const compare = async (name: string, pathOf: (sessionID: string) => string) =>
    ratio(name, await sideBySide(101, ask(full, pathOf(inFull)), ask(small, pathOf(inSmall))), { atMost: 1.5 });

  yield await compare(
    '100 sessions out of 10,000, against out of 100',
    (id) => `/sessions?limit=100&includeSessionId=${id}`,
  );
  yield await compare('300 messages out of 5,000, against out of 300', (id) => `/sessions/${id}/snapshot?limit=300`);
  // The full store returns 10,000 / 100 = 100 times as many sessions, so this limit lets the time
  // grow in step with the answer but no faster.
  const whole = await sideBySide(11, ask(full, '/sessions'), ask(small, '/sessions'));
  yield ratio('All 10,000 sessions, against all 100', whole, { atMost: 100 });
}

/** Every answer is 100 pieces at 100 a second, the pace of a quick model. */
async function manyAtOnce(server: RunningServer, provider: ScriptedProvider, events: EventReader): Promise<Figure> {
  // The 100 pairs become 200 steps in one list. The waits alone add up to 100 × 10 ms, about a
  // second for each run.
  provider.otherwise = Array.from({ length: 100 }, () => [{ text: 'word ' }, { wait: () => delay(10) }]).flat();
  const run = (count: number) => () => timeOf(() => runSessions(server, events, count));
  return ratio('50 sessions streaming at once, against one', await sideBySide(3, run(50), run(1)), { atMost: 1.5 });
}

function runSessions(server: RunningServer, events: EventReader, count: number): Promise<unknown> {
  const runOne = async () => {
    const { id } = await server.createSession();
    // Listening starts before the prompt is sent, so that a run which ends quickly is not missed.
    const ended = events.next('session.idle', id);
    await server.prompt(id, 'Go');
    if ((await ended).properties.outcome !== 'completed') throw new Error('A run failed');
  };
  return Promise.all(Array.from({ length: count }, runOne));
}

/** Writes sessions into the store, and messages into the last of them, whose id it answers. */
function fill(server: RunningServer, sessions: number, messages: number): string {
  const store = new SessionStore(join(server.data, 'sessions.db'));
  const directory = server.workspace;
  const draft = { workspace: { id: server.workspaceID, directory }, directory, title: 'Weekly report', permission: [] };
  let sessionID = '';
  store.transaction(() => {
    for (let count = 0; count < sessions; count += 1) sessionID = store.create(draft).id;
    for (let created = 0; created < messages; created += 1) {
      const messageID = newMessageId();
      store.putMessage(sessionID, { id: messageID, sessionID, role: 'user', agent: 'velmor', time: { created } });
      store.putPart(sessionID, { id: newId('prt'), messageID, sessionID, type: 'text', text: 'word '.repeat(200) });
    }
  });
  store.close();
  return sessionID;
}

/** The medians of two measurements taken in turns, so that a busy moment of the machine hits both. */
async function sideBySide(times: number, ours: () => Promise<number>, bare: () => Promise<number>) {
  const samples = { ours: [] as number[], bare: [] as number[] };
  for (let turn = 0; turn < times; turn += 1) {
    // Each side finishes before the other starts, so the two never compete for the machine.
    samples.ours.push(await ours());
    samples.bare.push(await bare());
  }
  return { ours: median(samples.ours), bare: median(samples.bare), unit: 'ms' };
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const begun = performance.now();
  await work();
  return performance.now() - begun;
}

function residentMegabytes(pid: number | undefined): number {
  // The kernel gives VmRSS in kB, so 51200 becomes 50 MB. This needs Linux's /proc and a process
  // that is still alive; without a match the result is NaN.
  return Number(/VmRSS:\s*(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'latin1'))?.[1]) / 1024;
}
