/*
 * Operates the sidebar through Playwright locators on the program's page, and reads the same
 * workspaces and sessions from the agent server and from the host. Locators are looked up anew at
 * each use, so they can be built before their elements exist. The action methods click and type as
 * a user would, while addSession goes straight to the server. The two expect methods poll the
 * sidebar first and then the stored lists, because a change reaches them at different times.
 */
import type { WorkspaceListResult } from '@velmor/shared/actions/workspace';
import type { AgentSession } from '@velmor/shared/agent-server/session';
import type { AgentWorkspace } from '@velmor/shared/agent-server/workspace';
import type { Locator, Page } from 'playwright-core';
import { expect } from 'vitest';
import { PageAgent } from './page-agent.ts';
import type { RunningProgram } from './running-program.ts';

/** Drives the work sidebar by mouse and keyboard, in Chinese, and compares it with the server and the host. */
export class WorkSidebar {
  readonly root: Locator;
  readonly dialog: Locator;
  private readonly page: Page;
  private readonly agent: PageAgent;

  constructor(private readonly program: RunningProgram) {
    this.page = program.page;
    this.agent = new PageAgent(program);
    this.root = this.page.getByRole('complementary').first();
    // Matches any dialog within this page. The shell's file dialog is a page of its own, so it is
    // not found here.
    this.dialog = this.page.getByRole('dialog');
  }

  workspace(id: string): Locator {
    return this.root.locator(`[data-workspace-id="${id}"]`);
  }

  /** The button that selects the workspace. */
  workspaceRow(id: string): Locator {
    return this.workspace(id).getByRole('button').first();
  }

  session(id: string): Locator {
    return this.root.locator(`[data-session-id="${id}"]`);
  }

  sessionIds(workspaceId: string): Promise<(string | null)[]> {
    const rows = this.workspace(workspaceId).locator('[data-session-id]');
    // Does not wait: without rows it gives an empty list at once, so a caller that expects a
    // change has to poll.
    return rows.evaluateAll((all) => all.map((row) => row.getAttribute('data-session-id')));
  }

  /** Fills in the dialog and presses Enter. */
  async createProject(name: string | null, folder?: string): Promise<void> {
    await this.root.getByRole('button', { name: '新建任务区' }).click();
    // The keys go to whatever has the focus, so this relies on the dialog focusing its name field.
    // Null leaves the field as the dialog filled it.
    if (name !== null) await this.page.keyboard.type(name);
    if (folder) await this.pickFolder(folder);
    await this.dialog.getByRole('textbox').press('Enter');
  }

  async pickFolder(folder: string): Promise<void> {
    await this.dialog.getByRole('button', { name: '添加本机文件夹' }).click();
    await this.program.choosePath(folder);
    // The shell's dialog closes before the page has necessarily taken over the path. Waiting for
    // it to appear keeps createProject from pressing Enter too early.
    await this.dialog.getByTitle(folder).waitFor();
  }

  async chooseForWorkspace(id: string, item: string): Promise<void> {
    await this.workspaceRow(id).hover();
    await this.workspace(id).getByRole('button', { name: '工作区选项' }).click();
    // The name matches as a substring, so an item text that fits two entries makes the click fail.
    await this.page.getByRole('menuitem', { name: item }).click();
  }

  /** Opens the session, since only the selected row has a menu. */
  async chooseForSession(id: string, item: string): Promise<void> {
    await this.session(id).getByRole('button').first().click();
    await this.session(id).locator('[aria-haspopup="menu"]').click();
    await this.page.getByRole('menuitem', { name: item }).click();
  }

  async addSession(workspaceId: string, title: string, source?: string): Promise<string> {
    // An undefined source is left out of the JSON body. The id returned is the one that session()
    // looks for.
    return (await this.agent.call<AgentSession>(`/w/${workspaceId}/zarn/session`, { title, source })).id;
  }

  async serverWorkspaces(): Promise<AgentWorkspace[]> {
    return (await this.agent.call<{ items: AgentWorkspace[] }>('/workspaces')).items;
  }

  async serverSessions(workspaceId: string): Promise<AgentSession[]> {
    return (await this.agent.call<{ items: AgentSession[] }>(`/workspace/${workspaceId}/sessions`)).items;
  }

  async hostWorkspaces(): Promise<WorkspaceListResult> {
    return (await this.program.fetch<WorkspaceListResult>('app://workspace/bootstrap')).data;
  }

  /** Checks that the sidebar, the agent server and the host all list exactly these projects. */
  async expectProjects(projects: { name: string; path: string }[]): Promise<void> {
    const titles = this.root.getByRole('region', { name: '项目' }).locator('[data-workspace-id] > :first-child');
    // Compares an array, so the order of the projects in the sidebar counts.
    await expect.poll(() => titles.allInnerTexts()).toEqual(projects.map(({ name }) => name));
    // The sidebar may show a change before it is stored.
    for (const list of [() => this.serverWorkspaces(), async () => (await this.hostWorkspaces()).workspaces]) {
      const named = async () => {
        // The default workspace is dropped here because callers list only their own projects.
        const listed = (await list()).filter(({ name }) => name !== 'defaultTask');
        // An empty displayName falls back to the name as well. The result is a set, so the order
        // of the stored lists does not matter, unlike in the sidebar.
        return new Set(listed.map(({ displayName, name, path }) => ({ name: displayName || name, path })));
      };
      await expect.poll(named).toEqual(new Set(projects));
    }
  }

  /** Checks that the workspace shows these titles in this order, and that the server has the same sessions. */
  async expectSessions(workspaceId: string, titles: string[]): Promise<void> {
    const rows = this.workspace(workspaceId).locator('[data-session-id]');
    // Keeps the rows of the latest poll, so that the ids compared with the server belong to the
    // very rows whose titles matched.
    let shown: string[][] = [];
    const titlesShown = async () => {
      shown = await rows.evaluateAll((all) =>
        all.map((row) => [row.getAttribute('data-session-id') ?? '', row.textContent.trim()]),
      );
      return shown.map(([, title]) => title);
    };
    await expect.poll(titlesShown).toEqual(titles);
    const stored = async () => (await this.serverSessions(workspaceId)).map(({ id, title }) => [id, title]);
    // Must follow the poll above, which fills shown. Keyed by id, the pairs compare without regard
    // to order: s2, s1 on the server equals s1, s2 in the sidebar as long as each id has the same
    // title.
    await expect.poll(async () => Object.fromEntries(await stored())).toEqual(Object.fromEntries(shown));
  }
}
