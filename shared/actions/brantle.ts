import type { Request } from './action.ts';

/** An app of the agent platform. The console sends more fields. */
export interface PublishedApp {
  id: string;
  name: string;
  description?: string | null;
  mode: string;
  icon_type?: string | null;
  /** The emoji, when `icon_type` is "emoji". */
  icon?: string | null;
  icon_background?: string | null;
}

export interface BrantleActions {
  'brantle:listPublishedApps': Request<{ page?: number; limit?: number; ssoToken?: string }, { data?: PublishedApp[] }>;
  /** The data is null for an app that has no web address. */
  'brantle:getWebAppUrl': Request<{ appId: string; mode?: string; ssoToken?: string }, string>;
  /** For the pages' links to the console, since a page cannot read the host's settings. */
  'brantle:getConsoleOrigin': Request<undefined, string>;
}
