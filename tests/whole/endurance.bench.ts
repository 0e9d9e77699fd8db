import { readdirSync, readFileSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import { type Reply, startScriptedProvider } from '../../platform/agent-server/testing/scripted-provider.ts';
import { RunningCloud } from '../../platform/cloud/testing/running-cloud.ts';
import { type Figure, median, ratio } from '../../scripts/figure.ts';
import { until } from '../../shared/testing/until.ts';
import { startLocalSite } from '../browser/testing/local-site.ts';
import { ChatView } from '../classic-chat/testing/chat-user.ts';
import { ConversationView } from '../session/testing/conversation-view.ts';
import { selectOwnModel } from '../session/testing/own-model.ts';
import { mixedAnswer } from '../testing/markdown-samples.ts';
import { PageAgent, PageSession } from '../testing/page-agent.ts';
import { RunningProgram } from '../testing/running-program.ts';
import { SettingsWindow } from '../testing/settings-window.ts';
import { TestHome } from '../testing/test-home.ts';
import { WorkWindow } from '../testing/work-window.ts';

/** Short enough for every run of the benches. Before a release, half an hour and a hundred kills. */
const MINUTES = Number(process.env.ENDURANCE_MINUTES ?? 3);
const KILLS = Number(process.env.ENDURANCE_KILLS ?? 10);
const LONGEST_WORK_MS = 3000;
/** Up to 100 seconds after the work, each process collects its garbage once more. */
const IDLE = { settleMs: 120_000, measureMs: 60_000 };
/** Of /proc/<pid>/stat. */
const TICKS_PER_SECOND = 100;
const MiB = 2 ** 20;

interface Sample {
  host: number;
  server: number;
  page: number;
  handles: number;
  processes: number;
}

export const title = `${MINUTES} minutes of mixed work, and ${KILLS} kills of the host in the middle of it`;

export async function* measure(): AsyncIterable<Figure> {
  const site = await startLocalSite({ '/': '<title>Margins</title><h1>Margins</h1><p>Freight is counted now.' });
  const model = await startScriptedProvider();
  model.otherwise = ({ prompts, results }) => answerTo(prompts.at(-1) ?? '', results, site.origin);
  const cloud = await RunningCloud.start({ VELMOR_MODEL_URL: model.url });
  const home = new TestHome();
  const options = { home, cloud };
  let program = await RunningProgram.start(options);
  try {
    await program.signIn();
    await selectOwnModel(program, model.url);
    const { id: workspaceId } = await new PageAgent(program).defaultWorkspace();
    await program.request('halden:updatePermissionMode', { workspaceId, mode: 'allow' });
    await new WorkWindow(program).reload();

    const samples: Sample[] = [];
    for (const end = Date.now() + MINUTES * 60_000; Date.now() < end; ) {
      await Promise.all([workInWindow(program, samples.length), workBesideIt(program, workspaceId, samples.length)]);
      samples.push(await sampleOf(program, home));
    }
    const third = Math.ceil(samples.length / 3);
    const growth = (name: keyof Sample, unit: string) => ({
      ours: median(samples.slice(-third).map((sample) => sample[name])),
      bare: median(samples.slice(third, 2 * third).map((sample) => sample[name])),
      unit,
    });
    const rounds = `${samples.length} rounds`;
    yield ratio(`memory of the host, last against middle third`, growth('host', 'MB'), { atMost: 1.1 });
    yield ratio(`memory of the agent server (${rounds})`, growth('server', 'MB'), { atMost: 1.1 });
    yield ratio('heap of the page', growth('page', 'MB'), { atMost: 1.1 });
    yield ratio('open files and sockets', growth('handles', ''), { atMost: 1.1 });
    yield ratio('processes', growth('processes', ''), { atMost: 1 });

    // An idle program is not in front of the user. Drawing the blinking caret alone takes a percent.
    await program.page.evaluate('document.activeElement.blur()');
    await pause(IDLE.settleMs);
    const before = processorTimes(home);
    await pause(IDLE.measureMs);
    const shares = [...processorTimes(home)].map(([name, seconds]) => {
      return { name, percent: ((seconds - (before.get(name) ?? 0)) / (IDLE.measureMs / 1000)) * 100 };
    });
    const share = shares.reduce((sum, { percent }) => sum + percent, 0);
    const busiest = shares.toSorted((one, other) => other.percent - one.percent).slice(0, 3);
    yield {
      name: 'processor time of the idle program',
      result: `${share.toFixed(2)} %`,
      detail: busiest.map(({ name, percent }) => `${name} ${percent.toFixed(2)}`).join(', '),
      goal: { text: 'under 1 % of a core', met: share < 1 },
    };

    const kept = new Acknowledged(workspaceId);
    let leftOver = 0;
    for (let kill = 0; kill < KILLS; kill += 1) {
      const earlier = home.processes().map(({ pid }) => pid);
      const work = kept.add(program, `kill ${kill}`);
      await pause(Math.random() * LONGEST_WORK_MS);
      await program.stop('SIGKILL');
      await work;
      program = await RunningProgram.start(options);
      await new WorkWindow(program).reaches('ready');
      const alive = new Set(home.processes().map(({ pid }) => pid));
      leftOver += earlier.filter((pid) => alive.has(pid)).length;
    }
    yield none('processes left of a killed program', leftOver, `after ${KILLS} kills`);
    const lost = await kept.missing(program);
    yield none('acknowledged things that were lost', lost.length, lost.join(', ') || `of ${kept.count}`);
  } finally {
    await program.stop();
    await Promise.all([cloud.stop(), model.close(), home.remove()]);
    site.close();
  }
}

function none(name: string, count: number, detail: string): Figure {
  return { name, result: String(count), detail, goal: { text: 'none', met: count === 0 } };
}

/** The model of both modes: it writes, runs a command, browses, or only talks, as the prompt asks. */
function answerTo(prompt: string, results: string[], site: string): Reply {
  const [result] = results;
  const page = /pg_[\w-]+/.exec(result ?? '')?.[0];
  if (page) return [{ call: 'velmor-browser_close', input: { pageHandle: page } }];
  if (result !== undefined) return `${mixedAnswer(1)}\n\nEnd of ${prompt}.`;
  if (prompt.startsWith('Report')) {
    const content = `# ${prompt}\n\n${mixedAnswer(2)}`;
    return [{ call: 'write', input: { filePath: `${prompt}.md`, content } }];
  }
  if (prompt.startsWith('Count')) return [{ call: 'bash', input: { command: 'seq 2000' } }];
  if (prompt.startsWith('Browse')) {
    return [{ call: 'velmor-browser_open', input: { url: `${site}/`, presentation: 'automation' } }];
  }
  return `End of ${prompt}.`;
}

/** What a user does in the window: two tasks, a look back at the first, one at the settings, a question in chat mode. */
async function workInWindow({ page }: RunningProgram, round: number): Promise<void> {
  const view = new ConversationView(page);
  for (const prompt of [`Report ${round}`, `Short talk ${round}`]) {
    await view.start(prompt);
    await view.says(`End of ${prompt}.`);
    await view.idle();
  }
  await view.open(`Report ${round}`);
  await view.says(`End of Report ${round}.`);
  const settings = new SettingsWindow(page);
  await settings.open('系统设置');
  await settings.close();
  const chat = new ChatView(page);
  await chat.enter();
  await page.getByRole('button', { name: '新对话' }).first().click();
  await chat.ask(`Question ${round}`);
  await chat.log.getByText(`End of Question ${round}.`).waitFor();
  await page.getByText('工作模式', { exact: true }).first().click();
}

/** What goes on beside it: a command, a visit to a site, a scheduled job that runs, a work item that is dropped. */
async function workBesideIt(program: RunningProgram, workspaceId: string, round: number): Promise<void> {
  const agent = new PageAgent(program);
  const runs = ['Count', 'Browse'].map(async (task) => {
    const session = await agent.openSession({ id: workspaceId });
    await session.prompt(`${task} ${round}`);
    await until(`${task} ${round}`, async () =>
      (await session.texts('assistant')).some((text) => text.endsWith(`End of ${task} ${round}.`)),
    );
  });
  const job = { name: 'Weekly count', cron: '0 9 * * 1', prompt: `Count for job ${round}` };
  const id = (await program.request('cron:createJob', { workspaceId, input: job })).data?.job.id ?? '';
  await program.request('cron:runNow', { workspaceId, id });
  await until('the job to end', async () => {
    const { data } = await program.request('cron:listRuns', { workspaceId, id });
    return data?.items[0]?.status === 'succeeded';
  });
  await program.request('cron:deleteJob', { workspaceId, id });
  const input = { workspaceId, type: 'bug', title: `Bug ${round}` };
  const item = (await program.request('digitalEmployee:createWorkItem', { input })).data?.item.id ?? '';
  await program.request('digitalEmployee:deleteWorkItem', { workspaceId, id: item });
  await Promise.all(runs);
}

/** Everything that the host or the agent server has confirmed to the page. */
class Acknowledged {
  private readonly prompts = new Map<string, string[]>();
  private readonly items: string[] = [];
  private readonly jobs: string[] = [];

  constructor(private readonly workspaceId: string) {}

  get count(): number {
    return this.items.length + this.jobs.length + [...this.prompts.values()].flat().length;
  }

  /** Works until the program is gone. */
  async add(program: RunningProgram, story: string): Promise<void> {
    const { workspaceId } = this;
    const untilGone = async (work: (text: string) => Promise<unknown>) => {
      try {
        for (let count = 0; ; count += 1) await work(`${story}, ${count}`);
      } catch {
        // The answer to the last request did not come.
      }
    };
    await Promise.all([
      untilGone(async (text) => {
        const session = await new PageAgent(program).openSession({ id: workspaceId });
        await session.prompt(text);
        this.prompts.set(session.id, [text]);
        await session.prompt(`Count after ${text}`);
        this.prompts.set(session.id, [text, `Count after ${text}`]);
      }),
      untilGone(async (title) => {
        const input = { workspaceId, type: 'bug', title };
        const { data } = await program.request('digitalEmployee:createWorkItem', { input });
        if (data) this.items.push(data.item.id);
      }),
      untilGone(async (name) => {
        const input = { name, cron: '0 9 * * 1', prompt: name };
        const { data } = await program.request('cron:createJob', { workspaceId, input });
        if (data) this.jobs.push(data.job.id);
      }),
    ]);
  }

  async missing(program: RunningProgram): Promise<string[]> {
    const { workspaceId } = this;
    const items = (await program.request('digitalEmployee:listWorkItems', { workspaceId })).data?.items ?? [];
    const jobs = (await program.request('cron:listJobs', { workspaceId })).data?.items ?? [];
    const stored = new Set([...items, ...jobs].map(({ id }) => id));
    const missing = [...this.items, ...this.jobs].filter((id) => !stored.has(id));
    for (const [id, prompts] of this.prompts) {
      const texts = await new PageSession(program, workspaceId, id).texts('user');
      missing.push(...prompts.filter((prompt) => !texts.includes(prompt)));
    }
    return missing;
  }
}

async function sampleOf({ page, host }: RunningProgram, home: TestHome): Promise<Sample> {
  // What the test driver has recorded is not the page's memory.
  await page.evaluate('heardFromHost.length = 0');
  const debug = await page.context().newCDPSession(page);
  await debug.send('Runtime.discardConsoleEntries');
  await debug.send('HeapProfiler.collectGarbage');
  const { usedSize } = await debug.send('Runtime.getHeapUsage');
  await debug.detach();
  const [server = 0] = home.servers();
  const pids = [host.process.pid ?? 0, server];
  return {
    host: memoryOf(pids[0]),
    server: memoryOf(server),
    page: usedSize / MiB,
    handles: pids.reduce((sum, pid) => sum + readdirSync(`/proc/${pid}/fd`).length, 0),
    processes: home.processes().length,
  };
}

function memoryOf(pid = 0): number {
  return Number(/^VmRSS:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]) / 1024;
}

/** By process, in seconds since its start. */
function processorTimes(home: TestHome): Map<string, number> {
  return new Map(
    home.processes().map(({ pid, command }) => {
      const fields = readFileSync(`/proc/${pid}/stat`, 'utf8')
        .replace(/^.*\) /, '')
        .split(' ');
      const kind = /--type=[\w-]+/.exec(command)?.[0] ?? /[\w.-]+(?= |$)/.exec(command.replace(/\S*\//g, ''))?.[0];
      return [`${kind} ${pid}`, (Number(fields[11]) + Number(fields[12])) / TICKS_PER_SECOND];
    }),
  );
}
