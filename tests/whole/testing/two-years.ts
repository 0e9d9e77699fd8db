import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { CronJob } from '@velmor/shared/actions/cron';
import type { WorkspaceRecord } from '@velmor/shared/actions/workspace';
import { CronRunHistory } from '../../../packages/main/tools/cron/cron-run-history.ts';
import { globalSkillRoots } from '../../../packages/main/tools/skills/skill-folders.ts';
import { localEntry } from '../../../platform/agent-server/testing/mcp-fixtures.ts';
import { CloudUser } from '../../../platform/cloud/testing/cloud-user.ts';
import type { RunningCloud } from '../../../platform/cloud/testing/running-cloud.ts';
import { messagesOf, openSessionStore } from '../../conversation/testing/stored-sessions.ts';
import { addWorkItems } from '../../digital-employee/testing/filled-store.ts';
import { PageAgent } from '../../testing/page-agent.ts';
import { RunningProgram } from '../../testing/running-program.ts';
import type { TestHome } from '../../testing/test-home.ts';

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

const silent = { info() {}, warn() {}, error() {}, debug() {} };
const EXCHANGE = { prompt: 'Compare the margins of both years', answer: 'The east fell by 2.4 points. '.repeat(20) };

/**
 * Gives a signed-in user what two years of daily use leave behind. The program must not run. Resolves with the project in
 * which the digital employees work.
 */
export async function addTwoYears(home: TestHome, cloud: RunningCloud, phone: string): Promise<WorkspaceRecord> {
  const { projects, jobs } = await makeProjects(home, cloud);
  const [first] = projects;
  if (!first) throw new Error('There is no project.');

  const employeeSessions = storeSessions(home, projects, jobs);
  addWorkItems(home.userData, first, employeeSessions);
  addSkills(home);
  const user = await CloudUser.signIn(cloud, phone);
  const question = {
    ...EXCHANGE,
    question: EXCHANGE.prompt,
    conversationType: 1,
    questionType: 0,
    model: '',
    search: 0,
  };
  for (let count = 0; count < CONVERSATIONS; count += 1) await user.data('POST', 'conversation/question', question);
  return first;
}

/** What the program itself makes quickly enough: projects, scheduled jobs and MCP entries. */
async function makeProjects(home: TestHome, cloud: RunningCloud) {
  const program = await RunningProgram.start({ home, cloud });
  try {
    const agent = new PageAgent(program);
    const projects: WorkspaceRecord[] = [];
    const jobs: CronJob[] = [];
    while (projects.length < PROJECTS) {
      projects.push(await agent.addWorkspace(home.makeFolder(`Project ${projects.length}`), 'allow'));
    }
    // None of these jobs runs during the measurement.
    const hour = (new Date().getHours() + 12) % 24;
    while (jobs.length < JOBS) {
      const { length: number } = jobs;
      const input = { name: `Report ${number}`, cron: `${number % 60} ${hour} * * *`, prompt: EXCHANGE.prompt };
      const workspaceId = projects[number % PROJECTS]?.id ?? '';
      const { data, msg } = await program.request('cron:createJob', { workspaceId, input });
      if (!data) throw new Error(`No job was made: ${msg}`);
      jobs.push(data.job);
    }
    for (let number = 0; number < MCP_ENTRIES; number += 1) {
      const config = { ...localEntry(join(home.folder, 'mcp-processes')), enabled: number < RUNNING_MCP_SERVERS };
      await program.request('mcp:installGlobal', { name: `server-${number}`, config });
    }
    return { projects, jobs };
  } finally {
    await program.stop();
  }
}

/** Returns the sessions of the digital employees, which work in the first project. */
function storeSessions(home: TestHome, projects: WorkspaceRecord[], jobs: CronJob[]): string[] {
  const history = new CronRunHistory(silent);
  const store = openSessionStore(home);
  const add = ({ id, path }: WorkspaceRecord, title: string, source?: string, directory = path) => {
    const session = store.create({ workspace: { id, directory: path }, directory, title, source, permission: [] });
    for (const { info, parts } of messagesOf(session.id, EXCHANGE)) {
      store.putMessage(session.id, info);
      for (const part of parts) store.putPart(session.id, part);
    }
    return session.id;
  };
  try {
    return store.transaction(() => {
      for (const project of projects) {
        for (let number = 0; number < TASKS_EACH; number += 1) add(project, `Task ${number}`);
      }
      for (const job of jobs) {
        const project = projects.find(({ id }) => id === job.workspaceId);
        for (let number = 0; project && number < RUNS_EACH; number += 1) {
          const run = history.newCronRun(project.path, job, add(project, `定时: ${job.name}`, 'cron'));
          history.writeCronRun(project.path, { ...run, status: 'succeeded', finishedAt: run.startedAt });
        }
      }
      const [first] = projects;
      if (!first) return [];
      return Array.from({ length: WORK_ITEMS }, (_, number) =>
        add(first, `Bug ${number}`, 'digital-employee', join(first.path, '.velmor', 'worktrees', String(number))),
      );
    });
  } finally {
    store.close();
  }
}

function addSkills({ userData, folder }: TestHome): void {
  const [root] = globalSkillRoots({ userData, home: folder });
  for (let number = 0; number < SKILLS; number += 1) {
    const skill = join(root, `report-${number}`);
    mkdirSync(skill, { recursive: true });
    const description = `Writes the monthly report number ${number} from the tables in the project, with a chart.`;
    writeFileSync(
      join(skill, 'SKILL.md'),
      `---\nname: report-${number}\ndescription: ${description}\n---\n\n# Report\n`,
    );
  }
}
