import type { Request } from './action.ts';

export interface BrantleActions {
  'brantle:listPublishedApps': Request<{ page?: number; limit?: number; ssoToken?: string }, unknown>;
  'brantle:getWebAppUrl': Request<{ appId: string; mode?: string; ssoToken?: string }, string>;
}
