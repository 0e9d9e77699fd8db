/*
 * Drives the program from the sign-in to the main frame and leaves it in the state that each view
 * names. The menu views stop at an open menu, and the rename, delete and fork views build on them
 * by choosing an item and waiting for its dialog. None of those dialogs is confirmed, so the
 * project and the session stay as they were. The last two views break the agent server's
 * configuration on disk, and a clean-up registered with the stage puts it back.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Stage } from './stage.ts';
import type { View } from './view.ts';

/**
 * Expects a single dialog: Playwright throws if two match when one is waited for or clicked.
 */
const dialogOf = ({ page }: Stage) => page.getByRole('dialog');

/** Chooses an item of the menu that belongs to a row of the sidebar. */
async function openRowMenu({ work, page }: Stage, name: string, button: string): Promise<void> {
  // A name given as a string matches part of a label too, so several rows can fit and the first is
  // taken.
  const row = work.sidebar.getByRole('button', { name }).first();
  await row.hover();
  // The search starts at the row's parent, because the menu button stands beside the row's own
  // button. The menu is left open for `choose` or for the picture.
  await row.locator('..').getByRole('button', { name: button }).click();
  await page.getByRole('menu').waitFor();
}

const projectMenu = (stage: Stage) =>
  openRowMenu(stage, stage.say('季度经营分析', 'Quarterly review'), stage.text('halden.workspaceOptions'));

async function sessionMenu(stage: Stage): Promise<void> {
  const title = stage.say('门店销售数据清洗', 'Clean store sales data');
  // Opens the session first, so its menu belongs to the session that is shown.
  await stage.openSession(title);
  await openRowMenu(stage, title, stage.text('session.sessionActions'));
}

/**
 * Needs an open menu and does not wait for what the item brings up. The caller does that.
 */
const choose = (stage: Stage, key: string) => stage.page.getByRole('menuitem', { name: stage.text(key) }).click();

