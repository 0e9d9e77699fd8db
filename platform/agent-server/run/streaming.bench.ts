/*
 * Measures how many milliseconds the server adds between a provider's first text and its arrival
 * as an event. Each sample reads the same scripted reply twice, through the server and straight
 * from the provider, so that the cost of a plain local request can be set against the total. This
 * is done with one session alone and then again while others keep streaming.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { type Figure, median, percentile, surplus } from '../../../scripts/figure.ts';
import type { EventReader } from '../testing/event-reader.ts';
import { type RunningServer, startServer, until } from '../testing/running-server.ts';
import {
  SCRIPTED_VARIABLES,
  type ScriptedProvider,
  type Step,
  startScriptedProvider,
} from '../testing/scripted-provider.ts';

const SESSIONS = 50;
const SAMPLES = 200;
const GOAL_MS = 2;
/** A quick model: 50 tokens a second. */
const TOKEN_INTERVAL_MS = 20;
const THINKING_MS = 10;

export const title = "From a provider's first text to the event stream";

interface Stage {
  provider: ScriptedProvider;
  server: RunningServer;
  events: EventReader;
}

export async function* measure(): AsyncIterable<Figure> {
  const provider = await startScriptedProvider();
  const server = await startServer({ configuration: provider.configuration(), variables: SCRIPTED_VARIABLES });
  try {
    const stage = { provider, server, events: await server.events() };
    yield* figures('one session', stage);
    // The measured session is the fiftieth, so 49 others make up the load.
    await keepStreaming(stage, SESSIONS - 1);
    yield* figures(`${SESSIONS} sessions streaming`, stage);
  } finally {
    await server.dispose();
    await provider.close();
  }
}

async function* figures(name: string, stage: Stage): AsyncIterable<Figure> {
  const ours: number[] = [];
  const bare: number[] = [];
  // The two ways take turns, so a slow spell of the machine falls on both and not on one of them.
  for (let sample = 0; sample < SAMPLES; sample += 1) {
    ours.push(await delayOf(stage, throughServer));
    bare.push(await delayOf(stage, straightFromProvider));
  }
  yield surplus(`${name}, median`, { ours: median(ours), bare: median(bare), unit: 'ms' }, GOAL_MS);
  const slow = { ours: percentile(ours, 90), bare: percentile(bare, 90), unit: 'ms' };
  yield surplus(`${name}, 90th percentile`, slow, GOAL_MS);
}

/** `read` asks and answers when the text arrived. */
async function delayOf(stage: Stage, read: (stage: Stage) => Promise<number>): Promise<number> {
  let sent = 0;
  const think = async () => {
    await pause(THINKING_MS);
    sent = performance.now();
  };
  // The time is noted in the last step before the text, which keeps the thinking pause out of the
  // result. The second pause separates the text from the end of the reply.
  stage.provider.reply([{ wait: think }, { text: 'First' }, { wait: () => pause(THINKING_MS) }]);
  return (await read(stage)) - sent;
}

async function throughServer({ server, events }: Stage): Promise<number> {
  const { id } = await server.createSession();
  events.all.length = 0;
  await server.prompt(id, 'Go');
  // The first is the user's own.
  await events.next('message.part.updated', id);
  const { at } = await events.next('message.part.updated', id);
  await events.next('session.idle', id);
  return at;
}

async function straightFromProvider({ provider }: Stage): Promise<number> {
  const body = JSON.stringify({ stream: true, messages: [{ role: 'user', content: 'Go' }] });
  const response = await fetch(`${provider.url}/chat/completions`, { method: 'POST', body });
  // Stays NaN if the text never arrives, so the sample becomes NaN too and not a believable
  // number.
  let at = Number.NaN;
  for await (const chunk of response.body ?? []) if (Buffer.from(chunk).includes('First')) at = performance.now();
  return at;
}

async function keepStreaming({ provider, server }: Stage, sessions: number): Promise<void> {
  const token: Step[] = [{ wait: () => pause(TOKEN_INTERVAL_MS) }, { text: 'word ' }];
  // At 20 ms a token, 20,000 tokens last at least 400 seconds. The 400 reads of a round, with two
  // pauses of 10 ms each, need at least 8, so the load has ample time to spare.
  provider.otherwise = Array.from({ length: 20_000 }, () => token).flat();
  for (let count = 0; count < sessions; count += 1) await server.prompt((await server.createSession()).id, 'Talk');
  // Measuring starts only when the provider has all these replies open at once.
  await until(() => provider.open === sessions);
}
