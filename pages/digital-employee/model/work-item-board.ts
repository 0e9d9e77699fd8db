import type { ActionResult } from '@velmor/shared/action-message';
import type { CapabilityLearning } from '@velmor/shared/digital-employee/capability-learning';
import { NEEDS_CONSENT } from '@velmor/shared/digital-employee/project-config';
import type {
  WorkItem,
  WorkItemEdit,
  WorkItemEvent,
  WorkItemExecution,
  WorkItemRow,
} from '@velmor/shared/digital-employee/work-item';
import type { RefusalReason } from '@velmor/shared/refusal-reason';
import { createStore } from 'zustand/vanilla';
import { messageOf } from '../../shell/base/error-message.ts';
import { i18n, type MessageKey } from '../../shell/base/translation.ts';
import { digitalEmployeeClient as client } from './digital-employee-client.ts';
import { ListedWorkItems } from './listed-work-items.ts';
import { dataOf } from './reply-data.ts';

const POLL_INTERVAL_MS = 3000;

interface WorkItemHistory {
  /** In the order of time. */
  events: WorkItemEvent[];
  /** The latest first. */
  executions: WorkItemExecution[];
}

export interface WorkItemBoardView {
  /** All of the workspace, the newest first. Null until they could be read. */
  items: WorkItemRow[] | null;
  learnings: CapabilityLearning[];
  /** One action runs at a time. */
  busy: boolean;
  /** Why the last action failed. */
  actionError: string | null;
  /** Why the last refresh failed, in whole or in part. The next one that works takes it back. */
  refreshError: string | null;
  /** The item whose details are shown. It follows the list. */
  openItem: WorkItem | null;
  /** Of the open item; null until it is read. */
  history: WorkItemHistory | null;
  historyError: string | null;
}

/** How a finished item starts again. */
export interface Reopening {
  reason: string;
  branchMode: 'new' | 'reuse';
  sourceBranch: string;
  targetBranch: string;
}

interface ActionSteps<Data> {
  /** Shown when the host refuses without a reason. */
  failure?: MessageKey;
  /** Runs before the list is read again. */
  done?(data: Data): void;
  ask?: Ask | undefined;
}

/** Gets the host's question when the user first has to allow something. */
type Ask = (question: RefusalReason) => void;

type Answer<Data> = ActionResult<Data> | ActionResult<null>;

/** The work items of one workspace. Reads them every few seconds, and runs the user's actions on them. */
export class WorkItemBoard {
  readonly view = createStore<WorkItemBoardView>(() => ({
    items: null,
    learnings: [],
    busy: false,
    actionError: null,
    refreshError: null,
    openItem: null,
    history: null,
    historyError: null,
  }));

  private started = false;
  private stopRefreshing = () => {};
  private stopHistory = () => {};
  private latestRefresh = 0;
  /** Opens as soon as it is read, which a new item may not be in the first list. */
  private awaitedItemId: string | null = null;

  private readonly listed: ListedWorkItems;

  constructor(readonly workspaceId: string) {
    this.listed = new ListedWorkItems(workspaceId);
  }

  start(): void {
    this.started = true;
    this.stopRefreshing = repeat(() => this.refreshBoard());
  }

  /** Answers that arrive afterwards change nothing. */
  stop(): void {
    this.started = false;
    this.stopRefreshing();
    this.stopHistory();
  }

  /** Shows an item once it is read, also one that the list does not hold yet. Null forgets the one that was awaited. */
  openItem(id: string | null): void {
    this.awaitedItemId = id;
    if (id !== null && this.started) void this.refreshBoard();
  }

  dismissError(): void {
    this.view.setState({ actionError: null });
  }

  closeItem(): void {
    this.stopHistory();
    this.view.setState({ openItem: null, history: null, actionError: null, refreshError: null, historyError: null });
  }

  /** Opens the item that a learning came from, also when it has left the list. */
  async openSourceOf({ sourceWorkItemId }: CapabilityLearning): Promise<void> {
    const listed = this.view.getState().items?.find(({ id }) => id === sourceWorkItemId);
    if (listed) return this.openItem(listed.id);
    let failure: string | undefined;
    try {
      const { code, data, msg } = await client.getWorkItem(sourceWorkItemId, this.workspaceId);
      if (!this.started) return;
      if (code === 0 && data?.item) return this.show(data.item);
      failure = code === 0 ? '' : msg;
    } catch (error) {
      failure = messageOf(error);
    }
    this.view.setState({ actionError: failure || i18n.t('halden.digitalEmployeeRelease.loadFailed') });
  }

