import { randomUUID } from 'node:crypto';
import {
  canEditWorkItem,
  FINISHED_STATUSES,
  type WorkItem,
  type WorkItemDetail,
  type WorkItemEdit,
  type WorkItemEvent,
  type WorkItemExecution,
  type WorkItemInput,
  type WorkItemListing,
  type WorkItemStatus,
} from '@velmor/shared/digital-employee/work-item';
import { messageOf } from '../../core/base/error-message.ts';
import { textsOf, trimmedText } from '../../core/base/json-texts.ts';
import { Refusal } from '../../core/channel/action-results.ts';
import type { EmployeeContexts } from '../context/employee-context.ts';
import { requireProjectEmployeeConfig } from '../project/project-config.ts';
import type { EmployeeCatalogue } from '../skills/employee-catalogue.ts';
import type { EmployeeDatabase } from './connection.ts';
import { EmployeeStore } from './employee-store.ts';
import { highFrequencyEventTypes, limitEventPayload } from './event-payload-limit.ts';
import { FeedbackSyncStore } from './feedback-sync-store.ts';
import { LearningStore } from './learning-store.ts';
import { ListedItems } from './listed-items.ts';
import { eventOf, executionOf, itemInExecution, workItemOf } from './work-item-rows.ts';
import { assertTransition } from './work-item-transitions.ts';

/** What belongs to one run's result. The next execution begins without it. */
const executionResultKeys = [
  'assistantSummary',
  'problem',
  'rootCause',
  'solution',
  'testResult',
  'reportedCommitSha',
  'reportedMrUrl',
  'resultType',
  'regressionResult',
  'baseCommitSha',
  'delivery',
  'reusableCapability',
  'reusableCapabilityKind',
  'deliveryAcceptedAt',
  'integrationContextReadAt',
];

/** A cancelled item has ended too, but was never completed. */
const COMPLETING: readonly WorkItemStatus[] = FINISHED_STATUSES.filter((status) => status !== 'CANCELLED');

const ITEM_COLUMNS = [
  'id workspace_id workspace_path_snapshot employee_id type source_type source_key title description priority',
  'delivery_mode status root_session_id execution_workspace_id worktree_path branch_name latest_commit_sha mr_id mr_url',
  'mr_status pipeline_status review_status error created_at updated_at completed_at archived_at current_execution_id',
].flatMap((line) => line.split(' ').map((column) => `item.${column}`));

/** An item together with what only its current execution knows. */
const itemsWith = (detail: string) => `
  SELECT ${ITEM_COLUMNS.join(', ')}, ${detail} AS detail_json,
    execution.execution_number, execution.source_branch, execution.target_branch, execution.reopen_reason
  FROM work_items item LEFT JOIN work_item_executions execution ON execution.id = item.current_execution_id`;
const CURRENT_ITEMS = itemsWith('item.detail_json');

/** What no listing shows, and what makes up nearly all of a detail. */
const LONG_PARTS = [
  ...['experienceSkill', 'integrationContext', 'assistantSummary', 'regressionResult'],
  ...['skills', 'projectSkills', 'knowledge', 'workflowSkill', 'tools', 'workflow.nodes'].map(
    (key) => `employeeContext.${key}`,
  ),
];
const SLIM_DETAIL = `CASE WHEN json_valid(item.detail_json)
  THEN json_remove(item.detail_json, ${LONG_PARTS.map((path) => `'$.${path}'`).join(', ')}) END`;

/** Chosen by the index alone: in a row, SQLite would have to read past the big detail to reach the status. */
const ROWS_BY_STATUS = 'SELECT rowid FROM work_items WHERE status = ?';

/** An item takes as much memory as its skills, which may have megabytes. */
const MAX_KEPT_ITEMS = 8;

const STREAMED_TYPES = highFrequencyEventTypes.map((type) => `'${type}'`).join(', ');

