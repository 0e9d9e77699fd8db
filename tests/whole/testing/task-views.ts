/*
 * The entries bring the pages under /work into the states to be pictured: they go to a route, act
 * as a user would and, where content arrives later, wait for it. Labels of the interface are
 * looked up by key with `stage.text`, while invented content is given in both languages to
 * `stage.say`, so one entry serves both stages. Entries that run a task set the model's reply
 * before they send the prompt.
 */
import { openRoute } from './page-routes.ts';
import { addProviderWithoutKey } from './settings-views.ts';
import type { Stage } from './stage.ts';
import type { View } from './view.ts';

/** Starts a task and waits until its title stands above the conversation. */
async function startTask(stage: Stage, prompt: string): Promise<void> {
  const { page } = stage;
  const main = page.getByRole('main');
  await openRoute(stage, '/work/home');
  await main.getByPlaceholder(stage.text('work.taskInputPlaceholder')).fill(prompt);
  await page.keyboard.press('Control+Enter');
  // The title is expected to carry the prompt. The search is limited to the header, so the same
  // words in the conversation do not count.
  await main.locator('header').getByRole('heading', { name: prompt }).waitFor();
}

/**
 * `status` is a text key, not the visible word. The header it searches belongs to an open task, so
 * `startTask` comes first.
 */
const reaches = (stage: Stage, status: string) =>
  stage.page
    .getByRole('main')
    .locator('header')
    .getByRole('status')
    .filter({ hasText: stage.text(status) })
    .waitFor();

async function openSettings(stage: Stage, tab: string): Promise<void> {
  await openRoute(stage, '/work/settings');
  await stage.page.getByRole('tab', { name: stage.text(tab) }).click();
}

/** The task pages, which are reached by their addresses alone. */
export const taskViews: View[] = [
  {
    name: 'tasks-home',
    user: 'at work',
    async open(stage) {
      await openRoute(stage, '/work/home');
      await stage.page.getByRole('heading', { name: stage.text('work.homeTitle') }).waitFor();
    },
  },
  {
    name: 'tasks-done',
    user: 'at work',
    async open(stage) {
      const { model, say } = stage;
      // Set before the task starts, because sending the prompt already asks the model. The first
      // turn ends in a tool call, and the second is the closing answer.
      model.reply(
        [
          { reasoning: say('先看文件。', 'First the files.') },
          { text: say('我先看看文件。', 'Let me look at the files.') },
          { call: 'bash', input: { command: 'ls' } },
        ],
        say('文件已经整理好：**3 个**文件夹，共 12 个文件。', 'All sorted: **3** folders with 12 files.'),
      );
      await startTask(stage, say('整理下载的文件', 'Sort the downloaded files'));
      // The task may stop to ask for permission or run through to its answer, and either is good
      // enough for the picture. `first()` is needed because a wait on several matches would throw.
      // The text searched for lies behind the bold number, so the markup does not split it.
      await stage.page
        .getByRole('main')
        .getByRole('button', { name: stage.text('permissionModal.allowOnce') })
        .or(stage.page.getByText(say('共 12 个文件', 'with 12 files')))
        .first()
        .waitFor();
    },
  },
  {
    name: 'tasks-failed',
    user: 'at work',
    async open(stage) {
      stage.model.reply({ status: 400, body: { error: { message: 'The model is on holiday' } } });
      await startTask(stage, stage.say('失败的任务', 'A task that fails'));
      // Without this wait the picture could show the task still running.
      await reaches(stage, 'work.taskStatus.failed');
    },
  },
  {
    name: 'tasks-unknown',
    user: 'at work',
    async open(stage) {
      await openRoute(stage, '/work/task/ses_unknown');
      await stage.page.getByText(stage.text('work.taskNotFound')).first().waitFor();
    },
  },
  {
    name: 'tasks-search',
    user: 'at work',
    async open(stage) {
      await openRoute(stage, '/work/home');
      // The shortcut needs a page that already listens, so the heading is awaited before the key
      // is pressed.
      await stage.page.getByRole('heading', { name: stage.text('work.homeTitle') }).waitFor();
      await stage.page.keyboard.press('Control+k');
      await stage.page.getByPlaceholder(stage.text('work.searchTaskPlaceholder')).waitFor();
    },
  },
  { name: 'tasks-settings-keys', user: 'at work', open: (stage) => openSettings(stage, 'work.settings.apiKeys') },
  {
    name: 'tasks-settings-key',
    user: 'at work',
    async open(stage) {
      // Gives the list a provider that still has to be configured, so that there is a button to
      // open the dialog with.
      await addProviderWithoutKey(stage);
      await openSettings(stage, 'work.settings.apiKeys');
      await stage.button('common.config').or(stage.button('providerAuth.configure')).first().click();
      await stage.page.getByRole('dialog').waitFor();
    },
  },
  {
    name: 'tasks-settings-workspaces',
    user: 'at work',
    async open(stage) {
      await openSettings(stage, 'work.settings.workspace');
      await stage.button('work.workspace.new').waitFor();
    },
  },
  {
    name: 'tasks-settings-workspace',
    user: 'at work',
    async open(stage) {
      await openSettings(stage, 'work.settings.workspace');
      await stage.button('work.workspace.new').click();
      await stage.page.getByRole('dialog').waitFor();
    },
  },
  {
    name: 'tasks-settings-data',
    user: 'at work',
    chineseFile: true,
    open: (stage) => openSettings(stage, 'work.settings.data'),
  },
];
