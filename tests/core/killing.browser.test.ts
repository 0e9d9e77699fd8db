import { setTimeout as pause } from 'node:timers/promises';
import { describe, expect, it } from 'vitest';
import { until } from '../../shared/testing/until.ts';
import { newUser } from '../testing/new-user.ts';
import { PageSession } from '../testing/page-agent.ts';
import { HostProcess, type RunningProgram } from '../testing/running-program.ts';
import { kill } from '../testing/test-home.ts';

const PHASES = ['start', 'run', 'restart', 'quit'] as const;
const VICTIMS = ['host', 'server', 'both'] as const;
const ROUNDS = 25;
const ROUND_LIMIT_MS = 120_000;
const ENDLESS_COMMAND = 'sleep 86399';
/** About as long as each phase takes, so that the kill can hit any moment of it. */
const PHASE_MS = { start: 900, run: 250, restart: 400, quit: 120 };

describe.concurrent('a hundred kills at random moments', { timeout: ROUNDS * ROUND_LIMIT_MS }, () => {
  it.for(PHASES)('during the %s: one recorded server, no orphaned process, no lost message', async (phase, context) => {
    const { home, cloud, start } = await newUser(context.onTestFinished);
    let { program, agent } = await start();
    await program.signIn();
    const workspace = await agent.defaultWorkspace();
    const { id } = await agent.openSession(workspace);
    const session = () => new PageSession(program, workspace.id, id);
    const acknowledged: string[] = [];

    for (let round = 0; round < ROUNDS; round++) {
      const victim = VICTIMS[round % VICTIMS.length];
      const moment = Math.round(Math.random() * PHASE_MS[phase]);
      const story = `round ${round}: ${victim} killed after ${moment} ms`;
      await cloud.control('DELETE', 'replies');
      await cloud.control('POST', 'replies', { toolCalls: [{ name: 'bash', input: { command: ENDLESS_COMMAND } }] });
      await session().prompt(story);
      acknowledged.push(story);

      const toldBefore = await timesTold(program);
      let { host } = program;
      if (phase === 'start') {
        await program.stop();
        host = new HostProcess({ home, cloud });
      } else if (phase === 'restart') {
        const key = { provider: 'deepseek', apiKey: `sk-round-${round}` };
        unawaited(round % 2 ? program.request('halden:restartEngine') : program.request('work:saveApiKey', key));
      } else if (phase === 'quit') {
        await program.request('app:setCloseBehavior', { behavior: 'quit' });
        unawaited(program.send('window:close'));
      }
      await pause(moment);
      if (victim !== 'server') host.process.kill('SIGKILL');
      if (victim !== 'host') for (const pid of home.servers()) kill(pid);

      if (victim === 'server' && (phase === 'run' || phase === 'restart')) {
        await until(`the page to be told (${story})`, async () => (await timesTold(program)) > toldBefore);
      } else {
        // A quit must end by itself. A host that is still starting is stopped here, so that a new one can start.
        await (phase === 'start' ? host.stop() : host.ended);
        await program.stop();
        ({ program, agent } = await start());
      }

      await until(`one server, and that one recorded (${story})`, async () => {
        // A server that is requested at the moment when the old one dies may fail to start. The page is then informed
        // and asks again.
        await program.request('halden:ensureStarted');
        const pid = (await program.request('halden:getInfo')).data?.pid;
        return pid && String(home.servers()) === String(pid) && home.recordedServer() === pid;
      });
      await until(`no orphan (${story})`, () => home.processes().every((p) => !p.command.includes(ENDLESS_COMMAND)));
      expect(await session().texts('user'), story).toEqual(acknowledged);
      expect((await session().snapshot()).status, story).toEqual({ type: 'idle' });
      expect((await program.request('logout:check-running')).data, story).toEqual({ running: false });
    }

    await program.stop();
    await until('every process to end', () => home.processes().length === 0);
  });
});

/** How often the page was informed that the server has ended or that there is a new one. */
async function timesTold(program: RunningProgram): Promise<number> {
  const messages = ['haldenServiceLost', 'haldenServiceUpdated', 'haldenEvent'] as const;
  return (await Promise.all(messages.map((name) => program.heard(name)))).flat().length;
}

/** The page may be closed before the answer arrives. */
function unawaited(request: Promise<unknown>): void {
  request.catch(() => {});
}