/** An absent field keeps its value, null clears it, and a detail replaces the whole one. */
export type WorkItemPatch = Partial<
  Pick<
    WorkItem,
    | 'title'
    | 'description'
    | 'priority'
    | 'deliveryMode'
    | 'detail'
    | 'rootSessionId'
    | 'executionWorkspaceId'
    | 'worktreePath'
    | 'branchName'
    | 'targetBranch'
    | 'latestCommitSha'
    | 'mrId'
    | 'mrUrl'
    | 'mrStatus'
    | 'pipelineStatus'
    | 'reviewStatus'
    | 'error'
  >
>;

type ExecutionPatch = Partial<Omit<WorkItemExecution, 'id' | 'workItemId' | 'executionNumber' | 'createdAt'>>;

type NewExecution = Partial<
  Pick<
    WorkItemExecution,
    'status' | 'worktreePath' | 'branchName' | 'sourceBranch' | 'targetBranch' | 'reopenReason' | 'detail'
  >
>;

type NewEvent = Pick<WorkItemEvent, 'workspaceId' | 'workItemId' | 'eventType' | 'actorType' | 'payload'> &
  Partial<Pick<WorkItemEvent, 'executionId' | 'actorId' | 'fromStatus' | 'toStatus' | 'requestId'>>;

type ActorType = WorkItemEvent['actorType'];

interface Needs {
  catalogue: EmployeeCatalogue;
  contexts: Pick<EmployeeContexts, 'buildEmployeeContext'>;
}

/**
 * Work items, their executions and their history. An item always shows its current execution: whatever is written to
 * the one is written to the other in the same transaction. Every call completes before it returns.
 */
export class WorkItemStore {
  readonly employees: EmployeeStore;
  readonly learnings: LearningStore;
  readonly feedbackSync: FeedbackSyncStore;
  private readonly contexts: Needs['contexts'];
  private readonly listed = new ListedItems();
  /** The items by their sessions, until any item changes. */
  private readonly inSessions = new Map<string, WorkItem>();

  constructor(
    private readonly database: EmployeeDatabase,
    { catalogue, contexts }: Needs,
  ) {
    this.employees = new EmployeeStore(database, catalogue);
    this.learnings = new LearningStore(database);
    this.feedbackSync = new FeedbackSyncStore(database);
    this.contexts = contexts;
  }

  /** All of the changes or none: a kill between two of them must not leave an item half changed. */
  transaction<Result>(work: () => Result): Result {
    return this.database.transaction(work);
  }

  /** Deleted items are found too. */
  findById(id: string): WorkItem | null {
    const row = this.database.prepare(`${CURRENT_ITEMS} WHERE item.id = ?`).get(id);
    return row ? workItemOf(row) : null;
  }

  findBySource(workspaceId: string, type: string, sourceType: string, sourceKey: string): WorkItem | null {
    const row = this.database
      .prepare('SELECT * FROM work_items WHERE workspace_id = ? AND type = ? AND source_type = ? AND source_key = ?')
      .get(workspaceId, type, sourceType, sourceKey);
    return row ? workItemOf(row) : null;
  }

  /**
   * The item as it is in the execution that the session belongs to, which may be a past one. Every event of a session asks
   * for it, and to read the skills in its detail takes long, so the item is kept: never change it.
   */
  findBySessionId(sessionId: string): WorkItem | null {
    const kept = this.inSessions.get(sessionId);
    if (kept) return kept;
    const row = this.database.prepare('SELECT * FROM work_item_executions WHERE root_session_id = ?').get(sessionId);
    if (!row) return null;
    const execution = executionOf(row);
    const item = this.findById(execution.workItemId);
    if (!item) return null;
    const found = itemInExecution(item, execution);
    if (this.inSessions.size >= MAX_KEPT_ITEMS) this.inSessions.clear();
    this.inSessions.set(sessionId, found);
    return found;
  }

  /**
   * Newest first. The pages ask for it every few seconds, so the items are kept, and the long parts of their details are
   * left out: never change such an item, and never write its detail back.
   */
  list(workspaceId: string, status?: string): WorkItem[] {
    const listed = this.readAllListed(workspaceId);
    const items = [...listed.values()].filter((item) => item !== null).sort(newestFirst);
    return status ? items.filter((item) => item.status === status) : items;
  }

  /** As `list` gives it. Null when it is not in the list. */
  findListed(workspaceId: string, id: string | null): WorkItem | null {
    return (id && this.readAllListed(workspaceId).get(id)) || null;
  }

