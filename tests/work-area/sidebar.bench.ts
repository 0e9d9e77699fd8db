/*
 * Measures how the sidebar copes with 50 workspaces of 100 sessions each: the start, the search
 * and the redrawing of rows. `measure` fills a large and a small home, compares their start times,
 * and then uses one more start of the large home for the other two figures. The search is compared
 * with the same requests sent directly from the page, so the speed of the server cancels out.
 * Redrawing comes last because it configures another model and sends prompts, which would disturb
 * the other measurements.
 */
import type { ServiceConnectionInfo } from '@velmor/shared/actions/halden';
import type { WorkspaceRecord } from '@velmor/shared/actions/workspace';
import type { AgentSession } from '@velmor/shared/agent-server/session';
import { startScriptedProvider } from '../../platform/agent-server/testing/scripted-provider.ts';
import { RunningCloud } from '../../platform/cloud/testing/running-cloud.ts';
import { type Figure, median, percentile, ratio } from '../../scripts/figure.ts';
import { until } from '../../shared/testing/until.ts';
import { PageAgent, PageSession } from '../testing/page-agent.ts';
import { RunningProgram } from '../testing/running-program.ts';
import { TestHome } from '../testing/test-home.ts';

const LARGE = { workspaces: 50, sessionsEach: 100 };
const SMALL = { workspaces: 2, sessionsEach: 10 };
const STARTS = 5;
const RUNNING = 20;
/**
 * The time that is deducted from each search before it is compared with the direct requests, which
 * have no such pause.
 */
const TYPING_PAUSE_MS = 250;
/**
 * Two frames at 60 frames per second, about 33.3 ms.
 */
const TWO_FRAMES_MS = 2000 / 60;

export const title = 'The sidebar with 50 workspaces and 5,000 sessions';

export async function* measure(): AsyncIterable<Figure> {
  const cloud = await RunningCloud.start();
  const [large, small] = [new TestHome(), new TestHome()];
  try {
    const workspaces = await fill(large, cloud, LARGE);
    await fill(small, cloud, SMALL);
    const [ours, bare]: [number[], number[]] = [[], []];
    // The two homes take turns, so a machine that grows slower or faster meanwhile affects both
    // medians alike.
    for (let start = 0; start < STARTS; start++) {
      bare.push(await timeStart(small, cloud, SMALL.workspaces));
      ours.push(await timeStart(large, cloud, LARGE.workspaces));
    }
    const starts = { ours: median(ours), bare: median(bare), unit: 'ms' };
    yield ratio('start to a usable sidebar, against 2 and 20', starts, { atMost: 1.5 });

    const program = await startToSidebar(large, cloud, LARGE.workspaces);
    try {
      // Wait until the host has registered the workspaces with the new server, which would otherwise be measured too.
      const registrations = () => large.log().split('Workspace registration complete').length;
      const before = registrations();
      await until('the registration', () => registrations() > before);
      yield* search(program, workspaces);
      yield await redraws(program);
    } finally {
      await program.stop();
    }
  } finally {
    await Promise.all([cloud.stop(), large.remove(), small.remove()]);
  }
}

/**
 * Fills the home folder. The page stays on the login view meanwhile, so it does not reload its lists for every session.
 */
