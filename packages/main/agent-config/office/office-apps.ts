import type { OfficeMcpName } from '@velmor/shared/mcp-entry';

/** The office apps by key. The key is also the name of the app's MCP entry, and begins the names of its files. */
export const officeApps = {
  fennor: 'Fennor',
  gravik: 'Gravik',
  hollet: 'Hollet',
  pimsey: 'Pimsey',
} as const satisfies Record<OfficeMcpName, string>;

export type OfficeApp = keyof typeof officeApps;

/** Whether an app is connected in all workspaces or in one. */
export type OfficeScope = 'global' | 'workspace';

/** One setup: which app, for which scope, and the signal that cancels it. */
export interface OfficeSetup {
  app: OfficeApp;
  scope: OfficeScope;
  signal: AbortSignal;
}

/** In the resources and, with the endpoint's address, in the agent's configuration folder. */
export const PLUGIN_FOLDER = 'velmor-office-plugin';

export const ROOT_OPTIONS = ['--automation-read-root', '--automation-write-root'] as const;

export function isOfficeApp(value: unknown): value is OfficeApp {
  return typeof value === 'string' && Object.hasOwn(officeApps, value);
}

/** Whether the app's MCP server may read and write only inside the workspace. */
export function isConfined(app: OfficeApp, scope: OfficeScope): boolean {
  return app !== 'gravik' || scope === 'workspace';
}

export function withTimeout(signal: AbortSignal, ms: number): AbortSignal {
  const limit = new AbortController();
  // Uses a timer, because a time-out signal that only `AbortSignal.any` refers to may be garbage-collected before it
  // fires.
  setTimeout(() => limit.abort(new DOMException('The operation timed out', 'TimeoutError')), ms).unref();
  return AbortSignal.any([signal, limit.signal]);
}