  /** The changes of the list since the caller's last read, in no particular order. */
  listChanges(workspaceId: string, knownRevision: number | null): WorkItemListing {
    const listed = this.readAllListed(workspaceId);
    const { revision } = this.listed;
    const changed = knownRevision === null ? null : this.listed.changedSince(workspaceId, knownRevision);
    if (!changed) return { items: this.list(workspaceId), revision };
    const items = changed.map((id) => listed.get(id)).filter((item) => !!item);
    return { items, removedIds: changed.filter((id) => !listed.has(id)), revision };
  }

  /**
   * Reads what `list` needs in small steps, so that the caller can pause in between: the first listing of thousands of
   * items takes seconds.
   */
  *prepareList(workspaceId: string): Generator<void> {
    const listed = this.listedIn(workspaceId);
    yield;
    for (const ids of groupsOf(unreadOf(listed), 25)) {
      // Another listing may have read some of them meanwhile.
      const unread = ids.filter((id) => listed.get(id) === null);
      this.readListed(listed, unread);
      yield;
    }
  }

  /**
   * Reads the items of all workspaces with their executions and indexes, and keeps none. Throws when a page of them is
   * damaged, which opening the file does not notice. In small steps, so that the caller can pause in between: thousands of
   * items fill more than a hundred megabytes, which take seconds until the system has cached them.
   */
  *readAll(): Generator<void> {
    yield* this.readTable('work_items', 'employee_id');
    yield* this.readTable('work_item_executions', 'source_branch');
  }

  /** The items of all workspaces, last changed first. */
  listAllByStatus(status: WorkItemStatus): WorkItem[] {
    return this.database
      .prepare(`${CURRENT_ITEMS} WHERE item.rowid IN (${ROWS_BY_STATUS}) AND item.archived_at IS NULL
        ORDER BY item.updated_at DESC`)
      .all(status)
      .map(workItemOf);
  }

  /** For work on many items, which reads them one after another. Deleted items are among them. */
  listIdsByStatus(status: WorkItemStatus): string[] {
    return this.idsOf(ROWS_BY_STATUS, status);
  }

  /**
   * Finished items that still show a failure. They come in groups, some of them empty, so that the caller can pause in
   * between.
   */
  *findStaleErrors(): Generator<string[]> {
    for (const status of FINISHED_STATUSES) {
      const finished = this.listIdsByStatus(status);
      yield [];
      for (const ids of groupsOf(finished, 1000)) {
        yield this.database
          .prepare('SELECT id FROM work_items WHERE id IN (SELECT value FROM json_each(?)) AND error IS NOT NULL')
          .all(JSON.stringify(ids))
          .map(({ id }) => String(id));
      }
    }
  }

  /**
   * Finished items whose run reported a reusable capability that no approved learning holds yet. In small groups: each
   * detail has to be searched.
   */
  *findUnlearned(): Generator<string[]> {
    const learned = new Set(
      this.database
        .prepare(
          "SELECT source_execution_id AS id FROM digital_employee_capability_learnings WHERE status = 'approved'",
        )
        .all()
        .map(({ id }) => id),
    );
    yield [];
    const finished = [...this.listIdsByStatus('COMPLETED'), ...this.listIdsByStatus('MERGED')];
    yield [];
    for (const ids of groupsOf(finished, 25)) {
      yield this.database
        .prepare(`SELECT id, current_execution_id AS execution FROM work_items
          WHERE id IN (SELECT value FROM json_each(?)) AND json_valid(detail_json)
            AND json_extract(detail_json, '$.reusableCapability') IS NOT NULL`)
        .all(JSON.stringify(ids))
        .flatMap(({ id, execution }) => (learned.has(execution) ? [] : String(id)));
    }
  }

