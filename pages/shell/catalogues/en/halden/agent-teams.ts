/*
 * Supplies the English texts under `halden.agentTeams`, for finding an expert, connecting what it
 * requires and summoning it. `connectionHint` and `connectionPending` both point to an
 * authorization "below", so they are only right where they stand above those controls. No text
 * here takes a value.
 */
import type { Translated } from '../../translated.ts';
import type { agentTeams as zh } from '../../zh/halden/agent-teams.ts';

export const agentTeams: Translated<typeof zh> = {
  requiredConnections: 'Connections required by this expert',
  connectionHint:
    'Install the exact declared version or reuse a project connection. Complete any authorization below, then return and retry.',
  connectionReady: 'Connected. Return to summon',
  connectionPending: 'Configured. Check connection or authorization below',
  installExactConnection: 'Install this version',
  manageConnections: 'Manage MCP connections',
  loading: 'Loading experts…',
  empty: 'No experts available',
  search: 'Search experts',
  noResults: 'No matching results',
  loadFailed: 'Could not load experts',
  preparing: 'Preparing…',
  summon: 'Summon',
  loadMore: 'Load more',
  refresh: 'Refresh',
  sessionNameFallback: 'Expert',
  openMarket: 'Choose an assistant',
};
