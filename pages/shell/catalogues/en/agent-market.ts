/*
 * Supplies the English texts under `agentMarket`. A count of 1 picks `count_one` and gives "1
 * agent total", while 0 picks `count` and gives "0 agents total". `openFailed` has no placeholder
 * and ends in a colon and a space, so a reason can only be appended to it.
 */
import type { Translated } from '../translated.ts';
import type { agentMarket as zh } from '../zh/agent-market.ts';

export const agentMarket: Translated<typeof zh> = {
  title: 'Agent Market',
  back: 'Back',
  officialMarket: 'Go to Brantle Official Market',
  officialText: 'Official Market',
  refresh: 'Refresh',
  loadFailed: 'Failed to load',
  noApps: 'No published agents',
  appNotOpen: 'This app has WebApp access disabled. Please contact the administrator.',
  openFailed: 'Failed to open app: ',
  fetchFailed: 'Failed to fetch app list',
  noDescription: 'No description',
  count: '{{count}} agents total',
  count_one: '{{count}} agent total',
  workflow: 'Workflow',
  chatflow: 'Chatflow',
  agent: 'Agent',
};