  /** The sessions of the workspace's items. Items of an earlier id of the same folder belong to it too. */
  listRootSessionIds(workspaceId: string, workspacePath?: string | null): string[] {
    const chosen = '(item.workspace_id = ?1 OR item.workspace_path_snapshot = ?2) AND item.archived_at IS NULL';
    // `typeof` needs only the header of the row. To read the value, SQLite would read past the big detail.
    const row = this.database
      .prepare(`SELECT json_group_array(DISTINCT session ORDER BY session) AS sessions FROM (
        SELECT execution.root_session_id AS session FROM work_items item
          JOIN work_item_executions execution ON execution.work_item_id = item.id WHERE ${chosen}
        UNION ALL
        SELECT root_session_id FROM work_items item WHERE typeof(current_execution_id) = 'null' AND ${chosen})`)
      .get(workspaceId.trim(), trimmedText(workspacePath) || null);
    return textsOf(JSON.parse(String(row?.sessions))).filter((session) => session.trim() !== '');
  }

  /** Newest first. */
  listExecutions(workItemId: string): WorkItemExecution[] {
    return this.database
      .prepare('SELECT * FROM work_item_executions WHERE work_item_id = ? ORDER BY execution_number DESC')
      .all(workItemId)
      .map(executionOf);
  }

  findExecutionById(id: string): WorkItemExecution | null {
    const row = this.database.prepare('SELECT * FROM work_item_executions WHERE id = ?').get(id);
    return row ? executionOf(row) : null;
  }

  /**
   * The latest 2000 events in the order in which they happened, without those of streamed answers. Their times do not tell
   * the order when the computer's clock was set back.
   */
  listEvents(workItemId: string): WorkItemEvent[] {
    return this.database
      .prepare(`SELECT * FROM work_item_events WHERE rowid IN (
          SELECT rowid FROM work_item_events WHERE work_item_id = ? AND event_type NOT IN (${STREAMED_TYPES})
          ORDER BY created_at DESC, rowid DESC LIMIT 2000
        ) ORDER BY rowid`)
      .all(workItemId)
      .map(eventOf);
  }

  /** The newest event of any of these types, also when the computer's clock was set back before it. */
  findLastEvent(workItemId: string, ...eventTypes: string[]): WorkItemEvent | null {
    const row = this.database
      .prepare(`SELECT * FROM work_item_events
        WHERE work_item_id = ? AND event_type IN (SELECT value FROM json_each(?))
        ORDER BY rowid DESC LIMIT 1`)
      .get(workItemId, JSON.stringify(eventTypes));
    return row ? eventOf(row) : null;
  }

  nextBugSourceKey(workspaceId: string): string {
    const rows = this.database
      .prepare("SELECT source_key FROM work_items WHERE workspace_id = ? AND type = 'bug'")
      .all(workspaceId);
    let largest = 0n;
    for (const { source_key } of rows) {
      // A key made of a date and time is too long for a plain number.
      const number = BigInt(/^BUG-(\d+)$/i.exec(String(source_key))?.[1] ?? 0);
      if (number > largest) largest = number;
    }
    return `BUG-${String(largest + 1n).padStart(3, '0')}`;
  }

  create(input: WorkItemInput): WorkItem {
    const { workspaceId, workspacePathSnapshot = null, sourceType = 'manual', deliveryMode = 'AUTO' } = input;
    const config = requireProjectEmployeeConfig(workspacePathSnapshot ?? undefined);
    const employee = this.employees.requireAssignment(
      input.employeeId || config.employeeId,
      workspaceId,
      config.employeeId,
    );
    const employeeContext = this.contexts.buildEmployeeContext(workspacePathSnapshot, employee, workspaceId, {
      preview: true,
    });
    const detail = { ...input.detail, employeeInstanceId: employee.id, employeeContext };
    const id = randomUUID();
    const now = currentTime();
    this.listed.add(workspaceId, id);
    return this.database.transaction(() => {
      try {
        this.database
          .prepare(`INSERT INTO work_items (id, workspace_id, workspace_path_snapshot, employee_id, type, source_type,
              source_key, title, description, priority, delivery_mode, detail_json, status, created_at, updated_at)
            VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 'NEW', ?, ?)`)
          .run(
            id,
            workspaceId,
            workspacePathSnapshot,
            employee.id,
            input.type,
            sourceType,
            input.sourceKey,
            input.title,
            input.description ?? null,
            input.priority ?? null,
            deliveryMode,
            JSON.stringify(detail),
            now,
            now,
          );
      } catch (error) {
        if (!messageOf(error).includes('work_items.source_key')) throw error;
        throw new Refusal(`Bug编号“${input.sourceKey}”已存在，请换一个编号`, 409);
      }
      this.appendEvent({
        workspaceId,
        workItemId: id,
        eventType: 'work_item.created',
        actorType: 'system',
        toStatus: 'NEW',
        payload: { sourceType, sourceKey: input.sourceKey, deliveryMode },
      });
      return this.existing(id);
    });
  }

