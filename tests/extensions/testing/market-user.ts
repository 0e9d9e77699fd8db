import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { userWithScriptedModel } from '../../session/testing/scripted-user.ts';
import type { ProgramOptions } from '../../testing/running-program.ts';

export const HUB_API = '/api/velmor/v1';

/** A user with a scripted model whose program has the key of the local cloud's hub. */
export async function userAtMarket(options?: Partial<ProgramOptions>) {
  const user = await userWithScriptedModel(options);
  const { cloud, home, page, work } = user;
  const { apiKey } = await cloud.control<{ apiKey: string }>('GET', 'hub-key');
  writeFileSync(join(home.userData, 'ostrel-api-key.txt'), apiKey);

  /** Opens the extensions page through the sidebar. */
  async function openTab(name: string): Promise<void> {
    await work.sidebar.getByRole('button', { name: '技能', exact: true }).click();
    await page.getByRole('main').locator('header').getByRole('button', { name, exact: true }).click();
  }
  return { ...user, apiKey, openTab };
}
