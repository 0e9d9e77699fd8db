import type { UntypedRequests } from './action.ts';

export type BrowserEditActions = UntypedRequests<
  | 'browser:editEligibility'
  | 'browser:editPickElement'
  | 'browser:editCancelPicker'
  | 'browser:editFinishElement'
  | 'browser:editApplyText'
  | 'browser:editApplyStyle'
  | 'browser:editApplyLink'
  | 'browser:editApplyImage'
  | 'browser:editApplyOuterHtml'
  | 'browser:editRemoveElement'
  | 'browser:editSaveHtml'
  | 'browser:editAutoSaveHtml'
>;
