/*
 * Gives the program of a scripted user the hub key of the local cloud. The key is read through the
 * cloud's test control, written to a file in the test home, and returned beside the user's other
 * parts.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { RunningCloud } from '../../../platform/cloud/testing/running-cloud.ts';
import { userWithScriptedModel } from '../../session/testing/scripted-user.ts';
import type { ProgramOptions } from '../../testing/running-program.ts';
import type { TestHome } from '../../testing/test-home.ts';

export const HUB_API = '/api/velmor/v1';

export async function giveHubKey(home: TestHome, cloud: RunningCloud): Promise<string> {
  const { apiKey } = await cloud.control<{ apiKey: string }>('GET', 'hub-key');
  // The file holds the bare key, with no line break after it.
  writeFileSync(join(home.makeFolder('.config', 'Velmor'), 'ostrel-api-key.txt'), apiKey);
  return apiKey;
}

/** A user with a scripted model, whose program has the key of the local cloud's hub. */
export async function userAtMarket(options?: Partial<ProgramOptions>) {
  const user = await userWithScriptedModel(options);
  const { cloud, home, page, work } = user;
  const apiKey = await giveHubKey(home, cloud);

  /** Opens the extensions page through the sidebar. */
  async function openTab(name: string): Promise<void> {
    await work.sidebar.getByRole('button', { name: '技能', exact: true }).click();
    // Searching only the header avoids buttons of the same name elsewhere in the main area.
    await page.getByRole('main').locator('header').getByRole('button', { name, exact: true }).click();
  }
  return { ...user, apiKey, openTab };
}
