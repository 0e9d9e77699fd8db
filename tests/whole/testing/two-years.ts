/*
 * Fills the home of a stopped program, and the user's account in the cloud, with a large stock of
 * data. Most of it is written straight into the files and the session store; only the MCP entries
 * pass through a program started for them, and the conversations through requests to the cloud.
 * The order matters: jobs and sessions need the projects, the sessions of runs need their jobs,
 * and the work items need the sessions of the digital employees.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { CronJob, CronRun } from '@velmor/shared/actions/cron';
import type { WorkspaceRecord } from '@velmor/shared/actions/workspace';
import { WorkspaceState } from '../../../packages/main/agent-config/workspaces/workspace-state.ts';
import { newJob } from '../../../packages/main/tools/cron/cron-job-rules.ts';
import { makeJobSlug } from '../../../packages/main/tools/cron/cron-job-store.ts';
import { schedulerPath } from '../../../packages/main/tools/cron/scheduler-files.ts';
import { globalSkillRoots } from '../../../packages/main/tools/skills/skill-folders.ts';
import { localEntry } from '../../../platform/agent-server/testing/mcp-fixtures.ts';
import { CloudUser } from '../../../platform/cloud/testing/cloud-user.ts';
import type { RunningCloud } from '../../../platform/cloud/testing/running-cloud.ts';
import { messagesOf, openSessionStore } from '../../conversation/testing/stored-sessions.ts';
import { addWorkItems } from '../../digital-employee/testing/filled-store.ts';
import { RunningProgram } from '../../testing/running-program.ts';
import type { TestHome } from '../../testing/test-home.ts';

/**
 * With the numbers below this makes 28,000 stored sessions: 200 × 50 tasks, 300 × 50 runs and
 * 3,000 for the digital employees.
 */
const PROJECTS = 200;
const TASKS_EACH = 50;
const JOBS = 300;
const RUNS_EACH = 50;
const WORK_ITEMS = 3000;
const CONVERSATIONS = 2000;
const SKILLS = 100;
const MCP_ENTRIES = 30;
/** The others are switched off. */
const RUNNING_MCP_SERVERS = 3;

const DAY_MS = 24 * 60 * 60 * 1000;

/**
 * The same exchange fills each stored session; its answer is 29 characters repeated 20 times, thus
 * 580.
 */
const EXCHANGE = { prompt: 'Compare the margins of both years', answer: 'The east fell by 2.4 points. '.repeat(20) };

/**
 * Gives a signed-in user what two years of daily use leave behind. The program must not run. Resolves with the project in
 * which the digital employees work.
 */
export async function addTwoYears(home: TestHome, cloud: RunningCloud, phone: string): Promise<WorkspaceRecord> {
  const projects = addProjects(home);
  const [first] = projects;
  if (!first) throw new Error('There is no project.');

  // `addJobs` is an argument, so the job files are written before the session store is opened.
  const employeeSessions = storeSessions(home, projects, addJobs(projects));
  addWorkItems(home.userData, first, employeeSessions);
  addSkills(home);
  await addMcpEntries(home, cloud);
  const user = await CloudUser.signIn(cloud, phone);
  const question = {
    ...EXCHANGE,
    question: EXCHANGE.prompt,
    conversationType: 1,
    questionType: 0,
    model: '',
    search: 0,
  };
  // One request after another, so the cloud never has more than one of these 2,000 to handle at a
  // time.
  for (let count = 0; count < CONVERSATIONS; count += 1) await user.data('POST', 'conversation/question', question);
  return first;
}

/** Has the program itself store the MCP entries. */
async function addMcpEntries(home: TestHome, cloud: RunningCloud): Promise<void> {
  const program = await RunningProgram.start({ home, cloud });
  try {
    for (let number = 0; number < MCP_ENTRIES; number += 1) {
      // Numbers 0, 1 and 2 are enabled, the other 27 are not.
      const config = { ...localEntry(join(home.folder, 'mcp-processes')), enabled: number < RUNNING_MCP_SERVERS };
      await program.request('mcp:installGlobal', { name: `server-${number}`, config });
    }
  } finally {
    // Runs even when an entry is refused, so that no program keeps running on this home.
    await program.stop();
  }
}

