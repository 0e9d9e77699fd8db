import type { UntypedRequests } from './action.ts';

export type BoardActions = UntypedRequests<
  | 'board:create'
  | 'board:read'
  | 'board:write'
  | 'board:apply'
  | 'board:export'
  | 'board:importImage'
  | 'board:importExcalidraw'
  | 'board:createRecoveryCopy'
  | 'board:writeRecoverySnapshot'
>;
