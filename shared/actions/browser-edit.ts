import type { EditableStyleProperty, EditElementSelection, EditEligibility, EditSaveResult } from '../page-editing.ts';
import type { Request } from './action.ts';
import type { BrowserScope } from './browser.ts';

/** Names the tab of an edit action. `workspacePath` is required. */
export type EditScope = BrowserScope & { tabId: string };

type Edit<Params = unknown, Data = null> = Request<EditScope & Params, Data>;

/** Editing a workspace's HTML page in its tab. These fail with code -1. */
export interface BrowserEditActions {
  'browser:editEligibility': Edit<unknown, EditEligibility>;
  /** Waits for the user's next click in the page. Null when the picker is removed first. */
  'browser:editPickElement': Edit<{ hint?: string }, EditElementSelection>;
  'browser:editCancelPicker': Edit<{ exit?: boolean; revert?: boolean }>;
  'browser:editFinishElement': Edit;
  'browser:editApplyText': Edit<{ selector: string; value: string }>;
  'browser:editApplyStyle': Edit<{ selector: string; property: EditableStyleProperty; value: string }>;
  'browser:editApplyLink': Edit<{ selector: string; text: string; href: string }>;
  'browser:editApplyImage': Edit<{ selector: string; src: string; alt: string }>;
  'browser:editApplyOuterHtml': Edit<{ selector: string; html: string }>;
  'browser:editRemoveElement': Edit<{ selector: string }>;
  'browser:editSaveHtml': Edit<unknown, EditSaveResult>;
  'browser:editAutoSaveHtml': Edit<unknown, EditSaveResult>;
}
