import { EDIT_FAILURES, type EditableStyleProperty, type EditElementSelection } from '@velmor/shared/page-editing';
import { createStore } from 'zustand/vanilla';
import { showHudToast } from '../../../shell/base/hud-toast.ts';
import { i18n } from '../../../shell/base/translation.ts';
import { callHost, SILENT } from '../../../shell/host/page-bridge.ts';
import { holdsUnsentText } from '../browser/unsent-text.ts';
import type { PanelScope } from '../panel-scope.ts';

const AUTO_SAVE_INTERVAL_MS = 250;
/** No later save of the session can succeed after these, so the user may leave without one. */
const LASTING_FAILURES = {
  [EDIT_FAILURES.changedOutside]: 'halden.browser.editor.changedOutside',
  [EDIT_FAILURES.pageLeft]: 'halden.browser.editor.pageLeft',
  [EDIT_FAILURES.sessionExpired]: 'halden.browser.editor.sessionExpired',
  // Until the user undoes the change.
  [EDIT_FAILURES.cannotSerialize]: 'halden.browser.editor.cannotSerialize',
} as const;

interface EditView {
  isEditing: boolean;
  /** The element that the edit panel shows. */
  target: EditElementSelection | null;
  editError: string | null;
}

/** The part of the work panel's state that edit mode needs. */
export interface EditSurroundings {
  scope: PanelScope;
  browserVisible: boolean;
  activeTab: { id: string; url: string; isLoading: boolean; agentControlled: boolean; error?: string } | undefined;
  browserTabs: readonly { id: string; error?: string }[];
}

interface ExitOptions {
  /** Ends without a last save. */
  discard?: boolean;
  notifyMain?: boolean;
  /** The user has already been told why edit mode stays on. */
  explained?: boolean;
}

/** One stay in edit mode. Its requests go to the tab and scope in which it began, and its answers count only while it lasts. */
interface EditContext {
  tabId: string;
  url: string;
  scope: PanelScope;
  timer: ReturnType<typeof setInterval>;
  /** The end of the last style request. */
  queue: Promise<unknown>;
  pendingSave: Promise<boolean> | null;
  pickFailure: string | null;
  cannotSave: boolean;
  /** The toggle was pressed once although nothing can be saved. */
  exitRefused: boolean;
  /** Its page is no longer the one shown, or belongs to the agent. */
  isOver: boolean;
  announcedError: string | null;
}

const OFF: EditView = { isEditing: false, target: null, editError: null };

/** Drives the editing of a tab's page: keeps a pick waiting, sends style changes in order, and saves all the while. */
export class EditMode {
  readonly view = createStore<EditView>(() => OFF);
  private context: EditContext | null = null;
  /** The requests that end the last stay. They would end the next one too, if it began before them. */
  private leaving: Promise<unknown> = Promise.resolve();

  /** @param mayDiscard Asks the user whether the page may lose what they have typed. */
  constructor(
    private readonly onTabGone: () => void,
    private readonly mayDiscard: () => Promise<boolean>,
  ) {}

  start(tab: { id: string; url: string }, scope: PanelScope): void {
    if (this.context) return;
    const context: EditContext = {
      tabId: tab.id,
      url: tab.url,
      scope,
      timer: setInterval(() => void this.autoSaveEdits(context), AUTO_SAVE_INTERVAL_MS),
      queue: this.leaving,
      pendingSave: null,
      pickFailure: null,
      cannotSave: false,
      exitRefused: false,
      isOver: false,
      announcedError: null,
    };
    this.context = context;
    this.view.setState({ ...OFF, isEditing: true });
    void this.leaving.then(() => this.pickNextElement(context));
  }

  hideTarget(): void {
    this.view.setState({ target: null });
  }

  applyEditStyle(property: EditableStyleProperty, value: string): void {
    const { context } = this;
    const { target } = this.view.getState();
    if (!context || !target || target.kind === 'none') return;
    const { selector, kind, outerHtml } = target;
    this.view.setState({
      target: {
        ...target,
        style: { ...target.style, [property]: value },
        outerHtml: kind === 'container' ? patchOuterHtmlStyle(outerHtml, property, value) : outerHtml,
      },
      editError: null,
    });
    const params = { ...addressOf(context), selector, property, value };
    enqueueEditRequest(context, () => dataOf(callHost('browser:editApplyStyle', params, SILENT))).then(
      () => this.autoSaveEdits(context),
      (error) => this.handleEditFailure(context, error, i18n.t('halden.browser.editor.applyFailed')),
    );
  }

