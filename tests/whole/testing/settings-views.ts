/*
 * Lists the states of the settings dialogs that can be shown, each as a view whose `open` brings
 * the window there and returns once the awaited content is visible. Most views go through
 * `openSettings`, which sends the page an event and waits for the panel; `tabView` covers tabs
 * that need no further clicks. Data that a view needs is prepared before the dialog opens. Changes
 * made through the program or on disk are mostly paired with a step in `stage.afterwards`, which
 * `Stage.leave` runs later, the newest first.
 */
import { rmSync } from 'node:fs';
import type { Locator } from 'playwright-core';
import { SettingsWindow } from '../../testing/settings-window.ts';
import { openRoute } from './page-routes.ts';
import type { Stage } from './stage.ts';
import type { View } from './view.ts';

/** Opens the account settings, or those of the workspace, on a tab. */
async function openSettings({ page }: Stage, tab: string, ofWorkspace = false): Promise<SettingsWindow> {
  // The two dialogs listen to different events. The tab name is pasted into the script between
  // single quotes, so it must not contain a quote itself.
  const event = ofWorkspace ? 'halden:openSettings' : 'velmor:open-system-settings';
  await page.evaluate(`dispatchEvent(new CustomEvent('${event}', { detail: { tab: '${tab}' } }))`);
  const settings = new SettingsWindow(page);
  await settings.panel.waitFor();
  return settings;
}

/** A tab with all that it loads. */
function tabView(
  name: string,
  tab: string,
  ofWorkspace = false,
  shows?: (panel: Locator, stage: Stage) => Locator,
): View {
  return {
    name,
    user: 'at work',
    async open(stage) {
      const { panel } = await openSettings(stage, tab, ofWorkspace);
      // Without `shows`, or for a panel alone, the panel itself is awaited. `first()` is needed
      // because Playwright refuses to wait on a locator that matches several elements, such as a
      // list of items.
      await (shows?.(panel, stage) ?? panel).first().waitFor();
      // Comes after the wait for the content: a wait for `detached` succeeds at once when there is
      // no spinner, so on its own it could pass before loading has begun.
      await panel.locator('[role="status"] svg, .animate-spin').first().waitFor({ state: 'detached' });
    },
  };
}

/** It has the button that asks for a key. */
export async function addProviderWithoutKey({ program, model, afterwards }: Stage): Promise<void> {
  // Points at the scripted model's server and carries no key, which is the state the view needs.
  const config = { baseUrl: model.url, enabled: true, models: ['small'] };
  await program.request('work:setOllamaConfig', { config });
  // Sends the same settings with `enabled` turned off, as the later property overrides the spread
  // one. It is registered only after the first request has succeeded.
  afterwards(() => program.request('work:setOllamaConfig', { config: { ...config, enabled: false } }));
}

async function openModels(stage: Stage): Promise<SettingsWindow> {
  const settings = await openSettings(stage, 'developer');
  // The panel can be visible before its providers are listed, so callers get it only once this
  // region is there.
  await settings.panel.getByRole('region', { name: 'Plexa' }).waitFor();
  return settings;
}

async function openData(stage: Stage): Promise<Locator> {
  const { panel } = await openSettings(stage, 'system');
  await stage.button('data.manage', panel).click();
  const dialog = stage.page.getByRole('dialog', { name: stage.text('data.title') });
  // The button inside the dialog is awaited, so callers can click in it straight away.
  await stage.button('data.clearCache', dialog).waitFor();
  return dialog;
}

