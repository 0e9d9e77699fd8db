/*
 * Runs the employee engine as a separate process and kills it again and again while a scripted
 * model, a fake merge request service and random user actions disturb six work items. The test
 * process watches the same database file to see how far the items are. After the last kill all
 * faults stop, and every item must reach an end within a limited number of rounds. The final
 * checks compare the database with the git repository, the sessions and the merge requests that
 * were created.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { randomNumbers } from '@velmor/shared/testing/random-numbers';
import { build } from 'rolldown';
import { expect, onTestFinished, test } from 'vitest';
import type { Reply } from '../../../../platform/agent-server/testing/scripted-provider.ts';
import type { ModelCall } from '../../../../platform/agent-server/testing/scripted-requests.ts';
import { testFolder } from '../../core/testing/test-folder.ts';
import { repositoryWithOrigin } from '../merge-requests/testing/repository-with-origin.ts';
import { EmployeeDatabase } from '../store/connection.ts';
import { employeeEnvironment } from '../testing/employee-environment.ts';
import type { Command } from '../testing/engine-program.ts';
import { type HostingState, hostedRequests } from '../testing/hosted-requests.ts';
import type { EngineOptions } from '../testing/test-engine.ts';

/** Set VELMOR_SEEDS="7 8 9" and VELMOR_KILLS=25 to run other seeds for longer. */
const SEEDS = (process.env.VELMOR_SEEDS ?? '1 2').split(' ').map(Number);
const KILLS = Number(process.env.VELMOR_KILLS ?? 10);
const EVENTS_PER_KILL = 40;
/**
 * Ends a round in which the wanted number of events is not reached, for example because all items
 * wait for a user.
 */
const STEPS_PER_KILL = 15;
const ITEMS = 6;
/** Each round takes a second. A busy machine needs many. */
const LAST_ROUNDS = 200;
/**
 * A random index from 0 to 3 picks one, so half of the follow-ups are sent normally.
 */
const FATES = ['sent', 'sent', 'failed', 'lost'] as const;
/** The service gets one of these by a random index. For any other index it works normally. */
const FAILING_STATES: HostingState[] = ['down', 'unanswered'];
const SUMMARY = '问题：a\n根因：b\n解决方案：c\n验证结果：d\n可复用能力：无';

/** Items that an idle event moved on although the run before it had not completed. */
const SETTLED_FAILURES = `
  SELECT * FROM work_item_events settled WHERE to_status = 'SETTLING'
    AND json_extract(payload_json, '$.trigger') = 'session.idle' AND 'completed' <> (
      SELECT json_extract(payload_json, '$.properties.outcome') AS outcome FROM work_item_events
      WHERE actor_id = settled.actor_id AND rowid < settled.rowid AND outcome IS NOT NULL ORDER BY rowid DESC)`;

interface Row {
  id: string;
  status: string;
  root_session_id: string | null;
  mr_url: string | null;
  mr_status: string | null;
  worktree_path: string | null;
  branch_name: string | null;
  error: string | null;
  base: string | null;
}