  /** What the user has changed by hand stays. */
  upsertBug(
    workspaceId: string,
    workspacePath: string | null,
    input: Omit<WorkItemInput, 'workspaceId' | 'workspacePathSnapshot' | 'type'>,
  ): { item: WorkItem; created: boolean } {
    const { sourceType = 'import', sourceKey } = input;
    const stored = this.findBySource(workspaceId, 'bug', sourceType, sourceKey);
    if (!stored) {
      const bug = { ...input, workspaceId, workspacePathSnapshot: workspacePath, type: 'bug', sourceType };
      return { item: this.create(bug), created: true };
    }
    const edited = textsOf(stored.detail.manuallyEditedFields);
    const { employeeContext, employeeInstanceId } = stored.detail;
    const { title, description, priority, deliveryMode } = input;
    const imported = Object.entries({ title, description, priority, deliveryMode });
    return this.database.transaction(() => {
      const item = this.update(stored.id, {
        ...Object.fromEntries(imported.filter(([field]) => !edited.includes(field))),
        detail: { ...stored.detail, ...input.detail, employeeContext, employeeInstanceId },
      });
      this.appendEvent({
        ...currentStateOf(item),
        eventType: 'work_item.imported',
        actorType: 'integration',
        payload: { sourceType, sourceKey, action: 'updated' },
      });
      return { item, created: false };
    });
  }

  update(id: string, patch: WorkItemPatch): WorkItem {
    const item = { ...this.existing(id), ...definedOf(patch) };
    this.forget(id);
    return this.database.transaction(() => {
      this.database
        .prepare(`UPDATE work_items SET title = ?, description = ?, priority = ?, delivery_mode = ?, detail_json = ?,
            root_session_id = ?, execution_workspace_id = ?, worktree_path = ?, branch_name = ?, latest_commit_sha = ?,
            mr_id = ?, mr_url = ?, mr_status = ?, pipeline_status = ?, review_status = ?, error = ?, updated_at = ?
          WHERE id = ?`)
        .run(
          item.title,
          item.description,
          item.priority,
          item.deliveryMode,
          JSON.stringify(item.detail),
          item.rootSessionId,
          item.executionWorkspaceId,
          item.worktreePath,
          item.branchName,
          item.latestCommitSha,
          item.mrId,
          item.mrUrl,
          item.mrStatus,
          item.pipelineStatus,
          item.reviewStatus,
          item.error,
          currentTime(),
          id,
        );
      this.updateCurrentExecution(id, {
        rootSessionId: item.rootSessionId,
        worktreePath: item.worktreePath,
        branchName: item.branchName,
        targetBranch: item.targetBranch,
        latestCommitSha: item.latestCommitSha,
        mrId: item.mrId,
        mrUrl: item.mrUrl,
        mrStatus: item.mrStatus,
        pipelineStatus: item.pipelineStatus,
        reviewStatus: item.reviewStatus,
        error: item.error,
        detail: item.detail,
      });
      return this.existing(id);
    });
  }