/** The sign-in, the main frame, the sidebar with its menus and dialogs, and the search. */
export const frameViews: View[] = [
  {
    name: 'login',
    user: 'signed out',
    async open(stage) {
      await stage.button('login.login').waitFor();
    },
  },
  {
    name: 'login-agreement',
    user: 'signed out',
    async open(stage) {
      await stage.page.getByLabel(stage.text('login.phonePlaceholder')).fill('13800138000');
      await stage.page.getByLabel(stage.text('login.codePlaceholder')).fill('123456');
      // The checkbox is still empty here although both fields are filled, so the click brings up
      // the dialog about the agreement instead of signing in.
      await stage.button('login.login').click();
      await dialogOf(stage).waitFor();
    },
  },
  {
    name: 'login-failed',
    user: 'signed out',
    async open(stage) {
      // With the box checked the agreement dialog stays away, and the short number `138` is what
      // gets marked as invalid.
      await stage.page.getByRole('checkbox').check();
      await stage.page.getByLabel(stage.text('login.phonePlaceholder')).fill('138');
      await stage.button('login.login').click();
      await stage.page.locator('[aria-invalid="true"]').waitFor();
    },
  },
  {
    name: 'frame-empty',
    user: 'new',
    async open(stage) {
      await stage.composer.waitFor();
    },
  },
  {
    name: 'frame-search-empty',
    user: 'new',
    async open(stage) {
      await stage.button('halden.sessionSearch.title').click();
      await dialogOf(stage).waitFor();
    },
  },
  {
    name: 'frame-create-project',
    user: 'at work',
    async open(stage) {
      await stage.button('halden.createNewWorkspace').click();
      await dialogOf(stage).waitFor();
    },
  },
  {
    name: 'frame-create-project-failed',
    user: 'at work',
    async open(stage) {
      await stage.button('halden.createNewWorkspace').click();
      // The slash makes the name invalid, so Enter creates nothing and the dialog stays open with
      // its message.
      await dialogOf(stage).getByRole('textbox').fill('a/b');
      await stage.page.keyboard.press('Enter');
      await dialogOf(stage).getByText(stage.text('halden.createProject.invalidName')).waitFor();
    },
  },
  { name: 'frame-project-menu', user: 'at work', open: projectMenu },
  {
    name: 'frame-project-rename',
    user: 'at work',
    async open(stage) {
      await projectMenu(stage);
      await choose(stage, 'common.edit');
      await dialogOf(stage).waitFor();
    },
  },
  { name: 'frame-session-menu', user: 'at work', open: sessionMenu },
  {
    name: 'frame-session-rename',
    user: 'at work',
    async open(stage) {
      await sessionMenu(stage);
      await choose(stage, 'action.rename');
      await dialogOf(stage).waitFor();
    },
  },
  {
    name: 'frame-session-delete',
    user: 'at work',
    async open(stage) {
      await sessionMenu(stage);
      await choose(stage, 'halden.deleteSession');
      await dialogOf(stage).waitFor();
    },
  },
  {
    name: 'frame-session-fork',
    user: 'at work',
    async open(stage) {
      await sessionMenu(stage);
      await choose(stage, 'session.fork');
      await dialogOf(stage).waitFor();
    },
  },
  {
    name: 'frame-search',
    user: 'at work',
    async open(stage) {
      await stage.button('halden.sessionSearch.title').click();
      // The search field may have either role, so both are accepted. The word typed is part of the
      // title awaited below: `interview` finds `Summarise customer interviews`.
      await dialogOf(stage)
        .getByRole('textbox')
        .or(dialogOf(stage).getByRole('combobox'))
        .first()
        .fill(stage.say('整理', 'interview'));
      await dialogOf(stage).getByText(stage.say('整理客户访谈纪要', 'Summarise customer interviews')).waitFor();
    },
  },
  {
    name: 'frame-search-nothing',
    user: 'at work',
    async open(stage) {
      await stage.button('halden.sessionSearch.title').click();
      await dialogOf(stage).getByRole('textbox').or(dialogOf(stage).getByRole('combobox')).first().fill('qwertz');
      await dialogOf(stage).getByText(stage.text('halden.sessionSearch.empty')).waitFor();
    },
  },
  {
    name: 'frame-config-recovery',
    user: 'at work',
    async open(stage) {
      await breakConfiguration(stage);
    },
  },
  {
    name: 'frame-service-failed',
    user: 'at work',
    async open(stage) {
      // Goes one step further than the view before: turning the recovery down leaves the service
      // in its error state.
      await breakConfiguration(stage);
      await dialogOf(stage)
        .getByRole('button', { name: stage.text('configRecovery.cancelAction') })
        .click();
      await stage.page.locator('[data-service-status="error"]').waitFor();
    },
  },
];

/** Starts the agent server with a configuration that it cannot read, and waits for the question. */
async function breakConfiguration({ home, page, program, afterwards, agent }: Stage): Promise<void> {
  // The text is kept as it was read, so the clean-up restores the file exactly instead of writing
  // it out anew from parsed data.
  const file = join(home.defaultWorkspace, '.zarn', 'zarn.jsonc');
  const intact = readFileSync(file, 'utf8');
  // Registered before anything is stopped or changed, so it is known even if a later step throws.
  // The file comes back first, because the reloaded page and the server must find a configuration
  // they can read.
  afterwards(async () => {
    writeFileSync(file, intact);
    await page.reload();
    await agent.ensureStarted();
  });
  // The server is stopped first, so that its next start is the one that meets the broken file.
  await program.request('halden:stop');
  // Despite its ending the file must be plain JSON here, since `JSON.parse` throws on comments.
  // The other settings stay, and `mcp` becomes a string where a map belongs.
  writeFileSync(file, JSON.stringify({ ...JSON.parse(intact), mcp: 'no map' }));
  await page.reload();
  await page.getByRole('dialog').waitFor();
}