test.each(SEEDS)('work items survive kills, failures and reviews at any moment (seed %i)', async (seed) => {
  const random = randomNumbers(seed);
  const chance = (percent: number) => random(100) < percent;
  const repository = repositoryWithOrigin('gitlab.test');
  const requests = await hostedRequests(repository.bare);
  const { model, server, workspaceId, engineOptions, database: file } = await employeeEnvironment(repository.folder);
  // The regression command of every second item looks for "ok" in this file. Writing "no" makes
  // those regressions fail.
  const verdict = join(testFolder(), 'verdict');
  writeFileSync(verdict, 'ok');

  let isHealthy = false;
  // Counts up over all items, so each commit adds a file with a new name and is never empty.
  let works = 0;
  const commit = () => `n=${++works}; echo $n > work-$n.txt && git add --all && git commit --quiet -m "Work $n"`;
  // Without tool results, 60 of 100 answers commit work and 12 leave an uncommitted file (30% of
  // the other 40). The remaining 28 split evenly between a summary without work and a failure.
  // After a tool call, 75 of 100 give the summary. Once isHealthy is set, each run commits and
  // then summarises.
  model.otherwise = async ({ results }: ModelCall): Promise<Reply> => {
    const failure = { status: 400, body: { error: { message: 'The model refuses' } } };
    if (results.length > 0) return isHealthy || chance(75) ? SUMMARY : failure;
    if (isHealthy || chance(60)) return [{ call: 'bash', input: { command: commit() } }];
    if (chance(30)) return [{ call: 'bash', input: { command: `echo > left-${++works}.txt` } }];
    return chance(50) ? SUMMARY : failure;
  };

  const program = await bundledProgram();
  const environment = { ...process.env, ...requests.env };
  let host = await startHost(program, engineOptions, environment);
  // Reads host at the time of the call, so that commands reach the process that runs after a
  // restart.
  const send = (command: Omit<Command, 'workspaceId'>) =>
    host.child.stdin?.write(`${JSON.stringify({ ...command, workspaceId })}\n`);
  const database = new EmployeeDatabase(file);
  // The host writes to the same file. The test waits up to five seconds for a lock instead of
  // failing at once.
  database.exec('PRAGMA busy_timeout = 5000');
  onTestFinished(() => database.close());
  const items = () =>
    database
      .prepare(`SELECT id, status, root_session_id, mr_url, mr_status, worktree_path, branch_name, error,
        json_extract(detail_json, '$.baseCommitSha') AS base FROM work_items ORDER BY source_key`)
      .all() as unknown as Row[];

  const eventCount = () => {
    const events = "SELECT count(*) AS n FROM work_item_events WHERE event_type <> 'session.updated'";
    return Number(database.prepare(events).get()?.n);
  };

  for (let number = 0; number < ITEMS; number++) {
    // Items 1, 3 and 5 get a regression command, the even ones none.
    const regressionCommand = number % 2 ? `grep -q ok '${verdict}'` : undefined;
    send({ do: 'create', id: `TASK-${number}`, regressionCommand });
  }
  await expect.poll(items).toHaveLength(ITEMS);

  // Does at most one thing to an item. Each chance is drawn only if the branches before it were
  // not taken, so the later percentages apply to what is left.
  async function disturb(item: Row): Promise<void> {
    const { id, root_session_id: session } = item;
    const offered = buttonsOf(item);
    // Without buttons the index is 0, which gives undefined and leads on to the other branches.
    const button = offered[random(offered.length || 1)];
    if (button && chance(60)) send({ do: button, id });
    else if (session && chance(40)) send({ do: 'follow-up', id, sessionId: session, fate: FATES[random(4)] });
    else if (session && chance(10)) await server.call('POST', `${server.agent}/session/${session}/abort`);
    else if (session && chance(5)) await server.call('DELETE', `/workspace/${workspaceId}/sessions/${session}`);
    else if (chance(30)) writeFileSync(verdict, chance(50) ? 'ok' : 'no');
    else send({ do: 'tick', id });
  }

  for (let kills = 0; kills < KILLS; kills++) {
    // Counts events, not time: on a slow machine every kill would otherwise hit the start.
    const wanted = eventCount() + random(EVENTS_PER_KILL);
    // Ends at the wanted number of events or after 15 steps, whichever comes first. The number
    // wanted can be the current one, and then the host is killed without a step.
    for (let step = 0; step < STEPS_PER_KILL && eventCount() < wanted; step++) {
      for (const item of items()) if (chance(50)) await disturb(item);
      const [request] = await requests.open();
      if (request && chance(50)) await (chance(85) ? requests.merge(request) : requests.close(request));
      // Only the indexes 0 and 1 of 20 name a failing state, so the service fails in about one
      // step of ten.
      requests.service.state = FAILING_STATES[random(20)] ?? 'normal';
      // The agent server dies separately from the host, which has to cope with a server that was
      // restarted under it.
      if (chance(3)) {
        await server.stop('SIGKILL');
        await server.start();
      }
      await pause(random(500));
    }
    await host.kill();
    host = await startHost(program, engineOptions, environment);
  }

  // From here on everything works, and a user presses the buttons that are shown.
  isHealthy = true;
  requests.service.state = 'normal';
  writeFileSync(verdict, 'ok');
  const isEnded = ({ status }: Row) => ['COMPLETED', 'MERGED', 'CLOSED', 'CANCELLED'].includes(status);
  // Stops as soon as all items have ended. The 200 rounds are only the limit for one that hangs.
  for (let round = 0; round < LAST_ROUNDS && !items().every(isEnded); round++) {
    for (const request of await requests.open()) await requests.merge(request);
    for (const item of items()) {
      const offered = buttonsOf(item);
      // When the first button is refused, the last one continues the item.
      const button = round % 2 ? offered.at(-1) : offered[0];
      // An ended item still offers "reopen". Pressing it would start the item anew and the loop
      // might never finish.
      if (button && !isEnded(item)) send({ do: button, id: item.id });
    }
    send({ do: 'tick', id: '' });
    await pause(1000);
  }
  // Comparing rows instead of a count shows the stuck items, with their errors, in the message.
  expect(items().filter((item) => !isEnded(item))).toEqual([]);
  // Nothing may move the items while they are compared with the repository.
  await host.kill();

  for (const { id, status, root_session_id: session, mr_url: url, worktree_path: worktree, base } of items()) {
    // A closed item need not have its work merged, and without a worktree there is no commit to
    // look at.
    if (status === 'CLOSED' || !worktree) continue;
    const head = repository.git('-C', worktree, 'rev-parse', 'HEAD');
    const history = historyOf(database, id);
    // The last commit must be merged. An item without a merge request must still stand on its base
    // commit, so no committed work was left undelivered. The status is on both sides only to
    // appear in the message.
    expect([status, requests.isMerged(head), Boolean(url) || head === base], history).toEqual([status, true, true]);
    // A follow-up that was interrupted before it changed anything does not count against the merged work.
    if (url) continue;
    const answer = await server.call('GET', `/workspace/${workspaceId}/sessions/${session}`);
    // A session that disturb has deleted does not answer 200 and is passed over.
    if (answer.status === 200) expect(answer.body.item.outcome, history).toBe('completed');
  }
  expect(database.prepare(SETTLED_FAILURES).all()).toEqual([]);
  const deliveries = requests.service.created.map(({ branch, commit: delivered }) => `${branch} ${delivered}`);
  // The same commit of a branch must not be delivered twice, even if the host died around the
  // creation of the request.
  expect(deliveries).toEqual([...new Set(deliveries)]);
  // Without any delivery the check for duplicates would pass without proving anything.
  expect(deliveries.length).toBeGreaterThan(0);
});

