import type { RouteObject } from 'react-router';
import { lazyView } from '../shell/kit/lazy-view.tsx';

/** The markets of the chat mode. Each page is loaded when its route is first shown. */
export const extensionRoutes: RouteObject[] = [
  { path: '/mcpMarket', lazy: { Component: async () => (await import('./mcp/mcp-market-page.tsx')).McpMarketPage } },
  {
    path: '/agentMarket',
    Component: lazyView(async () => (await import('./agent-market/agent-market-page.tsx')).AgentMarketPage),
  },
];
