/*
 * Holds the page's copy of the work tasks in one zustand store: the list, the open task, the
 * request that waits for an answer, and the workspaces. The operations call `workTaskApi` and
 * write the result or the failure text into the state, while the handlers apply a change that they
 * are given, without a request. Handlers that alter a task go through `changeTask` and `setTasks`,
 * which look up `currentTask` again by `currentTaskId`, so the list and the open task share one
 * object. Loading a list and opening a task each have a running number by which a late answer is
 * recognised.
 */
import type {
  WorkTask,
  WorkTaskAnswer,
  WorkTaskMessage,
  WorkTaskPermission,
  WorkTaskQuestion,
  WorkTaskStatus,
  WorkTaskWorkspace,
} from '@velmor/shared/actions/work-task';
import { createStore } from 'zustand/vanilla';
import { messageOf } from '../../shell/base/error-message.ts';
import { i18n } from '../../shell/base/translation.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { workTaskApi } from './task-api.ts';

/**
 * `loadTasks` asks for one page of this size and for no further one. An older task can still enter
 * the list through `loadTaskById`, until the next load replaces the list.
 */
const LISTED_TASKS = 100;

interface WorkTaskState {
  tasks: WorkTask[];
  /** The task that is shown: the one in `tasks` with the id `currentTaskId`. */
  currentTask: WorkTask | null;
  /**
   * `sendFollowUp` and `cancelTask` go by this id, not by `currentTask`.
   */
  currentTaskId: string | null;
  /** True during a request that starts a task, sends a message, or loads a list or a task. */
  isLoading: boolean;
  /** The message of the last failure. */
  error: string | null;
  /**
   * One slot for all tasks: a newer request replaces the older one. Views must compare its
   * `taskId` before they show it.
   */
  pendingPermission: WorkTaskPermission | null;
  pendingQuestion: WorkTaskQuestion | null;
  workspaces: WorkTaskWorkspace[];
  /** The workspace whose tasks are listed; null for all. */
  activeWorkspaceId: string | null;
}

/** No operation rejects. A failure is stored in `error` or logged. */
interface WorkTaskOperations {
  /**
   * Resolves to null after a failure, with the reason in `error`.
   */
  startTask(prompt: string): Promise<WorkTask | null>;
  sendFollowUp(message: string): Promise<void>;
  cancelTask(): Promise<void>;
  loadTasks(): Promise<void>;
  loadTaskById(id: string): Promise<void>;
  deleteTask(id: string): Promise<void>;
  setCurrentTask(task: WorkTask | null): void;
  /** Both resolve to whether the host has accepted the answer. */
  respondToPermission(granted: boolean, remember: boolean): Promise<boolean>;
  respondToQuestion(answer: WorkTaskAnswer): Promise<boolean>;
  loadWorkspaces(): Promise<void>;
  setActiveWorkspace(id: string | null): Promise<void>;
  reset(): void;

  handleTaskCreated(task: WorkTask): void;
  handleTaskUpdated(taskId: string, updates: Partial<WorkTask>): void;
  handleTaskDeleted(taskId: string): void;
  handleMessageAdded(taskId: string, message: WorkTaskMessage): void;
  handleMessagesAdded(taskId: string, messages: WorkTaskMessage[]): void;
  handleMessageUpdated(
    taskId: string,
    messageId: string,
    content: string,
    thinkContent?: string,
    isError?: boolean,
  ): void;
  handlePermissionRequested(request: WorkTaskPermission | null): void;
  handleQuestionRequested(question: WorkTaskQuestion | null): void;
  handleProgressUpdated(taskId: string, progress: unknown): void;
  updateTaskStatus(taskId: string, status: WorkTaskStatus): void;
  addMessage(taskId: string, message: WorkTaskMessage): void;
}

const NOTHING_OPEN = { currentTask: null, currentTaskId: null };