  /** False when edit mode stays on because the last save failed. */
  async exitEditMode({ discard = false, notifyMain = true, explained = false }: ExitOptions = {}): Promise<boolean> {
    const { context } = this;
    if (!context) return true;
    if (!discard && !(await this.saveAll(context, explained))) return this.context !== context;
    if (!this.endEditContext(context) || !notifyMain) return true;
    this.leaving = endInHost(context);
    await this.leaving;
    return true;
  }

  /** When saving is no longer possible, the first click says so and the second discards the edits. */
  async exitByToggle(): Promise<void> {
    const { context } = this;
    if (!context || (await this.exitEditMode({ discard: context.cannotSave && context.exitRefused }))) return;
    context.exitRefused = context.cannotSave;
  }

  /** False when the tab has to keep its page, whose edits are not saved or whose text is not sent. */
  async exitForCommand(action: string, tabId: string | null): Promise<boolean> {
    if (tabId === null) return true;
    const context = this.context?.tabId === tabId ? this.context : null;
    // A reload is the way out of a file that has changed outside.
    const discard = action === 'reload' && context?.cannotSave === true;
    // Only the browser knows whether a step of the history leaves the document, and then asks itself.
    const asksItself = action === 'goBack' || action === 'goForward';
    const asks = discard || !(context || asksItself);
    if (asks && (await holdsUnsentText({ tabId })) && !(await this.mayDiscard())) return false;
    return !context || this.exitEditMode({ discard });
  }

  /** Leaves edit mode when its tab, page or session is no longer the one shown. */
  follow({ scope, browserVisible, activeTab, browserTabs }: EditSurroundings): void {
    const { context } = this;
    if (!context) return;
    const tabIsShown = browserVisible && activeTab?.id === context.tabId;
    const isOver = !tabIsShown || activeTab.url !== context.url || activeTab.agentControlled;
    const tab = browserTabs.find(({ id }) => id === context.tabId);
    // After a crash or a failed load the edited document is gone, and no save can succeed.
    if (!isSameScope(scope, context.scope)) this.leaveSession(context);
    else if (tab?.error) void this.exitEditMode({ discard: true });
    else if (!tab) void this.exitEditMode({ discard: true, notifyMain: false });
    else if (isOver) void this.leavePage(context, tabIsShown);
    context.isOver = isOver;
  }

  dispose(): void {
    const { context } = this;
    if (!context || !this.endEditContext(context, false)) return;
    // Both at once, because a new panel may start to edit before the save has ended. The host runs them in this order.
    void context.queue.then(() => Promise.all([saveLastEdits(context), cancelPicker(context)]));
  }

  /** The view already shows another session, and cannot wait for the last save. */
  private leaveSession(context: EditContext): void {
    if (!this.endEditContext(context)) return;
    this.leaving = context.queue.then(() => saveLastEdits(context)).then(() => endInHost(context));
  }

  /** Runs at every change of the tabs until edit mode has ended. */
  private async leavePage(context: EditContext, tabIsShown: boolean): Promise<void> {
    const hasLeft = await this.exitEditMode({ explained: context.isOver });
    // No later save can succeed. What the user has typed stays in the page.
    if (!hasLeft && context.cannotSave && !tabIsShown) await this.exitEditMode({ discard: true });
  }

  private async pickNextElement(context: EditContext): Promise<void> {
    if (this.context !== context) return;
    this.view.setState({ editError: null });
    const params = { ...addressOf(context), hint: i18n.t('halden.browser.editor.pickHint') };
    try {
      const selection = await dataOf(callHost('browser:editPickElement', params, SILENT));
      // Without a selection the picker has been removed in the page.
      if (this.context !== context || !selection) return;
      this.view.setState({ target: selection.kind === 'none' ? null : selection });
      if (selection.notInFile) showHudToast(i18n.t('halden.browser.editor.notInFile'));
      if (selection.notCertain) showHudToast(i18n.t('halden.browser.editor.notCertain'));
      void this.pickNextElement(context);
    } catch (error) {
      context.pickFailure = reasonOf(error) || i18n.t('halden.browser.editor.pickFailed');
      this.handleEditFailure(context, error, context.pickFailure);
    }
  }

