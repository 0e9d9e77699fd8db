import { onTestFinished } from 'vitest';
import { RunningCloud } from '../../platform/cloud/testing/running-cloud.ts';
import { PageAgent } from './page-agent.ts';
import { type ProgramOptions, RunningProgram } from './running-program.ts';
import { TestHome } from './test-home.ts';

/**
 * Somebody who has never used the program, with a cloud of their own. All of it ends with the test.
 * @param atEnd A test that runs beside others hands in its own hook.
 */
export async function newUser(atEnd: (end: () => Promise<void>) => void = onTestFinished) {
  const home = new TestHome();
  const cloud = await RunningCloud.start();
  const started: RunningProgram[] = [];
  atEnd(async () => {
    for (const program of started) await program.stop();
    await Promise.all([cloud.stop(), home.remove()]);
  });

  async function start(options?: Partial<ProgramOptions>) {
    const program = await RunningProgram.start({ home, cloud, ...options });
    started.push(program);
    return { program, agent: new PageAgent(program) };
  }
  return { home, cloud, start };
}

/** The same, in the running program and signed in. */
export async function signedInUser(options?: Partial<ProgramOptions>) {
  const user = await newUser();
  const running = await user.start(options);
  return { ...user, ...running, sessionToken: await running.program.signIn() };
}
