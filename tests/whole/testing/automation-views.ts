/*
 * Brings the page of scheduled jobs into the states that the views name, from an empty list to the
 * question before a deletion. Each view gets a stage, and its open function resolves once an
 * element that marks the state is on the page. The views with jobs go through openFullList, which
 * fills an empty workspace and otherwise reuses what is there, so they can run in any order among
 * themselves. The view of the empty list needs a workspace in which none of them has run yet.
 */
import type { Stage } from './stage.ts';
import type { View } from './view.ts';

/**
 * Thirty of these make 2,592,000,000 ms, which puts the end of the morning plan a month ahead of
 * the clock, whenever the views run.
 */
const DAY_MS = 86_400_000;

async function openJobs(stage: Stage): Promise<void> {
  await stage.button('sidebar.automations', stage.work.sidebar).click();
  await stage.page.getByRole('region', { name: stage.text('halden.automations.title') }).waitFor();
}

/** Three jobs. One of them has just run, one is switched off. */
async function openFullList(stage: Stage): Promise<void> {
  const { program, projects, say, page } = stage;
  const workspaceId = projects[0]?.id ?? '';
  const jobs = [
    {
      name: say('每周工作周报', 'Weekly report'),
      cron: '0 16 * * 5',
      prompt: say(
        '整理本周的会话和文件，写一份周报',
        'Go through the sessions and files of this week and write a report',
      ),
      outputPath: 'reports/weekly.md',
    },
    {
      name: say('晨间计划', 'Morning plan'),
      cron: '30 8 * * 1-5',
      prompt: say('列出今天的待办', 'List what is to be done today'),
      validUntil: Date.now() + 30 * DAY_MS,
    },
    {
      name: say('竞品动态', 'News of competitors'),
      cron: '*/30 9-18 * * *',
      prompt: say('搜索竞品的新闻', 'Search for news of our competitors'),
      enabled: false,
    },
  ];
  const { data } = await program.request('cron:listJobs', { workspaceId });
  // Jobs are created only for a list that is known to be empty, so a second view adds no
  // duplicates. A request without data gives undefined here, which is not 0, and nothing is
  // created.
  if (data?.items.length === 0) {
    for (const input of jobs) {
      const { data: created } = await program.request('cron:createJob', { workspaceId, input });
      const id = created?.job.id ?? '';
      // Compares by identity, so the morning plan alone is run. The two history views rest on
      // this: one needs a job with a run, the other a job without.
      if (input === jobs[1]) await program.request('cron:runNow', { workspaceId, id });
    }
  }
  await openJobs(stage);
  await page.getByRole('heading', { name: jobs[2]?.name ?? '' }).waitFor();
}

async function openHistory(stage: Stage, job: string): Promise<void> {
  await openFullList(stage);
  // The filter also matches an outer list item that contains the text, and last() then takes the
  // one latest in the document.
  const card = stage.page.getByRole('listitem').filter({ hasText: job }).last();
  await stage.button('halden.automations.runHistory', card).click();
}

const dialogOf = ({ page }: Stage) => page.getByRole('dialog').last();
const addCard = (stage: Stage) =>
  dialogOf(stage).getByRole('button', { name: stage.text('halden.automations.addJob') });

/** The scheduled jobs: their list, the templates, the editor and the history. */
export const automationViews: View[] = [
  {
    name: 'jobs-empty',
    user: 'at work',
    async open(stage) {
      await openJobs(stage);
      await stage.page.getByText(stage.text('halden.automations.noJobs')).waitFor();
    },
  },
  {
    name: 'jobs-templates',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      await openJobs(stage);
      await stage.button('halden.automations.newJob', stage.page.getByRole('main')).click();
      await addCard(stage).waitFor();
    },
  },
  {
    name: 'jobs-create',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      await openJobs(stage);
      await stage.button('halden.automations.newJob', stage.page.getByRole('main')).click();
      await addCard(stage).click();
      await dialogOf(stage).getByLabel(stage.text('halden.automations.prompt')).waitFor();
    },
  },
  { name: 'jobs-list', user: 'at work', chineseFile: true, open: openFullList },
  {
    name: 'jobs-edit',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      await openFullList(stage);
      await stage.button('common.edit', stage.page.getByRole('main').getByRole('listitem')).click();
      await dialogOf(stage).getByLabel(stage.text('halden.automations.prompt')).waitFor();
    },
  },
  {
    name: 'jobs-history',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      await openHistory(stage, stage.say('晨间计划', 'Morning plan'));
      await stage.button('halden.automations.viewSession', dialogOf(stage)).waitFor();
    },
  },
  {
    name: 'jobs-history-empty',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      await openHistory(stage, stage.say('竞品动态', 'News of competitors'));
      await dialogOf(stage).getByText(stage.text('halden.automations.noHistory')).waitFor();
    },
  },
  {
    name: 'jobs-delete',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      await openFullList(stage);
      await stage.button('common.delete').click();
      // Nothing is confirmed here, so the three jobs stay for the views that follow.
      await dialogOf(stage).waitFor();
    },
  },
];