  /** A running save may have read the page before the last letters, so another save follows it. */
  private async saveAll(context: EditContext, explained: boolean): Promise<boolean> {
    await Promise.all([context.queue, context.pendingSave]);
    // A refused exit is explained even when the user has seen its reason before.
    if (!explained) context.announcedError = null;
    return this.autoSaveEdits(context);
  }

  private autoSaveEdits(context: EditContext): Promise<boolean> {
    if (this.context !== context) return Promise.resolve(false);
    context.pendingSave ??= this.save(context).finally(() => (context.pendingSave = null));
    return context.pendingSave;
  }

  private async save(context: EditContext): Promise<boolean> {
    try {
      await context.queue;
      await dataOf(callHost('browser:editAutoSaveHtml', addressOf(context), SILENT));
    } catch (error) {
      context.cannotSave = isLasting(reasonOf(error));
      // After a failed first pick there is no session, and the pick's reason says more than that.
      const cause = reasonOf(error) === EDIT_FAILURES.sessionExpired ? (context.pickFailure ?? error) : error;
      return this.handleEditFailure(context, cause, i18n.t('halden.browser.editor.saveFailed'));
    }
    Object.assign(context, { cannotSave: false, exitRefused: false, announcedError: null });
    if (this.context === context && this.view.getState().editError) this.view.setState({ editError: null });
    return true;
  }

  /** True when the tab has gone, which ends edit mode without a word. */
  private handleEditFailure(context: EditContext, error: unknown, fallback: string): boolean {
    const reason = reasonOf(error);
    const editError = isLasting(reason) ? i18n.t(LASTING_FAILURES[reason]) : reason || fallback;
    if (editError.toLowerCase().includes(EDIT_FAILURES.tabNotFound.toLowerCase())) {
      if (this.endEditContext(context)) this.onTabGone();
      return true;
    }
    if (this.context !== context) return false;
    if (editError !== this.view.getState().editError) this.view.setState({ editError });
    // Without a target, there is no edit panel that could show the message.
    if (!this.view.getState().target && editError !== context.announcedError) {
      context.announcedError = editError;
      showHudToast(editError);
    }
    return false;
  }

  /** `resetView` is false for a view that is being closed anyway. */
  private endEditContext(context: EditContext, resetView = true): boolean {
    if (this.context !== context) return false;
    clearInterval(context.timer);
    this.context = null;
    if (resetView) this.view.setState(OFF);
    return true;
  }
}

function enqueueEditRequest(context: EditContext, task: () => Promise<unknown>): Promise<unknown> {
  const request = context.queue.then(task);
  context.queue = Promise.allSettled([request]);
  return request;
}

/** The automatic saves before have already shown a failure that lasts. */
function saveLastEdits(context: EditContext): Promise<unknown> {
  return Promise.allSettled([callHost('browser:editAutoSaveHtml', addressOf(context), SILENT)]);
}

/** Edit mode is over whatever the page answers. */
async function endInHost(context: EditContext): Promise<void> {
  await Promise.allSettled([callHost('browser:editFinishElement', addressOf(context), SILENT)]);
  await cancelPicker(context);
}

function cancelPicker(context: EditContext): Promise<unknown> {
  return Promise.allSettled([callHost('browser:editCancelPicker', { ...addressOf(context), exit: true }, SILENT)]);
}

function addressOf({ scope, tabId }: EditContext) {
  return { ...scope, tabId };
}

async function dataOf<Data>(request: Promise<{ code: number; data: Data; msg: string }>): Promise<Data> {
  const { code, data, msg } = await request;
  if (code !== 0) throw new Error(msg);
  return data;
}

function isLasting(reason: string): reason is keyof typeof LASTING_FAILURES {
  return Object.hasOwn(LASTING_FAILURES, reason);
}

function reasonOf(error: unknown): string {
  return error instanceof Error ? error.message : typeof error === 'string' ? error : '';
}

function isSameScope(one: PanelScope, other: PanelScope): boolean {
  return (['workspacePath', 'workspaceId', 'sessionId'] as const).every((field) => one[field] === other[field]);
}

function patchOuterHtmlStyle(html: string, property: EditableStyleProperty, value: string): string {
  const template = document.createElement('template');
  template.innerHTML = html.trim();
  const [element, ...others] = template.content.children;
  if (!(element instanceof HTMLElement) || others.length > 0) return html;
  element.style.setProperty(
    property.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`),
    value,
  );
  return element.outerHTML;
}
