/*
 * Compares a home that holds two years of data with a nearly empty one, and yields the ratio of
 * their median times for three waits. Both users share one cloud and one scripted model. `prepare`
 * treats the two homes alike except for the added data; `sample` then starts the program again and
 * again and collects times, and the figures are built after the last sample. Samples must not
 * overlap, because `askedAt` is shared by all of them.
 */
import { startScriptedProvider } from '../../platform/agent-server/testing/scripted-provider.ts';
import { RunningCloud } from '../../platform/cloud/testing/running-cloud.ts';
import { type Figure, median, ratio } from '../../scripts/figure.ts';
import { until } from '../../shared/testing/until.ts';
import { selectOwnModel } from '../session/testing/own-model.ts';
import { PageAgent } from '../testing/page-agent.ts';
import { RunningProgram } from '../testing/running-program.ts';
import { TestHome } from '../testing/test-home.ts';
import { addTwoYears } from './testing/two-years.ts';

/**
 * Each user ends up with 7 times for each start figure and 35 for the prompts, since the first of
 * the 6 prompts in a start is not counted.
 */
const STARTS = 7;
const PROMPTS = 6;
const GOAL = { atMost: 1.3 };

export const title = 'The program after two years of daily use, against that of a new user';

export async function* measure(): AsyncIterable<Figure> {
  // Set in this process when the model is asked, so it can be compared with `sentAt`, which uses
  // the same clock.
  let askedAt = 0;
  const [cloud, model] = await Promise.all([RunningCloud.start(), startScriptedProvider()]);
  model.otherwise = () => {
    askedAt = performance.now();
    return 'Done.';
  };
  const users = [new User('13900000001'), new User('13900000002')] as const;
  const [longTime, fresh] = users;

  /** The first start after data was added also writes the projects' configuration. */
  async function prepare({ home, phone }: User): Promise<void> {
    const program = await RunningProgram.start({ home, cloud });
    await program.signIn(phone);
    await selectOwnModel(program, model.url);
    const agent = new PageAgent(program);
    // Both users need a "Project 0", because `sample` clicks it. `addTwoYears` uses the same
    // folder name and keeps the record, so `id` stays valid afterwards.
    const { id } = await agent.addWorkspace(home.makeFolder('Project 0'), 'allow');
    // Gives the new user a session as well; without one, the wait for the first session in the
    // sidebar would never end.
    await agent.call(`/w/${id}/zarn/session`, { title: 'Task' });
    await program.stop();
    if (home === longTime.home) await addTwoYears(home, cloud, phone);
    const first = await RunningProgram.start({ home, cloud });
    await first.fetch('app://workspace/select', { workspaceId: id });
    await home.registrationDone();
    await first.stop();
  }

  async function sample({ home, times }: User): Promise<void> {
    // Processes that are still ending would take time from the start that is measured next.
    await until('the last start to end', () => home.processes().length === 0);
    const began = performance.now();
    const program = await RunningProgram.start({ home, cloud });
    try {
      const { page } = program;
      const composer = page.locator('[data-composer] [role="textbox"]').first();
      // Both waits begin at once and count from the same moment, so neither time contains the wait
      // for the other.
      await Promise.all([
        composer.waitFor().then(() => times.start.push(performance.now() - began)),
        // The project is folded in after a start.
        page
          .locator('[data-workspace-id] button', { hasText: /^Project 0$/ })
          .first()
          .click()
          .then(() => page.locator('[data-session-id]').first().waitFor())
          .then(() => times.sidebar.push(performance.now() - began)),
      ]);
      for (let count = 0; count < PROMPTS; count += 1) {
        await composer.click();
        await page.keyboard.type(`Prompt ${count}`);
        const sentAt = performance.now();
        await page.keyboard.press('Enter');
        // Looking for a text keeps the page busy, the more so the longer its lists are.
        await until('the model to be asked', () => askedAt > sentAt);
        // `nth` counts from 0, so prompt 0 waits for the first "Done.", and the next prompt is not
        // typed before this one is answered.
        await page.getByText('Done.').nth(count).waitFor();
        // The first prompt also starts the MCP servers.
        if (count > 0) times.prompt.push(askedAt - sentAt);
      }
    } finally {
      await program.stop();
    }
  }

  try {
    for (const user of users) await prepare(user);
    // In turns, because other load on the machine changes.
    for (let start = 0; start < STARTS; start += 1) for (const user of users) await sample(user);
    const figure = (name: string, key: keyof User['times']) =>
      ratio(name, { ours: median(longTime.times[key]), bare: median(fresh.times[key]), unit: 'ms' }, GOAL);
    yield figure('start to the composer', 'start');
    yield figure('start to the tasks in the sidebar', 'sidebar');
    yield figure('a prompt until the model is asked', 'prompt');
  } finally {
    await Promise.all([cloud.stop(), model.close(), ...users.map(({ home }) => home.remove())]);
  }
}

/**
 * Each user has a home of their own, and the times gather here over all starts.
 */
class User {
  readonly home = new TestHome();
  readonly times = { start: [] as number[], sidebar: [] as number[], prompt: [] as number[] };

  constructor(readonly phone: string) {}
}