/** In one write. The next start of the program registers the projects with the agent server. */
function addProjects(home: TestHome): WorkspaceRecord[] {
  const file = join(home.userData, 'config', 'velmor-workspaces.json');
  // The file must exist already, so a program has to have stored its workspaces in this home
  // before; otherwise the read throws.
  const list: { workspaces: WorkspaceRecord[] } = JSON.parse(readFileSync(file, 'utf8'));
  const projects = Array.from({ length: PROJECTS }, (_, number): WorkspaceRecord => {
    const name = `Project ${number}`;
    const path = home.makeFolder(name);
    // The id is made from the path, so a folder that the program has listed before gets the same
    // id again and is recognised.
    const id = WorkspaceState.generateId(path);
    const listed = list.workspaces.find((workspace) => workspace.id === id);
    // A listed project keeps its record, and with it whatever settings it has. The benchmark
    // counts on this for "Project 0", whose id it goes on using.
    return listed ?? { id, name, path, preset: 'default', workspaceType: 'local', permissionMode: 'allow' };
  });
  // Workspaces outside the 200 stay in the list, while listed projects are taken out here so that
  // they do not appear twice.
  const others = list.workspaces.filter(({ id }) => !projects.some((project) => project.id === id));
  writeFileSync(file, JSON.stringify({ ...list, workspaces: [...others, ...projects] }));
  return projects;
}

function addJobs(projects: WorkspaceRecord[]): CronJob[] {
  // None of them runs during the measurement.
  const hour = (new Date().getHours() + 12) % 24;
  // 300 jobs over 200 projects: numbers 0 to 99 and 200 to 299 share the first 100 projects, which
  // get two jobs each, and the rest get one. The hour lies twelve hours away: at 15 o'clock it is
  // 3. Job 65 then has the cron line "5 3 * * *".
  return Array.from({ length: JOBS }, (_, number) => number).flatMap((number) => {
    const project = projects[number % PROJECTS];
    if (!project) return [];
    const name = `Report ${number}`;
    const input = { name, cron: `${number % 60} ${hour} * * *`, prompt: EXCHANGE.prompt };
    const job = newJob(project.id, makeJobSlug(name, []), input);
    writeRecord(schedulerPath(project.path, 'jobs'), job.slug, job);
    return [job];
  });
}

/** Returns the sessions of the digital employees, which work in the first project. */
function storeSessions(home: TestHome, projects: WorkspaceRecord[], jobs: CronJob[]): string[] {
  const store = openSessionStore(home);
  // A session belongs to the workspace but may work in another directory. Tasks and runs use the
  // project's own folder; the digital employees pass a worktree of their own.
  const add = ({ id, path }: WorkspaceRecord, title: string, source?: string, directory = path) => {
    const session = store.create({ workspace: { id, directory: path }, directory, title, source, permission: [] });
    for (const { info, parts } of messagesOf(session.id, EXCHANGE)) {
      store.putMessage(session.id, info);
      for (const part of parts) store.putPart(session.id, part);
    }
    return session.id;
  };
  try {
    // All sessions, messages and parts go into one transaction, which spares a commit for each of
    // the many writes. The callback's result, the ids of the employees' sessions, is handed on.
    return store.transaction(() => {
      for (const project of projects) {
        for (let number = 0; number < TASKS_EACH; number += 1) add(project, `Task ${number}`);
      }
      for (const job of jobs) {
        const project = projects.find(({ id }) => id === job.workspaceId);
        if (!project) continue;
        const folder = schedulerPath(project.path, 'runs', job.slug);
        for (let number = 0; number < RUNS_EACH; number += 1) {
          // Run 0 starts now and run 49 lies 49 days back. The days between them keep the ids, and
          // so the file names, apart within the folder of a job.
          const run = finishedRun(job, add(project, `定时: ${job.name}`, 'cron'), Date.now() - number * DAY_MS);
          writeRecord(folder, run.id, run);
        }
      }
      const [first] = projects;
      if (!first) return [];
      // The ids come in the order of the bug numbers, so the entry at index 7 is the session "Bug
      // 7".
      return Array.from({ length: WORK_ITEMS }, (_, number) =>
        add(first, `Bug ${number}`, 'digital-employee', join(first.path, '.velmor', 'worktrees', String(number))),
      );
    });
  } finally {
    store.close();
  }
}

/** Unlike the program, it does not wait for the disk, because there are 15,000 of them. */
function writeRecord(folder: string, name: string, record: object): void {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, `${name}.json`), JSON.stringify(record));
}

/**
 * The start in milliseconds serves as the id too. The run takes no time at all: it has finished at
 * the moment it started.
 */
function finishedRun({ id: jobId, slug, workspaceId }: CronJob, sessionId: string, startedAt: number): CronRun {
  const run = { id: String(startedAt), jobId, slug, sessionId, workspaceId, startedAt };
  return { ...run, status: 'succeeded', finishedAt: startedAt };
}

function addSkills({ userData, folder }: TestHome): void {
  const [root] = globalSkillRoots({ userData, home: folder });
  for (let number = 0; number < SKILLS; number += 1) {
    const skill = join(root, `report-${number}`);
    mkdirSync(skill, { recursive: true });
    const description = `Writes the monthly report number ${number} from the tables in the project, with a chart.`;
    // The name in the front matter repeats the name of the folder.
    writeFileSync(
      join(skill, 'SKILL.md'),
      `---\nname: report-${number}\ndescription: ${description}\n---\n\n# Report\n`,
    );
  }
}