  /** Null when the item has no current execution. */
  updateCurrentExecution(workItemId: string, patch: ExecutionPatch): WorkItemExecution | null {
    const row = this.database
      .prepare(`SELECT * FROM work_item_executions
        WHERE id = (SELECT current_execution_id FROM work_items WHERE id = ?)`)
      .get(workItemId);
    if (!row) return null;
    const execution = { ...executionOf(row), ...definedOf(patch) };
    this.forget(workItemId);
    this.database
      .prepare(`UPDATE work_item_executions SET status = ?, root_session_id = ?, worktree_path = ?, branch_name = ?,
          source_branch = ?, target_branch = ?, base_commit_sha = ?, latest_commit_sha = ?, mr_id = ?, mr_url = ?,
          mr_status = ?, pipeline_status = ?, review_status = ?, error = ?, reopen_reason = ?, detail_json = ?,
          updated_at = ?, completed_at = ?
        WHERE id = ?`)
      .run(
        execution.status,
        execution.rootSessionId,
        execution.worktreePath,
        execution.branchName,
        execution.sourceBranch,
        execution.targetBranch,
        execution.baseCommitSha,
        execution.latestCommitSha,
        execution.mrId,
        execution.mrUrl,
        execution.mrStatus,
        execution.pipelineStatus,
        execution.reviewStatus,
        execution.error,
        execution.reopenReason,
        JSON.stringify(execution.detail),
        currentTime(),
        execution.completedAt,
        execution.id,
      );
    return this.findExecutionById(execution.id);
  }

  /** The user's edit, which is possible until the first execution. */
  editPending(id: string, patch: WorkItemEdit, actorId: string | null = null): WorkItem {
    const item = this.existing(id);
    if (!canEditWorkItem(item)) throw new Error('只有尚未开始执行的任务可以编辑');
    const { description = item.description, priority = item.priority } = patch;
    const edited = {
      title: patch.title.trim(),
      description: trimmedText(description) || null,
      priority: trimmedText(priority) || null,
      deliveryMode: patch.deliveryMode,
    };
    if (!edited.title) throw new Error('问题标题不能为空');

    const changes: Record<string, { before: string | null; after: string | null }> = {};
    for (const field of ['title', 'description', 'priority', 'deliveryMode'] as const) {
      const before = trimmedText(item[field]) || null;
      if (before !== edited[field]) changes[field] = { before, after: edited[field] };
    }
    const fields = Object.keys(changes);
    if (fields.length === 0) return item;
    const manuallyEditedFields = [...new Set([...textsOf(item.detail.manuallyEditedFields), ...fields])];
    return this.database.transaction(() => {
      const detail = { ...item.detail, manuallyEditedFields, manuallyEditedAt: currentTime() };
      this.update(id, { ...edited, detail });
      this.appendEvent({
        ...currentStateOf(item),
        eventType: 'work_item.edited',
        actorType: 'user',
        actorId,
        payload: { fields, changes },
      });
      return this.existing(id);
    });
  }

  /** Refuses a change that the statuses do not allow. The status that the item has already is no change. */
  setStatus(
    id: string,
    to: WorkItemStatus,
    actorType: ActorType = 'system',
    actorId: string | null = null,
    payload: Record<string, unknown> = {},
    requestId: string | null = null,
  ): WorkItem {
    const item = this.existing(id);
    if (to === item.status) return item;
    assertTransition(item.status, to);
    const now = currentTime();
    const completedAt = COMPLETING.includes(to) ? now : item.completedAt;
    this.forget(id);
    return this.database.transaction(() => {
      this.database
        .prepare('UPDATE work_items SET status = ?, updated_at = ?, completed_at = ? WHERE id = ?')
        .run(to, now, completedAt, id);
      this.database
        .prepare('UPDATE work_item_executions SET status = ?, updated_at = ?, completed_at = ? WHERE id = ?')
        .run(to, now, completedAt, item.currentExecutionId);
      this.appendEvent({
        ...subjectOf(item),
        eventType: 'status.changed',
        actorType,
        actorId,
        fromStatus: item.status,
        toStatus: to,
        payload,
        requestId,
      });
      return this.existing(id);
    });
  }

  /** Hides the item for good. Its history stays. */
  archive(id: string, actorType: ActorType = 'user', actorId: string | null = null, requestId: string | null = null) {
    const item = this.existing(id);
    if (item.archivedAt) return item;
    if (item.status !== 'NEW' && !FINISHED_STATUSES.includes(item.status))
      throw new Error('任务正在执行或等待处理，不能删除');
    if (item.worktreePath) throw new Error('请先清理任务的 Worktree，再删除任务');
    const archivedAt = currentTime();
    this.forget(id);
    return this.database.transaction(() => {
      this.database
        .prepare('UPDATE work_items SET archived_at = ?, updated_at = ? WHERE id = ?')
        .run(archivedAt, archivedAt, id);
      this.appendEvent({
        ...currentStateOf(item),
        eventType: 'work_item.deleted',
        actorType,
        actorId,
        payload: { archivedAt },
        requestId,
      });
      return this.existing(id);
    });
  }