  /** @param allowed The reason of a refusal, to which the user has said yes. */
  execute(id: string, ask?: Ask, allowed?: RefusalReason): Promise<boolean> {
    const send = () => client.startWorkItem(id, this.workspaceId, allowed);
    return this.act(send, { failure: 'halden.digitalEmployeeText.text052', ask });
  }

  /** The parameters are those of `execute`. */
  continue(id: string, ask?: Ask, allowed?: RefusalReason): Promise<boolean> {
    return this.act(() => client.continueWorkItem(id, this.workspaceId, allowed), { ask });
  }

  retryDelivery(id: string): Promise<boolean> {
    return this.act(() => client.retryMergeRequest(id, this.workspaceId));
  }

  setStatus(id: string, status: 'READY' | 'CANCELLED'): Promise<boolean> {
    return this.act(() => client.setStatus(id, this.workspaceId, status), { done: this.showChanged });
  }

  acceptDelivery(id: string): Promise<boolean> {
    return this.act(() => client.acceptDelivery(this.workspaceId, id), { done: this.showChanged });
  }

  /** The files that are lost with an item's worktree. Null when they cannot be read; the view then says why. */
  async readOnlyCopies(id: string): Promise<string[] | null> {
    try {
      return dataOf(await client.listOnlyCopies(id, this.workspaceId)).files;
    } catch (error) {
      this.view.setState({ actionError: messageOf(error) || i18n.t('halden.digitalEmployeeRelease.failed') });
      return null;
    }
  }

  cleanWorktree(id: string): Promise<boolean> {
    return this.act(() => client.cleanupWorktree(id, this.workspaceId));
  }

  openFeedbackLog(id: string): Promise<boolean> {
    return this.act(() => client.openFeedbackLog(id, this.workspaceId), {
      failure: 'halden.digitalEmployeeText.text058',
    });
  }

  edit(id: string, edit: WorkItemEdit): Promise<boolean> {
    return this.act(() => client.updateWorkItem(id, this.workspaceId, edit), {
      failure: 'halden.digitalEmployeeText.text053',
      done: this.showChanged,
    });
  }

  /** The item leaves the list. The host keeps its record. */
  delete(id: string): Promise<boolean> {
    return this.act(() => client.deleteWorkItem(id, this.workspaceId), {
      done: () => {
        if (this.view.getState().openItem?.id === id) this.closeItem();
      },
    });
  }

  /** Resolves to null when they cannot be read; the view then says why. */
  async readBranches(id: string): Promise<{ branches: string[]; defaultBranch: string } | null> {
    try {
      return dataOf(await client.listTargetBranches(id, this.workspaceId));
    } catch (error) {
      this.view.setState({ actionError: messageOf(error) || i18n.t('halden.digitalEmployeeText.text054') });
      return null;
    }
  }

  /**
   * Resolves to the id of the new session, or to null when it failed or the user has left the board. The last two parameters
   * are those of `execute`.
   */
  async reopen(id: string, how: Reopening, ask?: Ask, allowed?: RefusalReason): Promise<string | null> {
    const { reason, sourceBranch, targetBranch, branchMode } = how;
    const branches = [sourceBranch, targetBranch, branchMode] as const;
    let sessionId: string | null = null;
    await this.act(() => client.reopenWorkItem(id, this.workspaceId, reason, ...branches, allowed), {
      failure: 'halden.digitalEmployeeText.text055',
      done: ({ session }) => (sessionId = session.id),
      ask,
    });
    return this.started ? sessionId : null;
  }

  reviewLearning(id: string, decision: 'approved' | 'rejected'): Promise<boolean> {
    return this.act(() => client.reviewCapabilityLearning(this.workspaceId, id, decision), {
      failure: 'halden.digitalEmployeeLearning.failed',
    });
  }

  reviseLearning(id: string, content: string): Promise<boolean> {
    return this.act(() => client.reviseCapabilityLearning(this.workspaceId, id, content));
  }

