/*
 * Answers the page-editing actions that arrive over the action channel. Each handler finds the tab
 * that its parameters name, checks that the user may edit there, and passes the work to the
 * controller. Results and errors both go back as a reply with a code, so a failed edit does not
 * reject the handler. Picking and saving need a loaded page with a tab record, while changes to an
 * element also need an edit session that is already open under the tab's key.
 */
import type { PageView } from '@velmor/desktop-shell';
import type { ActionResult } from '@velmor/shared/action-message';
import type { BrowserEditActions, EditScope } from '@velmor/shared/actions/browser-edit';
import { EDIT_FAILURES, type EditEligibility } from '@velmor/shared/page-editing';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { trimmedText } from '../../core/base/json-texts.ts';
import type { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import { type EditModeController, type EditRequest, PAGE_NOT_READY } from './edit-mode-controller.ts';
import { type EditScopes, type EditTabContext, resolveBrowserTab, resolveEditPlace } from './edit-tab.ts';

const MAX_HINT_LENGTH = 120;
const DEFAULT_HINT = 'Click a page element to edit';
const UNAVAILABLE: EditEligibility = { editable: false, reason: 'unavailable' };

interface EditActionNeeds {
  scopes: EditScopes;
  controller: EditModeController;
  log: Pick<Logger, 'warn'>;
}

type Name = keyof BrowserEditActions;
/** Any parameter may be missing in what a page sends. */
type Params<Action extends Name> = Partial<BrowserEditActions[Action]['params']>;
type Data<Action extends Name> = NonNullable<BrowserEditActions[Action]['reply']['data']>;
/**
 * The tuples keep the condition from distributing over never, which would make the whole type
 * never. An action without reply data thus gets Promise<void>.
 */
type Answer<Action extends Name> = [Data<Action>] extends [never] ? Promise<void> : Promise<Data<Action> | null>;

export function registerEditActions(actions: ActionDispatcher, { scopes, controller, log }: EditActionNeeds): void {
  // Wraps an action in the common reply form. The call of run stands inside the try, so errors
  // that a check throws before any promise exists also become a reply with code -1.
  function serve<Action extends Name>(action: Action, run: (params: Params<Action>) => Answer<Action>): void {
    const handler = async (params?: Params<Action>): Promise<ActionResult> => {
      try {
        return { code: 0, data: (await run(params ?? {})) ?? null, msg: 'ok' };
      } catch (error) {
        log.warn(`[Bridge:browser] ${action.replace('browser:', '')} failed:`, error);
        // A failed eligibility check still carries a complete answer in its data, while other
        // actions give null.
        return { code: -1, data: action === 'browser:editEligibility' ? UNAVAILABLE : null, msg: messageOf(error) };
      }
    };
    // The signature has tied name, parameters and data together; the compiler cannot follow that for any name.
    actions.on(action, handler as never);
  }

  // Guards the actions that touch the page. Eligibility and cancelling resolve the tab without it,
  // so they also answer while the agent has control.
  function userTab(params: Partial<EditScope>): EditTabContext {
    const context = resolveBrowserTab(scopes, params);
    if (context.tab.agentControlled) throw new Error('The page is currently controlled by Agent');
    return context;
  }

  function requestOf(params: Partial<EditScope>): EditRequest {
    const { key, url, workspacePath, webContents, manager, tabId } = userTab(params);
    const tab = manager.recordOf(tabId);
    if (!webContents || !tab) throw new Error(PAGE_NOT_READY);
    return { key, url, workspacePath, webContents, tab };
  }

  // Gives the page for a change to one element. The session is looked up again at each call, so a
  // change that comes after its end fails.
  function editedPage(params: Partial<EditScope>): PageView {
    const { key, webContents } = userTab(params);
    if (!webContents || !controller.hasSession(key)) throw new Error(EDIT_FAILURES.sessionExpired);
    return webContents;
  }

  serve('browser:editEligibility', async (params): Promise<EditEligibility> => {
    const { tab, url, workspacePath, webContents } = resolveBrowserTab(scopes, params);
    if (tab.agentControlled) return { editable: false, reason: 'agent-controlled' };
    // A new tab is listed before its page exists. The panel asks again once the page has loaded.
    if (!webContents) return UNAVAILABLE;
    return controller.eligibility(url, workspacePath);
  });
  serve('browser:editPickElement', (params) => {
    // The cut comes before the fallback: a hint of 130 characters keeps its first 120, and one
    // that is empty after trimming gives the default.
    const hint = trimmedText(params.hint).slice(0, MAX_HINT_LENGTH) || DEFAULT_HINT;
    return controller.pickElement({ ...requestOf(params), hint });
  });
  serve('browser:editCancelPicker', async (params) => {
    const { key, manager, tabId } = resolveEditPlace(scopes, params);
    // A tab without a summary is not resolved any further. Its session can still be ended by the
    // key alone when exit is set.
    const webContents = manager.getTabSummary(tabId) && resolveBrowserTab(scopes, params).webContents;
    if (webContents) await controller.cancelPicker(key, webContents, Boolean(params.exit), Boolean(params.revert));
    else if (params.exit) controller.endSession(key);
  });
  serve('browser:editApplyStyle', ({ selector, property, value, ...scope }) =>
    controller.applyStyle(editedPage(scope), textOf(selector), property, textOf(value)),
  );
  serve('browser:editApplyText', ({ selector, value, ...scope }) =>
    controller.applyText(editedPage(scope), textOf(selector), textOf(value)),
  );
  serve('browser:editApplyLink', ({ selector, text, href, ...scope }) =>
    controller.applyLink(editedPage(scope), textOf(selector), textOf(text), textOf(href)),
  );
  serve('browser:editApplyImage', ({ selector, src, alt, ...scope }) =>
    controller.applyImage(editedPage(scope), textOf(selector), textOf(src), textOf(alt)),
  );
  serve('browser:editApplyOuterHtml', ({ selector, html, ...scope }) =>
    controller.applyOuterHtml(editedPage(scope), textOf(selector), textOf(html)),
  );
  serve('browser:editRemoveElement', ({ selector, ...scope }) =>
    controller.removeElement(editedPage(scope), textOf(selector)),
  );
  // Both saves take the same path and differ in the last argument alone: true for the explicit
  // save, false for the automatic one.
  serve('browser:editSaveHtml', (params) => controller.save(requestOf(params), true));
  serve('browser:editAutoSaveHtml', (params) => controller.save(requestOf(params), false));
  serve('browser:editFinishElement', (params) => controller.finishCurrentElement(editedPage(params)));
}

/**
 * Missing values become an empty text, as do null, false and 0; a number such as 5 becomes "5".
 */
function textOf(value: unknown): string {
  return String(value || '');
}