/** What the pages offer for an item. */
function buttonsOf({ status, root_session_id: session, mr_status: request }: Row): Command['do'][] {
  // A session means that the item was already started, so there is nothing to press.
  if (status === 'NEW' || status === 'READY') return session ? [] : ['start'];
  if (status === 'MR_PENDING') return ['retry'];
  const isOver = request === 'merged' || request === 'closed';
  // The order matters to the last rounds: even ones press "continue", odd ones "reopen" if the
  // merge request is over.
  if (status === 'BLOCKED') return isOver ? ['continue', 'reopen'] : ['continue'];
  return ['COMPLETED', 'MERGED', 'CLOSED', 'CANCELLED'].includes(status) ? ['reopen'] : [];
}

/** The history of an item, for the message of a failed test. */
function historyOf(database: EmployeeDatabase, id: string): string {
  // Payloads are cut to 200 characters. The rowid orders events that have the same time.
  const events = database
    .prepare(`SELECT created_at || ' ' || event_type || ' ' || coalesce(from_status, '') || ' > ' ||
        coalesce(to_status, '') || ' ' || substr(payload_json, 1, 200) AS line
      FROM work_item_events WHERE work_item_id = ? ORDER BY created_at, rowid`)
    .all(id);
  return events.map(({ line }) => line).join('\n');
}

async function bundledProgram(): Promise<string> {
  const folder = testFolder();
  const file = join(folder, 'program.mjs');
  // SQLite is a compiled module, which cannot be bundled.
  symlinkSync(fileURLToPath(new URL('../../../../node_modules', import.meta.url)), join(folder, 'node_modules'));
  const input = fileURLToPath(new URL('../testing/engine-program.ts', import.meta.url));
  // SQLite stays an import, which Node resolves through the node_modules link beside the bundle.
  await build({ input, platform: 'node', external: '@photostructure/sqlite', output: { file, codeSplitting: false } });
  return file;
}

/**
 * Resolves at the first output of the program, which shows that it is up. The engine options
 * travel as one JSON argument.
 */
async function startHost(program: string, engineOptions: EngineOptions, env: NodeJS.ProcessEnv) {
  const child: ChildProcess = spawn(process.execPath, [program, JSON.stringify(engineOptions)], { env });
  // Also ends the host when the test fails before its own kill.
  onTestFinished(() => void child.kill('SIGKILL'));
  if (!child.stdout || !child.stderr) throw new Error('The host has no pipes');
  // A command may be in the pipe when the host is killed.
  child.stdin?.on('error', () => {});
  const faults = text(child.stderr);
  // The error output ends when the host does, so a host that dies before its first output rejects
  // with what it wrote there. After the race is won, this rejection has no effect.
  await Promise.race([once(child.stdout, 'data'), faults.then((fault) => Promise.reject(new Error(fault)))]);
  // An unread pipe would fill up and could block the host.
  child.stdout.resume();
  return {
    child,
    /** Fails when the host has ended by itself. */
    async kill(): Promise<void> {
      child.kill('SIGKILL');
      // A process ended by a signal has no exit code, so a number here means that it exited on its
      // own. Any text on the error output fails the test too.
      expect([await faults, child.exitCode]).toEqual(['', null]);
    },
  };
}