  /** Opens the next execution, makes it current and sets the item's status without a check. */
  createExecution(workItemId: string, input: NewExecution = {}): WorkItemExecution {
    const item = this.existing(workItemId);
    // The user may delete an item while its start is being prepared: nobody would see the run.
    if (item.archivedAt) throw new Error('任务状态已变化，请刷新后重试');
    const kept = Object.entries(item.detail).filter(([key]) => !executionResultKeys.includes(key));
    const detail = JSON.stringify({ ...Object.fromEntries(kept), ...input.detail } satisfies WorkItemDetail);
    const { status = 'READY', worktreePath = null, branchName = null } = input;
    this.forget(workItemId);
    const id = randomUUID();
    const now = currentTime();
    return this.database.transaction(() => {
      this.database
        .prepare(`INSERT INTO work_item_executions (id, work_item_id, execution_number, status, worktree_path,
            branch_name, source_branch, target_branch, reopen_reason, detail_json, created_at, updated_at)
          SELECT ?, ?, coalesce(max(execution_number), 0) + 1, ?, ?, ?, ?, ?, ?, ?, ?, ?
          FROM work_item_executions WHERE work_item_id = ?`)
        .run(
          id,
          workItemId,
          status,
          worktreePath,
          branchName,
          input.sourceBranch ?? null,
          input.targetBranch ?? null,
          input.reopenReason ?? null,
          detail,
          now,
          now,
          workItemId,
        );
      this.database
        .prepare(`UPDATE work_items SET current_execution_id = ?, status = ?, root_session_id = NULL,
            execution_workspace_id = NULL, latest_commit_sha = NULL, mr_id = NULL, mr_url = NULL, mr_status = NULL,
            pipeline_status = NULL, review_status = NULL, error = NULL, completed_at = NULL, worktree_path = ?,
            branch_name = ?, detail_json = ?, updated_at = ?
          WHERE id = ?`)
        .run(id, status, worktreePath, branchName, detail, now, workItemId);
      const row = this.database.prepare('SELECT * FROM work_item_executions WHERE id = ?').get(id);
      return executionOf(row ?? {});
    });
  }

  appendEvent(input: NewEvent): WorkItemEvent {
    const event: WorkItemEvent = {
      id: randomUUID(),
      workspaceId: input.workspaceId,
      workItemId: input.workItemId,
      eventType: input.eventType,
      actorType: input.actorType,
      actorId: input.actorId ?? null,
      fromStatus: input.fromStatus ?? null,
      toStatus: input.toStatus ?? null,
      payload: limitEventPayload(input.eventType, input.payload),
      requestId: input.requestId ?? null,
      createdAt: currentTime(),
      executionId: input.executionId ?? this.currentExecutionId(input.workItemId),
    };
    this.database
      .prepare(`INSERT INTO work_item_events (id, workspace_id, work_item_id, event_type, actor_type, actor_id,
          from_status, to_status, payload_json, request_id, created_at, execution_id)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`)
      .run(
        event.id,
        event.workspaceId,
        event.workItemId,
        event.eventType,
        event.actorType,
        event.actorId,
        event.fromStatus,
        event.toStatus,
        JSON.stringify(event.payload),
        event.requestId,
        event.createdAt,
        event.executionId,
      );
    return event;
  }

  /** @param rows Chooses rows by an index alone, as the ids are read. Deleted items are among them. */
  private idsOf(rows: string, value: string): string[] {
    // One JSON text is read much faster than thousands of rows.
    const row = this.database
      .prepare(`SELECT json_group_array(id) AS ids FROM work_items INDEXED BY sqlite_autoindex_work_items_1
        WHERE rowid IN (${rows})`)
      .get(value);
    return textsOf(JSON.parse(String(row?.ids)));
  }

