/*
 * Walks a signed-in user through the agent market: a failed load, the retry, and two clicks that
 * leave the window. A recording browser takes the addresses that the program would open, so the
 * test can compare them.
 */
import { expect, test } from 'vitest';
import { SAMPLE_APPS } from '../../platform/cloud/console/sample-apps.ts';
import { recordingBrowser } from '../settings/testing/recording-browser.ts';
import { userAtWork } from '../testing/work-window.ts';

test('the agent market recovers from a failed load, and opens an app and the console in the browser', async () => {
  const browser = recordingBrowser();
  const { page, cloud, work } = await userAtWork(browser.options);
  await work.sidebar.getByText('对话模式').click();
  // The high count keeps the fault in place for repeated requests too, until the test deletes it.
  await cloud.control('POST', 'fault', { path: '/console/api/apps', status: 503, times: 1000 });
  await page.evaluate(`location.hash = '#/agentMarket'`);
  await page.getByText('获取应用列表失败').waitFor();
  await cloud.control('DELETE', 'fault');
  await page.getByRole('button', { name: '重试' }).click();

  // The page does not list skill-installer, so the expected count leaves it out.
  const shown = SAMPLE_APPS.filter(({ name }) => name !== 'skill-installer');
  await page.getByText(`共 ${shown.length} 个智能体`).waitFor();
  const workflow = shown.find(({ mode }) => mode === 'workflow');
  await page.getByRole('button', { name: workflow?.name }).click();
  expect(await browser.opened()).toBe(`${cloud.origin}/workflow/${workflow?.id}`);

  await page.getByRole('button', { name: '官网市场' }).click();
  // Without manual redirects, fetch would follow the answer and its location header would be lost.
  const signOn = await fetch(await browser.opened(), { redirect: 'manual' });
  expect(signOn.headers.get('location')).toBe('/explore/apps');
});
