/*
 * Checks that sending a test event with analytics disabled adds no tracker element to the page and
 * leaves no device id in its storage.
 */
import { expect, it } from 'vitest';
import { userAtWork } from '../testing/work-window.ts';

it('loads no tracker and stores no device id in a build without an analytics service', async () => {
  const { page } = await userAtWork();
  await page.evaluate('sendTestEvent()');
  const state = `[analyticsConfig().enabled, document.getElementById('velmor-umami-tracker'), localStorage.getItem('velmor_analytics_device_id')]`;
  expect(await page.evaluate(state)).toEqual([false, null, null]);
});
