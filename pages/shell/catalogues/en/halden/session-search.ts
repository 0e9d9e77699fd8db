/*
 * Labels the search over conversation titles, its history and its results.
 */
import type { Translated } from '../../translated.ts';
import type { sessionSearch as zh } from '../../zh/halden/session-search.ts';

/**
 * incomplete puts the count after a colon, so it reads correctly for 1 as well as 5 without a
 * singular form.
 */
export const sessionSearch: Translated<typeof zh> = {
  title: 'Search conversations',
  placeholder: 'Search conversation titles…',
  history: 'Search history',
  clearHistory: 'Clear search history',
  loading: 'Searching workspaces…',
  incomplete: 'Workspaces that could not be searched: {{count}}',
  empty: 'No matching conversations',
  retry: 'Retry',
  openFailed: 'Unable to open this conversation',
};
