/*
 * Opens the remote console of the first project by way of its menu in the sidebar, once with the
 * details folded and once unfolded. Both views share `openConsole`, which turns the feature on if
 * need be and returns the dialog when it reports that it is ready.
 */
import type { Locator } from 'playwright-core';
import type { Stage } from './stage.ts';
import type { View } from './view.ts';

async function openProjectMenu(stage: Stage): Promise<Locator> {
  const { work, page, projects } = stage;
  const project = work.sidebar.locator(`[data-workspace-id="${projects[0]?.id}"]`);
  await project.getByRole('button').first().hover();
  await project.getByRole('button', { name: stage.text('halden.workspaceOptions') }).click();
  return page.getByRole('menu');
}

async function openConsole(stage: Stage): Promise<Locator> {
  const { page } = stage;
  const menu = await openProjectMenu(stage);
  const toggle = menu.getByRole('menuitemcheckbox');
  // Clicked only when off, since a click on an active toggle would turn it off.
  if ((await toggle.getAttribute('aria-checked')) === 'false') await toggle.click();
  // `and` demands both states of the same element: switched on, and no longer busy.
  await toggle.and(page.locator('[aria-checked="true"][aria-busy="false"]')).waitFor();
  await menu.getByRole('menuitem', { name: stage.text('halden.remoteConsole') }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByText(stage.text('halden.phoneConsole.ready')).waitFor();
  return dialog;
}

/** What a workspace shares with phones and other people. */
export const sharingViews: View[] = [
  {
    name: 'sharing-console',
    user: 'at work',
    async open(stage) {
      await openConsole(stage);
    },
  },
  {
    name: 'sharing-console-details',
    user: 'at work',
    async open(stage) {
      const dialog = await openConsole(stage);
      await dialog.getByRole('button', { expanded: false }).first().click();
      await dialog.getByRole('figure').waitFor();
    },
  },
];