async function fill(home: TestHome, cloud: RunningCloud, size: typeof LARGE): Promise<WorkspaceRecord[]> {
  const program = await RunningProgram.start({ home, cloud });
  try {
    await program.signIn();
    const agent = new PageAgent(program);
    const { baseUrl, token } = await agent.ensureStarted();
    const first = await agent.defaultWorkspace();
    const workspaces = [first];
    // The default workspace counts as the first, so the large home gets 49 more, called 'Project
    // 1' to 'Project 49'.
    while (workspaces.length < size.workspaces) {
      workspaces.push(await agent.addWorkspace(home.makeFolder(`Project ${workspaces.length}`), 'allow'));
    }
    const headers = { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' };
    // Each round adds one session to all workspaces at once and ends before the next begins. That
    // limits the load to one request per workspace, and within a workspace the numbers rise with
    // the age order.
    for (let number = 0; number < size.sessionsEach; number++) {
      const body = JSON.stringify({ title: `Weekly report ${number}` });
      const create = ({ id }: WorkspaceRecord) =>
        fetch(`${baseUrl}/w/${id}/zarn/session`, { method: 'POST', headers, body }).then((answer) => answer.text());
      await Promise.all(workspaces.map(create));
    }
    // Later starts find this workspace selected, so they all begin from the same state.
    await program.fetch('app://workspace/select', { workspaceId: first.id });
    return workspaces;
  } finally {
    await program.stop();
  }
}

async function timeStart(home: TestHome, cloud: RunningCloud, workspaceCount: number): Promise<number> {
  // Processes left over from the previous start would compete with the one being timed.
  await until('the last start to end', () => home.processes().length === 0);
  const began = performance.now();
  const program = await startToSidebar(home, cloud, workspaceCount);
  // The time is taken before the program stops, so its shutdown does not count.
  const took = performance.now() - began;
  await program.stop();
  return took;
}

/** Waits until every workspace has its row, and the selected one shows its sessions after a click. */
async function startToSidebar(home: TestHome, cloud: RunningCloud, workspaceCount: number): Promise<RunningProgram> {
  const program = await RunningProgram.start({ home, cloud });
  const { page } = program;
  // The row count must match exactly, so the caller has to pass the number of workspaces that the
  // home was filled with, including the default one.
  await page.waitForFunction(`document.querySelectorAll('[data-workspace-id]').length === ${workspaceCount}`);
  await page.locator('[data-workspace-id] button').first().click();
  await page.waitForFunction(`document.querySelector('[data-session-id]')`);
  return program;
}

async function* search(program: RunningProgram, workspaces: WorkspaceRecord[]): AsyncIterable<Figure> {
  const { page } = program;
  const server = await new PageAgent(program).ensureStarted();
  const workspaceIds = workspaces.map(({ id }) => id);
  const [keys, ours, bare]: [number[], number[], number[]] = [[], [], []];
  await page.getByRole('button', { name: '搜索会话' }).click();
  await page.keyboard.type('w');

  // Each of these queries finds all 5,000 sessions, and each key is pressed while the hits of the previous one are
  // shown.
  let query = 'w';
  for (const key of 'eekly') {
    // `aria-busy="false"` together with a button means that the hits of the previous query are
    // complete and on the page, so the next key meets a full list.
    await page.locator('search [aria-busy="false"] button').first().waitFor();
    query += key;
    // The promise is wrapped in an object because `evaluateHandle` would wait for a bare promise,
    // and the key that resolves it is pressed only afterwards. In the page, the timer inside the
    // animation frame callback fires after that frame's rendering work, so the time covers the
    // drawing too.
    const timing = await page.evaluateHandle<{ done: Promise<{ shown: number; found: number }> }>(TIME_NEXT_KEY);
    await page.keyboard.type(key);
    const { shown, found } = await timing.evaluate(({ done }) => done);
    // A search that failed in part would look faster than it is, so its time must not enter the
    // figure.
    const failures = await page.locator('search [role="status"]').textContent();
    if (failures) throw new Error(`The search was incomplete: ${failures}`);
    keys.push(shown);
    // The typing pause is waiting by design and not work. If the hits appear 900 ms after the key,
    // 650 ms are counted.
    ours.push(found - TYPING_PAUSE_MS);
    // In capitals, because for the same addresses the browser would reuse the dialog's preflight answers.
    bare.push(await page.evaluate(timeDirectSearch, { server, workspaceIds, query: query.toUpperCase() }));
  }
  await page.keyboard.press('Escape');

  // The 100th percentile is the maximum, so a single slow key is enough to miss the goal.
  const slowest = percentile(keys, 100);
  yield {
    name: 'a key in the search, until its frame is drawn',
    result: `${slowest.toFixed(0)} ms`,
    detail: `the slowest of ${keys.length}; median ${median(keys).toFixed(0)} ms`,
    goal: { text: 'at most two frames', met: slowest <= TWO_FRAMES_MS },
  };
  const hits = { ours: median(ours), bare: median(bare), unit: 'ms' };
  yield ratio('all hits, against the same requests made directly', hits, { atMost: 1.5 });
}

/** Runs in the page. Measures from the next key to the end of the frame that shows it, and to the list of all hits. */
const TIME_NEXT_KEY = `({
  done: new Promise((resolve) => addEventListener('keydown', async ({ timeStamp }) => {
    await new Promise((typed) => addEventListener('input', typed, { once: true }));
    await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)));
    const shown = performance.now() - timeStamp;
    const observer = new MutationObserver(() => {
      if (!document.querySelector('search [aria-busy="false"] button')) return;
      observer.disconnect();
      resolve({ shown, found: performance.now() - timeStamp });
    });
    observer.observe(document.querySelector('search'), { subtree: true, childList: true, attributes: true });
  }, { once: true })),
})`;

/** Runs in the page. Searches two workspaces at a time, like the dialog, and ignores the answers. */
async function timeDirectSearch(wanted: { server: ServiceConnectionInfo; workspaceIds: string[]; query: string }) {
  // The function is sent to the page as source text, so it can use only its argument and the
  // browser's globals, not the constants of this module.
  const { server, workspaceIds, query } = wanted;
  const headers = { Authorization: `Bearer ${server.token}`, 'X-Halden-Host-Token': server.hostToken };
  // Both workers draw from this one iterator, so no workspace is searched twice, and a worker that
  // finishes early takes the next id.
  const queue = workspaceIds.values();
  const work = async () => {
    for (const id of queue) {
      // The first request sets the page size and the following ones pass the cursor instead. The
      // loop ends when an answer has no `next`, which makes `page` undefined.
      let page: string | undefined = 'limit=100';
      while (page) {
        const url = `${server.baseUrl}/workspace/${id}/zarn2/api/session?search=${encodeURIComponent(query)}&${page}`;
        const { cursor } = (await (await fetch(url, { headers })).json()) as { cursor: { next?: string } };
        page = cursor.next && `cursor=${cursor.next}`;
      }
    }
  };
  const began = performance.now();
  await Promise.all([work(), work()]);
  return performance.now() - began;
}

/** React stores the latest properties on an element, and replaces them whenever it renders the element again. */
const ROW_PROPERTIES = `new Map([...document.querySelectorAll('[data-session-id], [data-workspace-id]')].map((row) => [
  row.dataset.sessionId ?? row.dataset.workspaceId,
  row[Object.keys(row).find((key) => key.startsWith('__reactProps$'))],
]))`;

/** All 100 sessions of one workspace are shown while 20 of them start, stream and finish. */
async function redraws(program: RunningProgram): Promise<Figure> {
  const { page } = program;
  const provider = await startScriptedProvider();
  try {
    let finish = () => {};
    const finished = new Promise<void>((resolve) => (finish = resolve));
    // Each reply starts to stream, waits for `finish`, and then ends. This keeps all 20 sessions
    // running at the same time, however long the prompts take to send.
    provider.otherwise = [{ text: 'Working' }, { wait: () => finished }, { text: ' done' }];
    await program.request('work:setOllamaConfig', { config: { enabled: true, baseUrl: provider.url, models: ['a'] } });
    await program.request('work:setSelectedModel', {
      model: { provider: 'ollama', model: 'ollama/a', displayName: '' },
    });
    const agent = new PageAgent(program);
    const { id: workspaceId } = await agent.defaultWorkspace();
    const { items } = await agent.call<{ items: AgentSession[] }>(`/workspace/${workspaceId}/sessions`);
    const runningIds = items.slice(-RUNNING).map(({ id }) => id);
    await page.getByRole('button', { name: '查看全部内容' }).click();
    // Index 99 is the hundredth row. Being attached is enough, since most rows lie outside the
    // visible part of the list.
    await page
      .locator('[data-session-id]')
      .nth(LARGE.sessionsEach - 1)
      .waitFor({ state: 'attached' });

    // The snapshot must come after all rows are present and before the first prompt, or the
    // listing itself would count as redrawing. `void` keeps the map in the page instead of sending
    // it back as a result.
    await page.evaluate(`void (globalThis.rowsBefore = ${ROW_PROPERTIES})`);
    const lights = (name: string) =>
      page.waitForFunction(
        `document.querySelectorAll('[data-session-id] [aria-label="${name}"]').length === ${RUNNING}`,
      );
    for (const id of runningIds) await new PageSession(program, workspaceId, id).prompt('Work');
    // All 20 lights must be on together before the replies may end, so the rows go through
    // starting, streaming and finishing.
    await lights('运行中');
    finish();
    await lights('未读');
    // Compares the property objects by identity. React creates a new object when it renders a row
    // again, so equal contents do not hide a redraw. Rows that are new since the snapshot count as
    // redrawn as well.
    const redrawn = await page.evaluate<string[]>(
      `[...${ROW_PROPERTIES}].filter(([id, properties]) => rowsBefore.get(id) !== properties).map(([id]) => id)`,
    );

    const own = redrawn.filter((id) => runningIds.includes(id)).length;
    // The row of the workspace itself may change, as it shows the state of its sessions. With the
    // 20 running sessions and this row redrawn, 21 ids come back, and 20 − 20 leaves 0 others.
    const others = redrawn.filter((id) => id !== workspaceId).length - own;
    // The goal also demands that all 20 running rows were redrawn. Without that, a snapshot that
    // detects nothing would pass as a perfect result.
    return {
      name: `other rows that ${RUNNING} running sessions redraw`,
      result: String(others),
      detail: `of ${LARGE.sessionsEach - RUNNING} sessions and ${LARGE.workspaces - 1} workspaces; ${own} own rows`,
      goal: { text: 'none', met: others === 0 && own === RUNNING },
    };
  } finally {
    await provider.close();
  }
}
