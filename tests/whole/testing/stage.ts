import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Language } from '@velmor/shared/actions/window';
import type { WorkspaceRecord } from '@velmor/shared/actions/workspace';
import type { Locator, Page } from 'playwright-core';
import { en } from '../../../pages/shell/catalogues/en.ts';
import { zh } from '../../../pages/shell/catalogues/zh.ts';
import {
  type ScriptedProvider,
  startScriptedProvider,
} from '../../../platform/agent-server/testing/scripted-provider.ts';
import { storeSession } from '../../conversation/testing/stored-sessions.ts';
import { newUser } from '../../testing/new-user.ts';
import type { PageAgent } from '../../testing/page-agent.ts';
import type { RunningProgram } from '../../testing/running-program.ts';
import { WorkWindow } from '../../testing/work-window.ts';
import { chartsAnswer, workOnReport } from './sample-work.ts';
import type { View } from './view.ts';

type User = Awaited<ReturnType<typeof newUser>>;

/** What the user has done so far: nothing, signed in, or worked for a while. */
export type Progress = 'signed out' | 'new' | 'at work';

/** The most dialogs and menus that are open at once. */
const MAX_LAYERS = 3;

/** One running program in one language, with the functions that the views need. The sample data is in that language. */
export class Stage {
  readonly page: Page;
  readonly work: WorkWindow;
  /** The page of the window to look at. */
  shown: Page;
  progress: Progress = 'signed out';
  /** The state of the window is unknown after the last view. */
  mustReload = false;
  private undoing: (() => unknown)[] = [];
  /** The projects of the user who is at work, the largest one first. */
  projects: WorkspaceRecord[] = [];

  private constructor(
    readonly language: Language,
    readonly home: User['home'],
    readonly cloud: User['cloud'],
    readonly program: RunningProgram,
    readonly agent: PageAgent,
    readonly model: ScriptedProvider,
  ) {
    this.page = program.page;
    this.shown = program.page;
    this.work = new WorkWindow(program);
  }

  static async start(language: Language, atEnd: (end: () => Promise<void>) => void): Promise<Stage> {
    const model = await startScriptedProvider();
    atEnd(() => model.close());
    const user = await newUser(atEnd);
    const { program, agent } = await user.start();
    const stage = new Stage(language, user.home, user.cloud, program, agent, model);
    await program.request('app:setLanguage', { language });
    await stage.page.reload();
    return stage;
  }

  /** Registers a function that runs after the pictures of the view were taken. */
  readonly afterwards = (undo: () => unknown): void => void this.undoing.unshift(undo);

  /** Opens a view, after signing in and preparing the data of its user. */
  async show(view: View): Promise<void> {
    this.shown = this.page;
    await this.reach(view.user);
    await this.reset();
    await view.open(this);
  }

  /** Undoes the changes that the view has made. */
  async leave(): Promise<void> {
    const steps = this.undoing;
    this.undoing = [];
    if (this.shown !== this.page) await closeWindow(this.shown);
    for (const step of steps) await step();
  }

  /** A text of the catalogue in the language of this stage, by its key. */
  text(key: string): string {
    let found: unknown = this.language === 'zh' ? zh : en;
    for (const name of key.split('.')) found = (found as Record<string, unknown>)[name];
    if (typeof found !== 'string') throw new Error(`No text is called "${key}".`);
    return found;
  }

  /** Sample data, which is in the user's language as well. */
  readonly say = (chinese: string, english: string): string => (this.language === 'zh' ? chinese : english);

  /** The button with this text of the catalogue. */
  button(key: string, within: Page | Locator = this.page): Locator {
    return within.getByRole('button', { name: this.text(key), exact: true }).first();
  }

  get composer(): Locator {
    return this.page.locator('[data-composer] [role="textbox"]');
  }

  private async reach(progress: Progress): Promise<void> {
    if (this.progress === 'signed out' && progress !== 'signed out') {
      await this.program.signIn();
      await this.agent.ensureStarted();
      await this.program.request('editUserInfo', { username: this.say('林知夏', 'Lin Zhixia') });
      this.progress = 'new';
    }
    if (this.progress === 'new' && progress === 'at work') {
      await this.fill();
      this.progress = 'at work';
    }
  }

  /** Shows the window as it is after its start: no dialog is open, and nothing is typed. */
  private async reset(): Promise<void> {
    await this.page.unrouteAll({ behavior: 'ignoreErrors' });
    this.model.otherwise = 'OK';
    if (this.mustReload || this.projects.length === 0) await this.reload();
    else await this.leaveView();
    this.mustReload = false;
  }

  private async reload(): Promise<void> {
    if (this.progress === 'signed out') await this.page.reload();
    else await this.work.reload();
    if (this.projects.length > 0) await this.expandFirstProject();
  }