  async refreshBoard(): Promise<void> {
    const thisRefresh = ++this.latestRefresh;
    const openId = this.awaitedItemId ?? this.view.getState().openItem?.id;
    const [items, learnings] = await Promise.allSettled([
      this.listed.read(openId),
      client.listCapabilityLearnings(this.workspaceId),
    ]);
    if (!this.started || thisRefresh !== this.latestRefresh) return;

    const { items: listed, openItem: read } = readDataOf(items) ?? {};
    const learned = readDataOf(learnings)?.items;
    let refreshError = listed ? null : reasonOf(items);
    if (!learned) refreshError = i18n.t('halden.digitalEmployeeRelease.learningLoadFailed');
    this.view.setState((before) => ({
      items: listed ?? before.items,
      learnings: keepIfSame(before.learnings, learned ?? before.learnings),
      refreshError,
      openItem: read && read.id === before.openItem?.id ? keepIfSame(before.openItem, read) : before.openItem,
    }));
    if (read && read.id === this.awaitedItemId) this.show(read);
  }

  /**
   * Runs one action and reads everything again, also after a refusal: the host may have recorded why. Resolves to whether
   * it worked; if not, the view says why, unless the user is asked for consent.
   */
  private async act<Data>(send: () => Promise<Answer<Data>>, steps: ActionSteps<Data> = {}): Promise<boolean> {
    const { failure = 'halden.digitalEmployeeRelease.failed', done, ask } = steps;
    this.view.setState({ busy: true, actionError: null });
    let actionError: string | null = null;
    let hasWorked = false;
    try {
      const { code, data, msg, reason } = await send();
      if (code === NEEDS_CONSENT && reason && ask) ask(reason);
      else if (code !== 0) actionError = msg || i18n.t(failure);
      else {
        if (data) done?.(data);
        hasWorked = true;
      }
    } catch (error) {
      actionError = messageOf(error) || i18n.t('halden.digitalEmployeeRelease.failed');
    }
    this.view.setState({ actionError });
    const { openItem } = this.view.getState();
    await Promise.all([this.refreshBoard(), openItem && this.readHistory(openItem.id)]);
    this.view.setState({ busy: false });
    return hasWorked;
  }

  private readonly showChanged = ({ item }: { item: WorkItem }) => {
    if (this.view.getState().openItem?.id === item.id) this.view.setState({ openItem: item });
  };

  private async readHistory(id: string): Promise<void> {
    const [events, executions] = await Promise.allSettled([
      client.listEvents(id, this.workspaceId),
      client.listExecutions(id, this.workspaceId),
    ]);
    if (!this.started || this.view.getState().openItem?.id !== id) return;

    const [read, runs] = [readDataOf(events)?.items, readDataOf(executions)?.items];
    if (read && runs) this.view.setState({ history: { events: read, executions: runs }, historyError: null });
    else this.view.setState({ historyError: reasonOf(read ? executions : events) });
  }

  private show(item: WorkItem): void {
    this.awaitedItemId = null;
    this.stopHistory();
    this.view.setState({ openItem: item, history: null, historyError: null });
    this.stopHistory = repeat(() => this.readHistory(item.id));
  }
}

/** The data of a read; null when it failed. */
function readDataOf<Data>(answer: PromiseSettledResult<Answer<Data>>): Data | null {
  return answer.status === 'fulfilled' && answer.value.code === 0 ? answer.value.data : null;
}

/** Why a read brought nothing. */
function reasonOf(answer: PromiseSettledResult<Answer<unknown>>): string {
  return (answer.status === 'fulfilled' && answer.value.msg) || i18n.t('halden.digitalEmployeeRelease.loadFailed');
}

/** Most reads bring nothing new, and a list that stays the same object is not drawn again. */
function keepIfSame<Value>(previous: Value, next: Value): Value {
  return JSON.stringify(previous) === JSON.stringify(next) ? previous : next;
}

/** Runs a task now and every few seconds, but never twice at once. Returns the function that stops it. */
function repeat(task: () => Promise<void>): () => void {
  let running = false;
  const run = async () => {
    if (running) return;
    running = true;
    await task();
    running = false;
  };
  void run();
  const timer = setInterval(() => void run(), POLL_INTERVAL_MS);
  return () => clearInterval(timer);
}
