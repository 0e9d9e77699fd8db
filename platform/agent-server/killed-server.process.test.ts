/*
 * Kills real servers at random moments and checks what the restarted ones still know. Several
 * homes run side by side, each with its own server and scripted provider. In each round the
 * sessions are prompted without pause while events are collected, the server is killed and started
 * again, and the stored conversation is compared with what was accepted and heard before the kill.
 * The same sessions go through all rounds of a home.
 */
import { randomInt } from 'node:crypto';
import { readlinkSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { newMessageId } from './identifiers.ts';
import { listProcesses } from './processes/process-table.ts';
import { startAgent } from './testing/agent-activity.ts';
import type { EventReader } from './testing/event-reader.ts';
import { localEntry } from './testing/mcp-fixtures.ts';
import { type RunningServer, until, writeTestFile } from './testing/running-server.ts';
import type { Reply } from './testing/scripted-provider.ts';

/**
 * 4 homes with 25 kills each make the hundred of the test's name.
 */
const HOMES = 4;
const KILLS_PER_HOME = 25;
const SESSIONS_PER_HOME = 2;
/** About two turns of each session. */
const MAX_EVENTS_BEFORE_KILL = 120;

/**
 * Text in several pieces gives the kill a chance to fall between deltas. The bash call leaves a
 * sleep running in the background, which the restarted server has to get rid of.
 */
const TURN: Reply = [
  { text: 'One, ' },
  { text: 'two, ' },
  { text: 'three' },
  { call: 'bash', input: { command: 'sleep 600 > /dev/null 2>&1 & echo started' } },
  { call: 'local_refuse' },
  { call: 'write', input: { filePath: 'note.txt', content: 'Note' } },
];

test('after each of a hundred kills all that was acknowledged is there, and nothing is busy or running', async () => {
  // Every home is seen to its end, so that none is still starting programs when the test cleans up.
  const homes = await Promise.allSettled(Array.from({ length: HOMES }, killAgainAndAgain));
  // allSettled never rejects, so a failure has to be thrown again here or the test would pass.
  for (const home of homes) if (home.status === 'rejected') throw home.reason;
});

async function killAgainAndAgain(): Promise<void> {
  const { server, provider } = await startAgent();
  onTestFinished(() => {
    for (const pid of programsOf(server)) process.kill(pid, 'SIGKILL');
  });
  // This server leaves a program behind that does not notice the end of its input.
  const { type, command } = localEntry(join(server.root, 'pids'));
  // The second "sh" becomes $0 and the real command "$@". With exec the MCP program takes the
  // shell's place, while the sleep stays beside it.
  const local = { type, command: ['sh', '-c', 'sleep 600 > /dev/null 2>&1 & exec "$@"', 'sh', ...command] };
  writeTestFile(server.globalFile, { ...provider.configuration(), mcp: { local } });
  // A request without results gets the whole turn, the one that brings them gets "Done", so each
  // turn comes to an end.
  provider.otherwise = ({ results }) => (results.length > 0 ? 'Done' : TURN);
  const sessions = await Promise.all(Array.from({ length: SESSIONS_PER_HOME }, () => server.createSession()));

  for (let kill = 0; kill < KILLS_PER_HOME; kill += 1) {
    const events = await server.events();
    // Not awaited yet: the prompting has to go on while the kill is prepared. It ends when the
    // kill makes a call fail.
    const work = sessions.map(async ({ id }) => ({ id, accepted: await promptUntilKilled(server, events, id) }));
    // The upper bound is exclusive, so the kill waits for 2 to 119 events, and then for up to 9 ms
    // more to fall between them.
    const moment = randomInt(2, MAX_EVENTS_BEFORE_KILL);
    await until(() => events.all.length >= moment);
    await delay(randomInt(10));
    await server.stop('SIGKILL');
    const ended = await Promise.all(work);
    await server.start();

    // Programs of the killed server may outlive it for a moment, so their end is awaited, not
    // expected at once.
    await until(() => programsOf(server).length === 0);
    for (const { id, accepted } of ended) await expectSettled(server, events, id, accepted);
  }
  // A conversation that was cut off anywhere is still one that a provider accepts.
  expect(provider.calls.flatMap(({ fault }) => fault ?? [])).toEqual([]);
  expect(server.output).toEqual({ stdout: expect.not.stringContaining('ERROR'), stderr: '' });
}

/** Answers the ids of the prompts that were accepted. */
async function promptUntilKilled(server: RunningServer, events: EventReader, sessionID: string): Promise<string[]> {
  const accepted: string[] = [];
  try {
    for (;;) {
      const messageID = newMessageId();
      await server.prompt(sessionID, 'Go', { messageID });
      // Reached only once the server has answered. A prompt cut off by the kill is left out, since
      // nothing was promised about it.
      accepted.push(messageID);
      await events.next('session.idle', sessionID);
    }
  } catch {
    return accepted;
  }
}

async function expectSettled(server: RunningServer, events: EventReader, sessionID: string, accepted: string[]) {
  const { status, messages } = await server.snapshot(sessionID);
  const parts = messages.flatMap((message) => message.parts);
  expect(status.type).toBe('idle');
  expect(messages.filter(({ info }) => info.role === 'assistant' && !info.time.completed)).toEqual([]);
  expect(parts.filter((part) => part.type === 'tool' && /pending|running/.test(part.state.status))).toEqual([]);

  // Maps each id to the text a client knew of it: accepted prompts first, then the events in
  // order, where an update replaces the text and a delta extends it.
  const heard = new Map(accepted.map((id) => [id, '']));
  for (const { type, properties } of events.of(sessionID)) {
    if (type === 'message.updated') heard.set(properties.info.id, '');
    if (type === 'message.part.updated') heard.set(properties.part.id, textOf(properties.part));
    if (type === 'message.part.delta') heard.set(properties.partID, heard.get(properties.partID) + properties.delta);
  }
  const stored = new Map([...messages.map(({ info }) => info), ...parts].map((one) => [one.id, textOf(one)]));
  // The store may be ahead of the events but not behind: after hearing "One, two, ", a stored
  // "One, two, three" passes, while "One, " or a missing record fails.
  expect([...heard].filter(([id, text]) => !stored.get(id)?.startsWith(text))).toEqual([]);
}

function textOf(record: object): string {
  return 'text' in record ? String(record.text) : '';
}

/** Found by their working folder, so that processes unknown to the server are included. */
function programsOf(server: RunningServer): number[] {
  const worksThere = (pid: number) => {
    try {
      return readlinkSync(`/proc/${pid}/cwd`) === server.workspace;
    } catch {
      // A process may have ended since it was listed, or its folder may not be readable.
      return false;
    }
  };
  // Direct children of the test process are left out, so a server started by it does not count as
  // a leftover.
  return listProcesses().flatMap(({ pid, parent }) =>
    pid > 1 && parent !== process.pid && worksThere(pid) ? pid : [],
  );
}