  /** Closes the view by keys and clicks, which is much faster than a reload. */
  private async leaveView(): Promise<void> {
    const layers = this.page
      .locator('[role="dialog"], [role="menu"], [role="search"], fieldset')
      .filter({ visible: true });
    for (let presses = 0; presses < MAX_LAYERS && (await layers.count()) > 0; presses += 1) {
      await this.page.keyboard.press('Escape');
    }
    // Some questions want an answer.
    if ((await layers.count()) > 0) return this.reload();
    await this.rowOf().hover();
    await this.button('chat.newChat', this.rowOf().locator('..')).click();
    await this.composer.fill('');
  }

  /** The sidebar's button of a project. */
  private rowOf(project = this.projects[0]): Locator {
    return this.work.sidebar.locator(`[data-workspace-id="${project?.id}"]`).getByRole('button').first();
  }

  private async expandFirstProject(): Promise<void> {
    const row = this.rowOf();
    if ((await row.getAttribute('aria-expanded')) === 'false') await row.click();
    await this.work.sidebar.locator('[data-session-id]').first().waitFor();
  }

  /** The sidebar lists only the newest sessions at first. */
  async clickSession(title: string): Promise<void> {
    const row = this.work.sidebar.getByRole('button', { name: title }).first();
    if (!(await row.isVisible())) await this.button('session.viewAll', this.work.sidebar).click();
    await row.click();
  }

  async openSession(title: string): Promise<void> {
    await this.clickSession(title);
    await this.page.getByRole('main').getByRole('heading', { name: title, exact: true }).waitFor();
  }

  async send(text: string): Promise<void> {
    await this.composer.click();
    await this.page.keyboard.insertText(text);
    await this.page.keyboard.press('Enter');
    await this.composer.filter({ hasText: text }).waitFor({ state: 'detached' });
  }

  /** Begins a session in the first project, or in the one whose agent asks before it runs a command. */
  async startSession(prompt: string, { asks = false } = {}): Promise<void> {
    const row = this.rowOf(this.projects[asks ? 1 : 0]);
    await row.hover();
    await this.button('chat.newChat', row.locator('..')).click();
    await this.composer.waitFor();
    await this.send(prompt);
    await this.page.getByRole('main').getByRole('heading', { name: prompt, exact: true }).waitFor();
  }

  idle(): Promise<void> {
    return this.page.locator('header [role="status"]', { hasText: this.text('halden.idle') }).waitFor();
  }

  /** Writes a file of the first project, and gives its path. */
  readonly write = (path: string, content: string | Uint8Array): string => {
    const file = join(this.projects[0]?.path ?? '', path);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, content);
    return file;
  };

  private async fill(): Promise<void> {
    const { agent, home, program, say } = this;
    const names = [
      say('季度经营分析', 'Quarterly review'),
      say('官网改版', 'Website redesign'),
      say('供应商合同库', 'Supplier contracts'),
    ];
    for (const name of names) {
      const asks = this.projects.length === 1;
      this.projects.push(await agent.addWorkspace(home.makeFolder(name), asks ? 'smart' : 'allow'));
    }
    const [first, second] = this.projects;
    if (!first || !second) throw new Error('The projects are missing.');
    const skill = say('把本周的数据写成周报', "Writes the week's figures up as a report");
    this.write('.zarn/skills/weekly-report/SKILL.md', `---\nname: weekly-report\ndescription: ${skill}\n---\n`);
    const exchange = { prompt: say('整理一下', 'Tidy up'), answer: say('整理好了。', 'All tidy.') };
    for (const title of [
      say('董事会汇报提纲', 'Board briefing outline'),
      say('门店销售数据清洗', 'Clean store sales data'),
      say('经营指标口径说明', 'Metric definitions'),
    ]) {
      storeSession(home, first, title, [exchange]);
    }
    const pictures = { prompt: say('画几张图', 'Draw some pictures'), answer: chartsAnswer(this) };
    storeSession(home, first, say('图表与图片', 'Charts and pictures'), [pictures]);
    storeSession(home, second, say('首页文案', 'Home page copy'), [exchange]);
    storeSession(home, await agent.defaultWorkspace(), say('整理客户访谈纪要', 'Summarise customer interviews'), [
      exchange,
    ]);

    const config = { baseUrl: this.model.url, enabled: true, apiKey: 'sk-own-key-0123456789', models: ['tarn-2-pro'] };
    await program.request('work:setOpenAICompatibleConfig', { config });
    const id = 'openai-compatible/tarn-2-pro';
    await program.request('work:setSelectedModel', {
      model: { provider: 'openai-compatible', model: id, displayName: 'Tarn 2 Pro' },
    });
    await agent.ensureStarted();
    await this.reload();
    await workOnReport(this);
  }
}

/** As the user closes it. The program counts its windows. */
async function closeWindow(page: Page): Promise<void> {
  const closed = page.waitForEvent('close');
  await page.evaluate('void setTimeout(() => hostBridge.sendToHost({ action: "window:close" }))');
  await closed;
}
