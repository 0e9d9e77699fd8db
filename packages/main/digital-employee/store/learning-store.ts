import { randomUUID } from 'node:crypto';
import type {
  CapabilityLearning,
  LearningKind,
  LearningStatus,
} from '@velmor/shared/digital-employee/capability-learning';
import { fieldsOf } from '@velmor/shared/is-record';
import { jsonOf } from '../../core/base/json-texts.ts';
import { sha256 } from '../../tools/hub/digest.ts';
import type { EmployeeDatabase, Row } from './connection.ts';
import { textOrNull } from './work-item-rows.ts';

const MAX_CONTENT_LENGTH = 2000;
const DEFAULT_LIMIT = 5;
const MAX_LIMIT = 20;

/**
 * Which of several learnings with the same content decides: a rejected one blocks the content for good, otherwise the
 * one with the most revisions counts.
 */
const DECISIVE_FIRST = "ORDER BY status = 'rejected' DESC, version DESC, updated_at DESC, id";

type NewLearning = Pick<
  CapabilityLearning,
  'workspaceId' | 'workspacePathSnapshot' | 'employeeId' | 'taskType' | 'kind' | 'title' | 'content'
> &
  Pick<CapabilityLearning, 'sourceWorkItemId' | 'sourceExecutionId'> & { evidence?: Record<string, unknown> };

/**
 * What employees have learned in their projects. A learning is used only by the same employee in the same workspace.
 */
export class LearningStore {
  constructor(private readonly database: EmployeeDatabase) {}

  /** Experience that is known already, even as a rejected learning, is returned as it is. */
  upsertCapabilityLearning(input: NewLearning): { learning: CapabilityLearning; created: boolean } {
    const content = input.content.trim();
    if (!content) throw new Error('能力内容不能为空');
    const fingerprint = learningFingerprint(input.kind, content);
    const known = this.database
      .prepare(`SELECT * FROM digital_employee_capability_learnings
        WHERE workspace_id = ? AND employee_id = ? AND fingerprint = ? ${DECISIVE_FIRST}`)
      .get(input.workspaceId, input.employeeId, fingerprint);
    if (known) return { learning: learningOf(known), created: false };

    const id = randomUUID();
    const now = currentTime();
    this.database
      .prepare(`INSERT INTO digital_employee_capability_learnings (id, workspace_id, workspace_path_snapshot, project_key,
          employee_id, task_type, kind, title, content, status, source_work_item_id, source_execution_id, evidence_json,
          fingerprint, created_at, updated_at)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, 'candidate', ?, ?, ?, ?, ?, ?)`)
      .run(
        id,
        input.workspaceId,
        input.workspacePathSnapshot,
        `workspace:${input.workspaceId}`,
        input.employeeId,
        input.taskType,
        input.kind,
        input.title.trim(),
        content,
        input.sourceWorkItemId,
        input.sourceExecutionId,
        JSON.stringify(input.evidence ?? {}),
        fingerprint,
        now,
        now,
      );
    return { learning: this.existing(id, input.workspaceId, '能力沉淀记录不存在'), created: true };
  }

  /** Newest change first. */
  listCapabilityLearnings(workspaceId: string, status?: LearningStatus): CapabilityLearning[] {
    const rows = this.database
      .prepare(`SELECT * FROM digital_employee_capability_learnings
        WHERE workspace_id = ? AND status = coalesce(?, status) ORDER BY updated_at DESC, id`)
      .all(workspaceId, status ?? null);
    return rows.map(learningOf);
  }

  /** The approved learnings that share most words with the query, best first. */
  listApplicableCapabilityLearnings({
    workspaceId,
    employeeId,
    query,
    limit = DEFAULT_LIMIT,
  }: {
    workspaceId: string;
    employeeId: string;
    query: string;
    limit?: number;
  }): CapabilityLearning[] {
    const rows = this.database
      .prepare(`SELECT * FROM (
          SELECT *, row_number() OVER (PARTITION BY fingerprint ${DECISIVE_FIRST}) AS place
          FROM digital_employee_capability_learnings WHERE workspace_id = ? AND employee_id = ?
        ) WHERE place = 1 AND status = 'approved' ORDER BY updated_at DESC, id`)
      .all(workspaceId, employeeId);
    const terms = termsOf(query);
    const scored = rows.map(learningOf).map((learning) => {
      const content = learning.content.toLowerCase();
      return { learning, score: terms.filter((term) => content.includes(term)).length };
    });
    // The sort keeps the order of equal scores.
    return scored
      .sort((a, b) => b.score - a.score)
      .slice(0, Math.min(Math.max(Math.floor(limit), 1), MAX_LIMIT))
      .map(({ learning }) => learning);
  }

