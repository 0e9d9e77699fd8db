/*
 * Installs two presets through the running program, then ages one of them by hand and upgrades it
 * through the user interface. The create helper registers a workspace with both the program and
 * the agent, and returns what the agent then offers for it. The upgrade works on the files on
 * disk: the manifest is set back, one file is edited and one deleted before the program starts on
 * that folder and compares.
 */
import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { WorkspaceRecord } from '@velmor/shared/actions/workspace';
import { expect, it } from 'vitest';
import { readJson, readText, writeFiles } from '../../packages/main/agent-config/testing/test-host.ts';
import { userAtWork } from '../testing/work-window.ts';

const EDITED = 'agents/research.md';
const DELETED = 'skills/data-analysis/SKILL.md';
const REFUSE_BOOTSTRAP = `{
  const real = fetch;
  globalThis.fetch = (url, init) => String(url).endsWith('/bootstrap') ? Promise.reject(new Error('Refused')) : real(url, init);
}`;

it("installs a preset that the agent can use, and upgrades it without changing the user's edits", async () => {
  const { home, program, agent, work, page } = await userAtWork();
  expect((await program.fetch('app://workspace/list-presets')).data).toMatchObject({
    presets: ['science', 'design'].map((preset) => ({ preset, version: expect.any(String), deprecated: false })),
  });
  async function create(preset: string) {
    const path = home.makeFolder(preset);
    const { data } = await program.fetch<{ workspace: WorkspaceRecord }>('app://workspace/create', { path, preset });
    await agent.call('/workspaces/local', { folderPath: path, name: preset, preset });
    // The agents and the skills come from two routes. They are joined into one JSON text, so that
    // a quoted name can be searched for without caring which list holds it.
    const offered = await Promise.all(
      [`/w/${data.workspace.id}/zarn/agent`, `/workspace/${data.workspace.id}/skills`].map((route) =>
        agent.call(route),
      ),
    );
    return { ...data.workspace, offered: JSON.stringify(offered) };
  }
  // Every bootstrap turns preset workspaces into ordinary ones, so the page must not ask for it again.
  await page.evaluate(REFUSE_BOOTSTRAP);
  await home.registrationDone();
  const design = await create('design');
  const science = await create('science');
  for (const name of ['designer', 'design-review', 'html-prototype']) expect(design.offered).toContain(`"${name}"`);
  for (const name of ['research', 'data-analysis', 'literature-review']) expect(science.offered).toContain(`"${name}"`);
  const folder = join(science.path, '.zarn');
  expect(readJson(folder, 'zarn.jsonc')).toMatchObject({
    default_agent: 'research',
    instructions: ['velmor-app-instructions.md', 'preset-instructions.md'],
  });

  // Restore the folder to the state that an earlier version and its user left.
  const fingerprint = { ...readJson(folder, 'preset-manifest.json'), presetVersion: '0.9.0' };
  // Just the version in the manifest goes back. Its other fields still describe the files as
  // installed, so the edited agent differs from them and must end up under "preserved", while the
  // deleted skill ends up under "toAdd".
  writeFiles(folder, { 'preset-manifest.json': fingerprint, [EDITED]: 'Mine' });
  rmSync(join(folder, DELETED), { recursive: true });
  await program.request('halden:start', { workspacePath: science.path });
  await program.send('halden:presetUpgradeRetry', { workspaceId: science.id });
  expect(await program.hears('haldenPresetUpgradeAsk')).toMatchObject({ toAdd: [DELETED], preserved: [EDITED] });

  // The sidebar button opens the dialog, and the button of the same name in it starts the upgrade.
  await work.sidebar.getByRole('button', { name: '更新', exact: true }).click();
  await page.getByRole('dialog').getByRole('button', { name: '更新', exact: true }).click();
  expect(await program.hears('haldenPresetUpgradeResult')).toMatchObject({ status: 'success' });
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  expect([readText(folder, EDITED), existsSync(join(folder, DELETED))]).toEqual(['Mine', true]);
});