  /** @param lastColumn Stands behind the big detail. */
  private *readTable(table: string, lastColumn: string): Generator<void> {
    const indexes = this.database.prepare(`SELECT list.name, info.name AS first_column
      FROM pragma_index_list('${table}') list JOIN pragma_index_info(list.name) info ON info.seqno = 0`);
    for (const { name, first_column: column } of indexes.all()) {
      this.database.prepare(`SELECT max(length("${column}")) FROM ${table} INDEXED BY "${name}"`).get();
      yield;
    }
    // To count the characters of a text, SQLite has to read it.
    const next = this.database.prepare(`SELECT max(number) AS last, sum(length(detail_json) + length(${lastColumn}))
      FROM (SELECT rowid AS number, * FROM ${table} WHERE rowid > ? ORDER BY rowid LIMIT 10)`);
    for (let last = next.get(0)?.last; last; last = next.get(last)?.last) yield;
  }

  private listedIn(workspaceId: string): Map<string, WorkItem | null> {
    const known = this.listed.get(workspaceId);
    if (known) return known;
    return this.listed.set(workspaceId, this.idsOf('SELECT rowid FROM work_items WHERE workspace_id = ?', workspaceId));
  }

  private readAllListed(workspaceId: string): Map<string, WorkItem | null> {
    const listed = this.listedIn(workspaceId);
    this.readListed(listed, unreadOf(listed));
    return listed;
  }

  private readListed(listed: Map<string, WorkItem | null>, ids: string[]): void {
    if (ids.length === 0) return;
    const rows = this.database
      .prepare(`${itemsWith(SLIM_DETAIL)}
        WHERE item.id IN (SELECT value FROM json_each(?)) AND item.archived_at IS NULL`)
      .all(JSON.stringify(ids));
    // What was not found has been deleted.
    for (const id of ids) listed.delete(id);
    for (const item of rows.map(workItemOf).map(withEmptyLists)) listed.set(item.id, item);
  }

  /** For an item that is about to change. */
  private forget(id: string): void {
    this.listed.forget(id);
    this.inSessions.clear();
  }

  private currentExecutionId(workItemId: string): string | null {
    const row = this.database.prepare('SELECT current_execution_id AS id FROM work_items WHERE id = ?').get(workItemId);
    return typeof row?.id === 'string' ? row.id : null;
  }

  private existing(id: string): WorkItem {
    const item = this.findById(id);
    if (!item) throw new Error(`WorkItem not found: ${id}`);
    return item;
  }
}

/** What every event about an item names. */
export function subjectOf({ id, workspaceId }: WorkItem) {
  return { workItemId: id, workspaceId };
}

/** What an event names that leaves the item's status as it is. */
export function currentStateOf(item: WorkItem) {
  return { ...subjectOf(item), fromStatus: item.status, toStatus: item.status };
}

function* groupsOf<Value>(values: Value[], size: number): Generator<Value[]> {
  for (let start = 0; start < values.length; start += size) yield values.slice(start, start + size);
}

function unreadOf(listed: Map<string, WorkItem | null>): string[] {
  const ids: string[] = [];
  for (const [id, item] of listed) if (!item) ids.push(id);
  return ids;
}

function newestFirst(one: WorkItem, other: WorkItem): number {
  if (one.createdAt !== other.createdAt) return one.createdAt > other.createdAt ? -1 : 1;
  return one.id < other.id ? -1 : 1;
}

/** What a slim detail has lost, in the form that its readers expect. */
function withEmptyLists(item: WorkItem): WorkItem {
  const { employeeContext } = item.detail;
  if (employeeContext) Object.assign(employeeContext, { skills: [], projectSkills: [], knowledge: [], tools: [] });
  if (employeeContext?.workflow) employeeContext.workflow.nodes = [];
  return item;
}

function definedOf<Patch extends object>(patch: Patch): { [Key in keyof Patch]: Exclude<Patch[Key], undefined> } {
  const defined = Object.entries(patch).filter(([, value]) => value !== undefined);
  return Object.fromEntries(defined) as { [Key in keyof Patch]: Exclude<Patch[Key], undefined> };
}

function currentTime(): string {
  return new Date().toISOString();
}
