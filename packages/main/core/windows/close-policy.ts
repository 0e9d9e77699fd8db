import type { Dialogs, MessageBoxOptions, Preventable, ShellWindow } from '@velmor/desktop-shell';
import type { CloseBehavior } from '@velmor/shared/actions/window';
import { sendToPage } from '../channel/page-addressing.ts';

/** The agent's work in one workspace folder, as far as leaving the program would touch it. */
export interface SessionActivity {
  readonly runningSessionIds: readonly string[];
  readonly pendingApprovalSessionIds: readonly string[];
}

export interface WorkCount {
  runningCount: number;
  /** Sessions that wait for the user's approval. */
  pendingCount: number;
}

export interface ActivitySummary extends WorkCount {
  hasBlockingActivity: boolean;
}

export function summarizeActivity(records: readonly SessionActivity[]): ActivitySummary {
  let runningCount = 0;
  let pendingCount = 0;
  for (const record of records) {
    runningCount += record.runningSessionIds.length;
    pendingCount += record.pendingApprovalSessionIds.length;
  }
  return summaryOf({ runningCount, pendingCount });
}

function summaryOf({ runningCount, pendingCount }: WorkCount): ActivitySummary {
  return { runningCount, pendingCount, hasBlockingActivity: runningCount + pendingCount > 0 };
}

/** Whether there is input that ends with the main window's page, such as a dictation. Takes a few seconds at most. */
export type InputSource = () => boolean | Promise<boolean>;

/** The web pages in the main window. They end when its own page is loaded anew. */
export interface WebPages {
  /** Whether an agent works in one of them. */
  holdAgentWork(): boolean;
}

export interface ClosePolicyNeeds {
  dialogs: Pick<Dialogs, 'showMessage'>;
  mainWindow(): ShellWindow | null;
  loadCloseBehavior(): CloseBehavior;
  isQuitting(): boolean;
  /** Leaves the program, without a further question. */
  quit(): void;
}

/** What the user is about to do, in the box that asks first. */
const LEAVING = {
  quit: { title: '退出Velmor', verb: '退出', confirm: '继续退出' },
  update: { title: '重启并更新Velmor', verb: '重启', confirm: '继续重启' },
  /** Only the agent server restarts. */
  newKeys: { title: '立即应用密钥', verb: '立即应用', confirm: '立即应用' },
};

type Question = 'hide' | 'leave' | 'discard';

/** Knows all work and all unsaved input that the end of the program would cut off, and asks before it happens. */
export class ClosePolicy {
  /**
   * Whether the user has already agreed that the program stays in the background while a request waits for approval.
   */
  private backgroundAccepted = false;
  private readonly openQuestions = new Set<Question>();
  /** Whether a form of the main window holds text that is stored nowhere. */
  private unsavedInput = false;
  private readonly sources: (() => WorkCount)[] = [];
  private readonly inputSources: InputSource[] = [];
  private readonly webPages: WebPages[] = [];

  constructor(private readonly needs: ClosePolicyNeeds) {}

  /** Each subsystem whose work ends with the program says how much of it is under way. */
  addActivitySource(source: () => WorkCount): void {
    this.sources.push(source);
  }

  addInputSource(source: InputSource): void {
    this.inputSources.push(source);
  }

  addWebPages(pages: WebPages): void {
    this.webPages.push(pages);
  }

  setUnsavedInput(unsaved: boolean): void {
    this.unsavedInput = unsaved;
  }

  /**
   * Called at every attempt to close the main window, which is only hidden while the program stays in the background.
   */
  handleMainWindowClose(event: Preventable, window: ShellWindow): void {
    if (this.needs.isQuitting()) return;
    event.preventDefault();

    const behavior = this.needs.loadCloseBehavior();
    const activity = this.summary();
    if (behavior === 'quit' || (behavior === 'auto' && !activity.hasBlockingActivity)) {
      this.afterUnsavedInput(() => this.quit());
    } else if (behavior === 'auto' && activity.pendingCount > 0 && !this.backgroundAccepted) {
      void this.askBeforeHiding(window, activity.pendingCount);
    } else {
      hide(window);
    }
  }

  /** For the user's own wish to quit, from the menu or the tray. */
  async quitWithConfirmation(): Promise<void> {
    if (this.needs.isQuitting()) return;
    if (await this.confirmLeaving('quit')) this.quit();
  }