/** Both settings dialogs with all their tabs, and what opens from them. */
export const settingsViews: View[] = [
  tabView('settings-account', 'general'),
  tabView('settings-system', 'system'),
  tabView('settings-about', 'support'),
  tabView('settings-feedback', 'account'),
  {
    name: 'settings-popover',
    user: 'at work',
    async open(stage) {
      // Clicks the entry itself instead of sending the event, because this view stops at the
      // popover and never opens the dialog.
      await new SettingsWindow(stage.page).entry.click();
      await stage.page.getByText(stage.text('user.balance')).waitFor();
    },
  },
  {
    name: 'settings-profile',
    user: 'at work',
    async open(stage) {
      const { panel } = await openSettings(stage, 'general');
      await stage.button('common.edit', panel).click();
      await stage.page.getByRole('dialog', { name: stage.text('user.profileTitle') }).waitFor();
    },
  },
  {
    name: 'settings-models',
    user: 'at work',
    async open(stage) {
      await openModels(stage);
    },
  },
  {
    name: 'settings-models-end',
    user: 'at work',
    async open(stage) {
      const { panel } = await openModels(stage);
      // The last switch stands for the end of the list; scrolling to it brings the lower part of
      // the panel into the picture.
      await panel.getByRole('switch').last().scrollIntoViewIfNeeded();
    },
  },
  {
    name: 'settings-model-key',
    user: 'at work',
    async open(stage) {
      // Must come before the dialog opens, so that the provider without a key is listed and offers
      // its button.
      await addProviderWithoutKey(stage);
      const { panel } = await openModels(stage);
      await stage.button('providerAuth.configure', panel).click();
      await stage.page.getByPlaceholder('sk-...').waitFor();
    },
  },
  {
    name: 'settings-model-key-delete',
    user: 'at work',
    async open(stage) {
      const { panel, confirmation } = await openModels(stage);
      await stage.button('common.delete', panel).click();
      // The question is only awaited and not answered, so nothing is deleted. The next view closes
      // it or reloads the page.
      await confirmation.waitFor();
    },
  },
  {
    name: 'settings-key-create',
    user: 'at work',
    async open(stage) {
      const { panel } = await openModels(stage);
      await stage.button('apiKeys.createKey', panel).click();
      await stage.page.getByPlaceholder(stage.text('apiKeys.keyNamePlaceholder')).waitFor();
    },
  },
  {
    name: 'settings-key-created',
    user: 'at work',
    async open(stage) {
      const { panel } = await openModels(stage);
      await stage.button('apiKeys.createKey', panel).click();
      await stage.page.getByPlaceholder(stage.text('apiKeys.keyNamePlaceholder')).fill('laptop');
      await stage.page.keyboard.press('Enter');
      // Searched in the whole page and not in `panel`, as `button` does when it gets no second
      // argument.
      await stage.button('apiKeys.saveAsConfig').waitFor();
    },
  },
  {
    name: 'settings-data',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      await openData(stage);
    },
  },
  {
    name: 'settings-data-clear',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      // The question opens as a further dialog, so `last()` picks it and not the data dialog
      // beneath. The view stops at its cancel button, and the cache is not cleared.
      await stage.button('data.clearCache', await openData(stage)).click();
      await stage.button('common.cancel', stage.page.getByRole('dialog').last()).waitFor();
    },
  },
  {
    name: 'settings-data-reset',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      // Stops at the question as well. Confirming it would end the program that the following
      // views still use.
      await stage.button('data.fullResetAndExit', await openData(stage)).click();
      await stage.button('common.cancel', stage.page.getByRole('dialog').last()).waitFor();
    },
  },
  tabView('settings-project-mcp', 'mcp', true, (panel) => panel.getByRole('listitem')),
  tabView('settings-project-skills', 'skills', true),
  tabView('settings-project-agents-empty', 'agents', true, (panel, stage) =>
    panel.getByText(stage.text('halden.agents.quickCreate')),
  ),
  {
    name: 'settings-project-agents',
    user: 'at work',
    async open(stage) {
      const { say } = stage;
      // The third agent has an empty description, so the list also shows an entry without one.
      for (const [name, mode, description] of [
        ['auditor', 'subagent', say('核对报告里的每个数字', 'Checks every figure of a report')],
        ['editor', 'primary', say('把草稿改成给管理层看的短文', 'Turns a draft into a short text for the management')],
        ['collector', 'subagent', ''],
      ]) {
        const file = stage.write(
          `.zarn/agents/${name}.md`,
          `---\nmode: ${mode}\ndescription: ${description}\n---\nWork.\n`,
        );
        // Each file gets its own removal, so that the view of the empty agents tab finds none
        // whichever order the views run in. `rmSync` throws if the file is already gone.
        stage.afterwards(() => rmSync(file));
      }
      // Opened after the files are written, so that the tab finds them when it loads.
      const { panel } = await openSettings(stage, 'agents', true);
      await panel.getByText('auditor').waitFor();
    },
  },
  { ...tabView('settings-project-config', 'config', true, (panel) => panel.getByRole('textbox')), chineseFile: true },
  {
    name: 'settings-project-config-invalid',
    user: 'at work',
    async open(stage) {
      const { panel } = await openSettings(stage, 'config', true);
      // The comma right after the inner brace makes this invalid JSON. The text is typed but not
      // saved, so the file keeps its content and needs no undoing.
      await panel.getByRole('textbox').fill('{ "mcp": {,');
      await panel.getByText(stage.text('halden.config.unsaved')).waitFor();
    },
  },
  tabView('settings-project-about', 'settings', true, (panel) => panel.getByText('Uptime')),
  {
    name: 'settings-project-about-failed',
    user: 'at work',
    async open(stage) {
      // Set before the dialog opens, so that its first request for the status already fails.
      // `Stage` drops all routes before it opens the next view, so nothing is registered to undo
      // this.
      await stage.page.route('**/status', (route) => route.abort());
      const { panel } = await openSettings(stage, 'settings', true);
      await panel.getByRole('alert').waitFor();
    },
  },
  tabView('settings-packaging-empty', 'packaging', true, (panel, stage) =>
    panel.getByText(stage.text('halden.digitalEmployeeText.text163')),
  ),
  {
    name: 'settings-packaging-edit',
    user: 'at work',
    async open(stage) {
      const { panel } = await openSettings(stage, 'packaging', true);
      await stage.button('halden.digitalEmployeeText.text165', panel).click();
      await stage.page.getByRole('dialog', { name: stage.text('halden.digitalEmployeeText.text181') }).waitFor();
    },
  },
  {
    name: 'settings-packaging-done',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      const workspaceId = stage.projects[0]?.id ?? '';
      const command = 'echo compiling; mkdir -p dist; echo built > dist/site.txt; echo packed';
      const schemes = [
        { id: 'site', name: stage.say('测试环境构建', 'Test build'), command, artifactPatterns: ['dist/**'] },
        {
          id: 'release',
          name: stage.say('正式发布', 'Release'),
          command: 'pnpm release',
          artifactPatterns: ['release/**'],
        },
      ];
      await stage.program.request('digitalEmployee:savePackageSchemes', { workspaceId, schemes });
      // Saves an empty list, so that the view of the empty packaging tab does not meet these
      // schemes.
      stage.afterwards(() => stage.program.request('digitalEmployee:savePackageSchemes', { workspaceId, schemes: [] }));
      const { panel } = await openSettings(stage, 'packaging', true);
      await stage.button('halden.digitalEmployeeText.text171', panel).click();
      // `packed` is the last word of the output, so the picture is taken with the log complete.
      // The file name is awaited separately, as the artifacts can appear later than the log.
      await panel.locator('pre').getByText('packed').waitFor();
      await panel.getByText('site.txt').first().waitFor();
    },
  },
  {
    name: 'settings-open-platform',
    user: 'at work',
    async open(stage) {
      await openRoute(stage, '/open');
      await stage.button('apiKeys.createKey').waitFor();
    },
  },
];