/** The state of the task pages. It lives as long as the page, and all of it comes from the host. */
export const workTaskStore = createStore<WorkTaskState & WorkTaskOperations>((set, get) => {
  // Each change made through here also renews `currentTask`, since an edited task is a new object
  // and the old one would keep outdated messages. If the open id is no longer in the list,
  // `currentTask` becomes null.
  const setTasks = (change: (tasks: WorkTask[]) => WorkTask[]) =>
    set(({ tasks: before, currentTaskId }) => {
      const tasks = change(before);
      return { tasks, currentTask: tasks.find(({ id }) => id === currentTaskId) ?? null };
    });
  /** `change` returns the same object when nothing changes. */
  const changeTask = (taskId: string, change: (task: WorkTask) => WorkTask) =>
    setTasks((tasks) =>
      tasks.map((task) => {
        const changed = task.id === taskId ? change(task) : task;
        // Compares by identity, so a change that returns its argument leaves `updatedAt` alone.
        // Events that repeat known messages therefore do not make a task look newer. The local
        // time wins over an `updatedAt` inside the change.
        return changed === task ? task : { ...changed, updatedAt: Date.now() };
      }),
    );
  // Kept outside the state, because no view needs them and a new number should not notify
  // subscribers.
  let latestLoad = 0;
  let latestOpening = 0;
  // Leaves `isLoading` as it is; a caller that has set it must also clear it.
  const fail = (error: unknown) => set({ error: messageOf(error) });

  return {
    tasks: [],
    ...NOTHING_OPEN,
    isLoading: false,
    error: null,
    pendingPermission: null,
    pendingQuestion: null,
    workspaces: [],
    activeWorkspaceId: null,

    async startTask(prompt) {
      set({ isLoading: true, error: null });
      try {
        const started = await workTaskApi.startTask(prompt, undefined, get().activeWorkspaceId ?? undefined);
        if (!started) {
          set({ isLoading: false, error: i18n.t('work.startTaskFailed') });
          return null;
        }
        const { taskId, task } = started;
        // The created event may arrive before this answer and has then already listed the task, so
        // it is added only if its id is missing.
        set(({ tasks }) => ({
          tasks: tasks.some(({ id }) => id === task.id) ? tasks : [task, ...tasks],
          currentTask: task,
          currentTaskId: taskId,
          isLoading: false,
        }));
        return task;
      } catch (error) {
        set({ isLoading: false, error: messageOf(error) });
        return null;
      }
    },

    async sendFollowUp(message) {
      const { currentTaskId } = get();
      if (!currentTaskId) return set({ error: i18n.t('work.noActiveTask') });
      // `error` is cleared before the request because the input field reads it afterwards: null
      // means sent, and the typed text is dropped.
      set({ isLoading: true, error: null });
      try {
        // Uses the id read before the request, so the message goes to the task that was open when
        // the user sent it. The message is not added to the task here.
        const sent = await workTaskApi.sendMessage(currentTaskId, message);
        if (!sent) set({ error: i18n.t('work.sendMessageFailed') });
      } catch (error) {
        fail(error);
      }
      set({ isLoading: false });
    },

    async cancelTask() {
      const { currentTaskId } = get();
      // Does not touch the status. The task changes its look when an update arrives through a
      // handler.
      if (currentTaskId) await workTaskApi.cancelTask(currentTaskId).catch(fail);
    },

    async loadTasks() {
      // Example: load 1 runs for one workspace, the user picks another and load 2 starts. When
      // load 1 answers, 1 is not 2 and its list is dropped.
      latestLoad += 1;
      const ownLoad = latestLoad;
      set({ isLoading: true });
      try {
        const workspaceId = get().activeWorkspaceId ?? undefined;
        const list = await workTaskApi.getTaskList({ pageSize: LISTED_TASKS, workspaceId });
        // The user may have chosen another workspace meanwhile. Its own answer follows.
        if (list && ownLoad === latestLoad) {
          // Reads the known tasks when the answer is there, not when the request began, so
          // messages that arrived in between are kept too.
          set(({ tasks: known }) => ({ tasks: list.tasks.map((task) => withMessagesOf(known, task)) }));
        }
      } catch (error) {
        fail(error);
      }
      set({ isLoading: false });
    },

    async loadTaskById(id) {
      latestOpening += 1;
      const ownOpening = latestOpening;
      // Closes the previous task at once. Until the answer is there, `sendFollowUp` finds no id
      // and cannot write to the task the user has just left.
      set({ ...NOTHING_OPEN, isLoading: true, error: null });
      try {
        const task = await workTaskApi.getTask(id);
        // The user may have opened another task meanwhile, and a message typed now belongs to that one.
        if (ownOpening !== latestOpening) return;
        if (!task) return set({ isLoading: false, error: i18n.t('work.taskNotFound') });
        // A listed task is replaced in its place, so the order stays; an unlisted one goes to the
        // front.
        set(({ tasks }) => ({
          tasks: tasks.some((each) => each.id === id)
            ? tasks.map((each) => (each.id === id ? task : each))
            : [task, ...tasks],
          currentTask: task,
          currentTaskId: task.id,
          isLoading: false,
          error: null,
        }));
      } catch (error) {
        // The failure of an outdated opening is dropped as well, since it would end the loading
        // state of the newer one.
        if (ownOpening === latestOpening) set({ isLoading: false, error: messageOf(error) });
      }
    },

    async deleteTask(id) {
      try {
        // The task leaves the list only once the host confirms. A deleted event for the same id
        // then finds nothing more to remove.
        if (await workTaskApi.deleteTask(id)) get().handleTaskDeleted(id);
      } catch (error) {
        fail(error);
      }
    },

    setCurrentTask: (task) => set({ currentTask: task, currentTaskId: task?.id ?? null }),

    async respondToPermission(granted, remember) {
      // Remembered before the wait, because the slot may hold another request by the time the host
      // replies.
      const request = get().pendingPermission;
      if (!request) return false;
      // A rejection becomes false, the same as a refusal, so callers have one case to handle. It
      // is logged and does not reach `error`.
      const taken = await workTaskApi.respondPermission(request.id, granted, remember).catch((error: unknown) => {
        rendererLogger.error('Failed to respond to permission:', error);
        return false;
      });
      // After a failure the task still waits. After a success, the next request may already be there.
      if (taken) set(({ pendingPermission: now }) => ({ pendingPermission: now?.id === request.id ? null : now }));
      return taken;
    },

    async respondToQuestion(answer) {
      const question = get().pendingQuestion;
      if (!question) return false;
      const taken = await workTaskApi.respondQuestion(question.id, answer).catch((error: unknown) => {
        rendererLogger.error('Failed to respond to question:', error);
        return false;
      });
      // Example: question 7 is answered and question 8 arrives before the host replies. The ids
      // differ, so 8 stays.
      if (taken) set(({ pendingQuestion: now }) => ({ pendingQuestion: now?.id === question.id ? null : now }));
      return taken;
    },

    async loadWorkspaces() {
      try {
        const workspaces = await workTaskApi.getWorkspaces();
        // Read after the request, so a workspace chosen meanwhile counts.
        const { activeWorkspaceId: active } = get();
        // It may have been removed in the work area since the last visit. A new task would fail in it.
        const isGone = active !== null && workspaces.length > 0 && !workspaces.some(({ id }) => id === active);
        // Example: with w2 active and w1 and w3 returned, the choice falls back to null. With
        // nothing active, w1 is chosen. An empty answer does not count as removal and keeps the
        // active id.
        set({ workspaces, activeWorkspaceId: isGone ? null : (active ?? workspaces[0]?.id ?? null) });
        // The listed tasks still belong to the removed workspace, so they are loaded again without
        // a filter.
        if (isGone) await get().loadTasks();
      } catch (error) {
        rendererLogger.error('Failed to load workspaces:', error);
      }
    },

    async setActiveWorkspace(id) {
      // Must come before `loadTasks`, which reads the workspace from the state. The open task is
      // closed, as it may not belong to the new one.
      set({ activeWorkspaceId: id, ...NOTHING_OPEN });
      await get().loadTasks();
    },

    // Keeps the tasks, the workspaces and the active workspace.
    reset: () =>
      set({ ...NOTHING_OPEN, error: null, pendingPermission: null, pendingQuestion: null, isLoading: false }),

    handleTaskCreated(task) {
      // The id goes first, because `setTasks` finds `currentTask` by it. The new task is thus
      // opened, and an earlier copy of it is replaced at the front.
      set({ currentTaskId: task.id });
      setTasks((tasks) => [task, ...tasks.filter(({ id }) => id !== task.id)]);
    },
    handleTaskUpdated: (taskId, updates) => changeTask(taskId, (task) => ({ ...task, ...updates })),
    handleTaskDeleted: (taskId) =>
      set(({ tasks, currentTaskId }) => ({
        tasks: tasks.filter(({ id }) => id !== taskId),
        ...(currentTaskId === taskId && NOTHING_OPEN),
      })),
    handleMessageAdded: (taskId, message) => get().handleMessagesAdded(taskId, [message]),
    handleMessagesAdded: (taskId, messages) =>
      changeTask(taskId, (task) => {
        // Example: with m1 and m2 known, an event with m2 and m3 appends only m3. If nothing is
        // new, the same task is returned and counts as unchanged.
        const known = new Set(task.messages.map(({ id }) => id));
        const added = messages.filter(({ id }) => !known.has(id));
        return added.length > 0 ? { ...task, messages: [...task.messages, ...added] } : task;
      }),
    // `content` replaces the whole text, it is not appended. An omitted `thinkContent` or
    // `isError` keeps its old value, whereas an empty text or false overwrites it.
    handleMessageUpdated: (taskId, messageId, content, thinkContent, isError) =>
      changeTask(taskId, (task) => ({
        ...task,
        messages: task.messages.map((message) =>
          message.id === messageId
            ? {
                ...message,
                content,
                thinkContent: thinkContent ?? message.thinkContent,
                isError: isError ?? message.isError,
              }
            : message,
        ),
      })),
    handlePermissionRequested: (request) => set({ pendingPermission: request }),
    handleQuestionRequested: (question) => set({ pendingQuestion: question }),
    handleProgressUpdated: (taskId, progress) => changeTask(taskId, (task) => ({ ...task, progress })),
    updateTaskStatus: (taskId, status) => get().handleTaskUpdated(taskId, { status }),
    addMessage: (taskId, message) => get().handleMessageAdded(taskId, message),
  };
});

/** A list contains no messages, so the known ones are kept. The next events only send changes to them. */
function withMessagesOf(known: WorkTask[], task: WorkTask): WorkTask {
  // A task not seen before has no entry, and both defaults together give it an empty list.
  const { messages = [] } = known.find(({ id }) => id === task.id) ?? {};
  return task.messages.length > 0 ? task : { ...task, messages };
}