  /** Asks only while work is under way. False also while the question is already open. */
  async confirmLeaving(by: 'quit' | 'update'): Promise<boolean> {
    if (this.openQuestions.has('leave')) return false;
    const activity = this.summary();
    if (activity.hasBlockingActivity && !(await this.askBeforeLeaving(activity, LEAVING[by]))) return false;
    return this.mayDiscardInput();
  }

  /** The same question before a restart of the agent server alone, which ends this work. */
  async confirmNewKeys(activity: ActivitySummary): Promise<boolean> {
    return !activity.hasBlockingActivity || this.askBeforeLeaving(activity, LEAVING.newKeys);
  }

  /** For what ends or reloads the main window's page: does it when no input would be lost, or the user agrees to that. */
  afterUnsavedInput(next: () => void): void {
    void this.mayDiscardInput().then((agreed) => agreed && next());
  }

  /** For a reload, which also ends the pages in which an agent works. To leave the program has a question of its own. */
  afterWorkInPages(next: () => void): void {
    if (this.webPages.some((pages) => pages.holdAgentWork())) {
      void this.askToDiscardInput().then((agreed) => agreed && next());
    } else this.afterUnsavedInput(next);
  }

  /**
   * Also for a web page that asks its user before it is left. False while the question is already open, and when the signal
   * closes it.
   */
  askToDiscardInput(signal?: AbortSignal): Promise<boolean> {
    return this.ask('discard', {
      kind: 'warning',
      title: '尚未保存',
      message: '打开的表单、网页或录音里可能有尚未保存的内容',
      detail: '继续后，这些内容不会保留。',
      // In the order of the window's own question about unsaved text, which opens in the same place.
      buttons: ['取消', '放弃并继续'],
      defaultButton: 0,
      cancelButton: 0,
      signal,
    });
  }

  private async mayDiscardInput(): Promise<boolean> {
    const answers = await Promise.all(this.inputSources.map((source) => source()));
    return !(this.unsavedInput || answers.includes(true)) || this.askToDiscardInput();
  }

  /** The user may have asked again while the pages were asked. A second quit would cut off the clean-up. */
  private quit(): void {
    if (!this.needs.isQuitting()) this.needs.quit();
  }

  private summary(): ActivitySummary {
    const counts = this.sources.map((source) => source());
    const total = (name: keyof WorkCount) => counts.reduce((sum, count) => sum + count[name], 0);
    return summaryOf({ runningCount: total('runningCount'), pendingCount: total('pendingCount') });
  }

  private async askBeforeHiding(window: ShellWindow, pendingCount: number): Promise<void> {
    const agreed = await this.ask('hide', {
      kind: 'information',
      title: '任务等待确认',
      message: `有 ${pendingCount} 个任务正在等待你的确认`,
      detail: '转入后台后任务不会中断，可重新打开Velmor继续处理。',
      buttons: ['转入后台', '取消'],
      defaultButton: 0,
      window,
    });
    if (!agreed || window.isDestroyed()) return;
    this.backgroundAccepted = true;
    hide(window);
  }

  private askBeforeLeaving(
    { runningCount, pendingCount }: ActivitySummary,
    { title, verb, confirm }: (typeof LEAVING)[keyof typeof LEAVING],
  ): Promise<boolean> {
    return this.ask('leave', {
      kind: 'warning',
      title,
      message: '仍有任务尚未结束',
      detail: `运行中 ${runningCount} 个，等待确认 ${pendingCount} 个。${verb}会中断这些任务。`,
      buttons: [confirm, '取消'],
      defaultButton: 1,
    });
  }

  /** Whether the user agrees with the button that does not cancel. False also while the question is already open. */
  private async ask(question: Question, box: MessageBoxOptions): Promise<boolean> {
    if (this.openQuestions.has(question)) return false;
    const window = this.needs.mainWindow();
    this.openQuestions.add(question);
    try {
      // A box that belongs to a hidden window would never be seen.
      const options = { cancelButton: 1, ...(window?.isVisible() && { window }), ...box };
      return (await this.needs.dialogs.showMessage(options)) !== options.cancelButton;
    } finally {
      this.openQuestions.delete(question);
    }
  }
}

/** The browser does not tell the page that its window is hidden. */
function hide(window: ShellWindow): void {
  window.hide();
  sendToPage(window.page, 'window:hidden', undefined);
}