  reviewCapabilityLearning(id: string, workspaceId: string, status: 'approved' | 'rejected'): CapabilityLearning {
    const learning = this.existing(id, workspaceId, '能力沉淀记录不存在');
    if (learning.status === status) return learning;
    const now = currentTime();
    this.database
      .prepare(
        'UPDATE digital_employee_capability_learnings SET status = ?, reviewed_at = ?, updated_at = ? WHERE id = ?',
      )
      .run(status, now, now, id);
    return { ...learning, status, reviewedAt: now, updatedAt: now };
  }

  /** Replaces the content. The old one is kept in the history, and the status stays. */
  reviseCapabilityLearning(id: string, workspaceId: string, content: string): CapabilityLearning {
    const learning = this.existing(id, workspaceId, '项目经验不存在');
    const revised = content.trim();
    if (!revised || revised.length > MAX_CONTENT_LENGTH) throw new Error('经验内容须为 1 至 2000 个字符');
    if (revised === learning.content) return learning;
    const now = currentTime();
    const history = [...learning.history, { version: learning.version, content: learning.content, changedAt: now }];
    this.database
      .prepare(`UPDATE digital_employee_capability_learnings
        SET content = ?, version = ?, history_json = ?, updated_at = ? WHERE id = ?`)
      .run(revised, learning.version + 1, JSON.stringify(history), now, id);
    return { ...learning, content: revised, version: learning.version + 1, history, updatedAt: now };
  }

  /** Rejects what was learned from an item that is worked on again, because it may no longer hold. */
  invalidateTaskLearnings(workItemId: string): void {
    this.database
      .prepare(`UPDATE digital_employee_capability_learnings SET status = 'rejected', updated_at = ?
        WHERE source_work_item_id = ? AND status <> 'rejected'`)
      .run(currentTime(), workItemId);
  }

  /**
   * Rejects what an item reported before its last report, which has the learning `current` or none. What the user has
   * corrected or enabled stays.
   */
  rejectReplacedCandidates(workItemId: string, current = ''): void {
    this.database
      .prepare(`UPDATE digital_employee_capability_learnings SET status = 'rejected', updated_at = ?
        WHERE source_work_item_id = ? AND id <> ? AND status = 'candidate' AND version = 1`)
      .run(currentTime(), workItemId, current);
  }

  markCapabilityLearningsUsed(ids: string[]): void {
    const used = new Set(ids.filter((id) => id !== ''));
    if (used.size === 0) return;
    const now = currentTime();
    this.database.transaction(() => {
      for (const id of used) {
        this.database
          .prepare(`UPDATE digital_employee_capability_learnings SET use_count = use_count + 1, last_used_at = ?
            WHERE id = ? AND status = 'approved'`)
          .run(now, id);
      }
    });
  }

  /** @param failure The error message when the workspace has no such learning. */
  private existing(id: string, workspaceId: string, failure: string): CapabilityLearning {
    const row = this.database
      .prepare('SELECT * FROM digital_employee_capability_learnings WHERE id = ? AND workspace_id = ?')
      .get(id, workspaceId);
    if (!row) throw new Error(failure);
    return learningOf(row);
  }
}

/** Equal for contents that differ only in case and white space. */
function learningFingerprint(kind: LearningKind, content: string): string {
  const normalized = content.trim().replaceAll(/\s+/g, ' ').toLowerCase();
  return sha256(`${kind}:${normalized}`);
}

/** Latin words, and the pairs of adjacent Chinese characters, which are written without blanks. */
function termsOf(query: string): string[] {
  return [...new Set(query.toLowerCase().match(/[a-z0-9_]{2,}|[\u4e00-\u9fff]{2}/g))];
}

function learningOf(row: Row): CapabilityLearning {
  const history = jsonOf(String(row.history_json));
  return {
    id: String(row.id),
    workspaceId: String(row.workspace_id),
    workspacePathSnapshot: textOrNull(row.workspace_path_snapshot),
    employeeId: String(row.employee_id),
    taskType: String(row.task_type),
    // The store is the only writer of these columns.
    kind: row.kind as LearningKind,
    title: String(row.title),
    content: String(row.content),
    status: row.status as LearningStatus,
    sourceWorkItemId: String(row.source_work_item_id),
    sourceExecutionId: textOrNull(row.source_execution_id),
    evidence: fieldsOf(jsonOf(String(row.evidence_json))),
    fingerprint: String(row.fingerprint),
    useCount: Number(row.use_count),
    lastUsedAt: textOrNull(row.last_used_at),
    createdAt: String(row.created_at),
    updatedAt: String(row.updated_at),
    reviewedAt: textOrNull(row.reviewed_at),
    version: Number(row.version),
    history: Array.isArray(history) ? history : [],
  };
}

function currentTime(): string {
  return new Date().toISOString();
}
