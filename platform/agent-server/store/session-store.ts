import type { FileDiff } from '@velmor/shared/agent-server/file-diff';
import type { MessageInfo, MessagePart } from '@velmor/shared/agent-server/message';
import type { PermissionRule } from '@velmor/shared/agent-server/permission';
import type { AgentSession, ModelChoice, RunOutcome, SessionMessage } from '@velmor/shared/agent-server/session';
import type { Todo } from '@velmor/shared/agent-server/todo';
import { isDatabaseDamaged } from '@velmor/shared/database-faults';
import { searchForm } from '@velmor/shared/search-form';
import { newId } from '../identifiers.ts';
import { Database, type Row } from './database.ts';
import { FreedSpace } from './freed-space.ts';
import { countLineChanges } from './line-changes.ts';
import type {
  ContextSummary,
  FileChange,
  MessageRange,
  ModelData,
  PromptWishes,
  SessionRecords,
} from './session-records.ts';
import { prepareSessionSchema } from './session-schema.ts';

export interface NewSession {
  workspace: { id: string; directory: string };
  directory: string;
  title: string;
  source?: string;
  agent?: string;
  model?: ModelChoice;
  permission: PermissionRule[];
  parentID?: string;
  /** Copied from its parent by the user, not started by a run of it. */
  isFork?: boolean;
}

/** Which sessions of a workspace a list shows. */
export interface SessionQuery {
  /** Only sessions without a parent. */
  roots?: boolean;
  /** Text in the title, in any letter case. */
  search?: string;
  /** How many sessions to pass over. */
  start?: number;
  limit?: number;
  /** Sessions in other folders that should also be listed, with their sub-sessions. */
  includeIDs?: string[];
}

/** The workspace and the folder to which a session's events belong. */
export interface SessionAddress {
  workspaceID: string;
  workspaceFolder: string;
  folder: string;
}

const SESSION_COLUMNS =
  'id, folder, parent_id, is_fork, title, source, agent, model, permission, created, updated, completed, busy, outcome, error';

/** The first prompt of a scheduled run is the job's, and every other one the user's. */
const CONTINUED = `source = 'cron' AND is_fork = 0 AND EXISTS (
  SELECT 1 FROM message WHERE session_id = session.id AND role = 'user' LIMIT 1 OFFSET 1)`;

/**
 * Stores all sessions with their messages in one SQLite file. Messages and parts are stored as the JSON that clients
 * get, so that reading a long conversation is mostly copying text.
 */
export class SessionStore implements SessionRecords {
  private readonly database: Database;
  private readonly freedSpace: FreedSpace;
  /** The columns of run ends that could not be written. They override the row until the session's next run. */
  private readonly unstoredEnds = new Map<string, Row>();

  constructor(path: string) {
    // With a write-ahead log a commit costs microseconds, survives the end of the process, and readers never wait.
    this.database = new Database(path, [
      // Has to come first: the next two also need the file's lock.
      'busy_timeout = 5000',
      // Takes effect only while the file is empty.
      'auto_vacuum = INCREMENTAL',
      'journal_mode = WAL',
      'synchronous = NORMAL',
      // Overwrites what is deleted. Otherwise it could still be read in the file.
      'secure_delete = ON',
    ]);
    try {
      prepareSessionSchema(this.database);
      this.tryOut();
    } catch (error) {
      this.database.close();
      throw error;
    }
    this.freedSpace = new FreedSpace(this.database, () => this.openRuns().length === 0);
  }

  /** Throws when the file is damaged where every start or every prompt needs it. */
  private tryOut(): void {
    this.database.checkTable('session');
    try {
      this.transaction(() => {
        const { id } = this.create({ workspace: { id: '', directory: '' }, directory: '', title: '', permission: [] });
        this.putMessage(id, { id, sessionID: id, role: 'user', agent: '', time: { created: Date.now() } });
        this.putPart(id, { id, sessionID: id, messageID: id, type: 'text', text: '' });
        throw new Error('Undo all this');
      });
    } catch (error) {
      // A full disk or a locked file says nothing about the data.
      if (isDatabaseDamaged(error)) throw error;
    }
  }

  transaction<Result>(work: () => Result): Result {
    const ends = [...this.unstoredEnds];
    try {
      return this.database.transaction(work);
    } catch (error) {
      // A run that could not begin, because the disk is still full, has not replaced the end of the last one.
      for (const [sessionID, end] of ends) this.unstoredEnds.set(sessionID, end);
      throw error;
    }
  }

  close(): void {
    this.freedSpace.stop();
    this.database.close();
  }

  // Sessions

  create(session: NewSession): AgentSession {
    const id = newId('ses');
    const now = Date.now();
    const { workspace, directory, parentID } = session;
    const parent = parentID
      ? this.database.prepare('SELECT listed FROM session WHERE id = ?').get(parentID)
      : undefined;
    this.database
      .prepare(
        `INSERT INTO session (id, workspace_id, workspace_folder, folder, listed, parent_id, is_fork, title, title_key, source, agent, model,
           permission, created, updated) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(
        id,
        workspace.id,
        workspace.directory,
        directory,
        directory === workspace.directory || parent?.listed === 1 ? 1 : 0,
        parentID ?? null,
        session.isFork ? 1 : 0,
        session.title,
        titleKey(session.title),
        session.source ?? null,
        session.agent ?? null,
        session.model ? JSON.stringify(session.model) : null,
        JSON.stringify(session.permission),
        now,
        now,
      );
    const created = this.session(id);
    if (!created) throw new Error('A session vanished while it was made');
    return created;
  }

  session(sessionID: string): AgentSession | undefined {
    const row = this.database.prepare(`SELECT ${SESSION_COLUMNS} FROM session WHERE id = ?`).get(sessionID);
    return row && this.sessionOf(row);
  }

  addressOf(sessionID: string): SessionAddress | undefined {
    const row = this.database
      .prepare('SELECT workspace_id, workspace_folder, folder FROM session WHERE id = ?')
      .get(sessionID);
    return (
      row && {
        workspaceID: String(row.workspace_id),
        workspaceFolder: String(row.workspace_folder),
        folder: String(row.folder),
      }
    );
  }

  workspaceOf(sessionID: string): { id: string; directory: string } | undefined {
    const address = this.addressOf(sessionID);
    return address && { id: address.workspaceID, directory: address.workspaceFolder };
  }

  isBusy(sessionID: string): boolean {
    if (this.unstoredEnds.has(sessionID)) return false;
    return this.database.prepare('SELECT busy FROM session WHERE id = ?').get(sessionID)?.busy === 1;
  }

  busySessions(workspaceID: string): string[] {
    return this.database
      .prepare('SELECT id FROM session INDEXED BY session_busy WHERE busy = 1 AND workspace_id = ?')
      .all(workspaceID)
      .map((row) => String(row.id))
      .filter((id) => !this.unstoredEnds.has(id));
  }

  /** The sessions of a workspace's list, the last changed first. */
  list(workspaceID: string, query: SessionQuery): AgentSession[] {
    const included = query.includeIDs ?? [];
    const source =
      included.length === 0
        ? 'session WHERE workspace_id = ? AND listed = 1'
        : `session WHERE workspace_id = ? AND (listed = 1 OR id IN (
             WITH RECURSIVE included (id) AS (
               SELECT value FROM json_each(?)
               UNION SELECT session.id FROM session JOIN included ON session.parent_id = included.id
             ) SELECT id FROM included))`;
    return this.database
      .prepare(
        `SELECT ${SESSION_COLUMNS} FROM ${source}
         AND (? = 0 OR parent_id IS NULL) AND instr(title_key, ?) > 0
         ORDER BY updated DESC, id LIMIT ? OFFSET ?`,
      )
      .all(
        workspaceID,
        ...(included.length === 0 ? [] : [JSON.stringify(included)]),
        query.roots ? 1 : 0,
        titleKey(query.search ?? ''),
        query.limit ?? -1,
        query.start ?? 0,
      )
      .map((row) => this.sessionOf(row));
  }

  /** One page of all sessions of a workspace whose title holds the text, and the place where the next one begins. */
  search(
    workspaceID: string,
    text: string,
    limit: number,
    after?: PagePlace,
  ): { page: AgentSession[]; next?: PagePlace } {
    const page = this.database
      .prepare(
        `SELECT ${SESSION_COLUMNS}, ${CONTINUED} AS continued FROM session
         WHERE workspace_id = ? AND (updated < ? OR (updated = ? AND id > ?)) AND instr(title_key, ?) > 0
         ORDER BY updated DESC, id LIMIT ?`,
      )
      .all(
        workspaceID,
        after?.updated ?? Number.MAX_SAFE_INTEGER,
        after?.updated ?? Number.MAX_SAFE_INTEGER,
        after?.id ?? '',
        titleKey(text),
        limit,
      )
      .map((row) => this.sessionOf(row));
    const last = page.at(-1);
    return page.length < limit || !last ? { page } : { page, next: { updated: last.time.updated, id: last.id } };
  }

  rename(sessionID: string, title: string): void {
    this.database
      .prepare('UPDATE session SET title = ?, title_key = ? WHERE id = ?')
      .run(title, titleKey(title), sessionID);
  }

  setPermission(sessionID: string, rules: PermissionRule[]): void {
    this.database.prepare('UPDATE session SET permission = ? WHERE id = ?').run(JSON.stringify(rules), sessionID);
  }

  openRun(sessionID: string, choice: { agent: string; model?: ModelChoice }): void {
    this.database
      .prepare(
        `UPDATE session SET busy = 1, outcome = NULL, error = NULL, agent = ?, model = coalesce(?, model), updated = ?
         WHERE id = ?`,
      )
      .run(choice.agent, choice.model ? JSON.stringify(choice.model) : null, Date.now(), sessionID);
    this.unstoredEnds.delete(sessionID);
  }

  closeRun(sessionID: string, outcome: RunOutcome, error: string | undefined, now = Date.now()): void {
    this.database
      .prepare('UPDATE session SET busy = 0, outcome = ?, error = ?, completed = ? WHERE id = ?')
      .run(outcome, error ?? null, now, sessionID);
  }

  /** For a full disk: the session reads as idle in this process, and the next start settles its row. */
  closeRunInMemory(sessionID: string, outcome: RunOutcome, error: string | undefined): void {
    this.unstoredEnds.set(sessionID, { busy: 0, outcome, error: error ?? null, completed: Date.now() });
  }

  /** A session and the sub-agent sessions below it, deepest first. Forks are not among them. */
  withSubAgents(sessionID: string): AgentSession[] {
    const session = this.session(sessionID);
    if (!session) return [];
    const children = this.database.prepare('SELECT id FROM session WHERE parent_id = ? AND is_fork = 0').all(sessionID);
    return [...children.flatMap((child) => this.withSubAgents(String(child.id))), session];
  }

  /**
   * Deletes a session and the sub-agent sessions below it. A fork stays, without a parent. From then on the list shows
   * it also when it works in another folder, because nothing else leads to it.
   */
  delete(sessionID: string): void {
    this.database.transaction(() => {
      for (const { id } of this.withSubAgents(sessionID)) {
        this.database
          .prepare('DELETE FROM part_text WHERE part_number IN (SELECT number FROM part WHERE session_id = ?)')
          .run(id);
        for (const table of ['part', 'message', 'file_change']) {
          this.database.prepare(`DELETE FROM ${table} WHERE session_id = ?`).run(id);
        }
      }
      this.deleteWithoutContent(sessionID);
    });
    this.freedSpace.releaseSoon();
  }

  /** For a session whose messages are on damaged pages of the file, where they have to stay. */
  deleteWithoutContent(sessionID: string): void {
    this.database.transaction(() => {
      for (const { id } of this.withSubAgents(sessionID)) {
        this.database
          .prepare(
            `WITH RECURSIVE kept (id) AS (
               SELECT id FROM session WHERE parent_id = ?
               UNION SELECT session.id FROM session JOIN kept ON session.parent_id = kept.id
             ) UPDATE session SET listed = 1 WHERE id IN (SELECT id FROM kept)`,
          )
          .run(id);
        this.database.prepare('UPDATE session SET parent_id = NULL WHERE parent_id = ?').run(id);
        this.database.prepare('DELETE FROM session WHERE id = ?').run(id);
      }
    });
  }

  /** The sessions that are busy in the whole store. */
  openRuns(): string[] {
    return this.database
      .prepare('SELECT id FROM session WHERE busy = 1')
      .all()
      .map((row) => String(row.id));
  }

  // Messages

  lastUserMessageID(sessionID: string): string | undefined {
    const row = this.database
      .prepare("SELECT id FROM message WHERE session_id = ? AND role = 'user' ORDER BY number DESC LIMIT 1")
      .get(sessionID);
    return row && String(row.id);
  }

  messages(sessionID: string, range: MessageRange = {}): SessionMessage[] {
    return JSON.parse(this.messagesText(sessionID, range));
  }

  /** The messages as one JSON text: a snapshot of megabytes is joined from what is stored, not taken apart. */
  messagesText(sessionID: string, range: MessageRange = {}): string {
    const numberOf = (id?: string) => (id === undefined ? undefined : this.messageNumber(sessionID, id));
    const [after = 0, before = Number.MAX_SAFE_INTEGER] = [numberOf(range.after), numberOf(range.before)];
    const rows = this.database
      .prepare(
        `SELECT number, info FROM message WHERE session_id = ? AND number > ? AND number < ?
         ORDER BY number DESC LIMIT ?`,
      )
      .all(sessionID, after, before, range.limit ?? -1)
      .reverse();
    return `[${rows.map((row) => this.messageText(row)).join()}]`;
  }

  message(sessionID: string, messageID: string): SessionMessage | undefined {
    const row = this.database
      .prepare('SELECT number, info FROM message WHERE session_id = ? AND id = ?')
      .get(sessionID, messageID);
    return row && JSON.parse(this.messageText(row));
  }

  /** A time after that of every message the session has, so that messages keep their order when sorted by it. */
  nextMessageTime(sessionID: string, now = Date.now()): number {
    const last = this.database
      .prepare('SELECT created FROM message WHERE session_id = ? ORDER BY number DESC LIMIT 1')
      .get(sessionID);
    return Math.max(now, Number(last?.created ?? 0) + 1);
  }

  putMessage(sessionID: string, info: MessageInfo): void {
    this.database
      .prepare(
        `INSERT INTO message (session_id, id, role, created, info) VALUES (?, ?, ?, ?, ?)
         ON CONFLICT (session_id, id) DO UPDATE SET info = excluded.info`,
      )
      .run(sessionID, info.id, info.role, info.time.created, JSON.stringify(info));
    this.touch(sessionID);
  }

  removeMessage(sessionID: string, messageID: string): void {
    const number = this.messageNumber(sessionID, messageID);
    if (number === undefined) return;
    if (this.summary(sessionID)?.lastMessageID === messageID) this.endSummaryBefore(sessionID, number);
    this.database
      .prepare('DELETE FROM part_text WHERE part_number IN (SELECT number FROM part WHERE message_number = ?)')
      .run(number);
    this.database.prepare('DELETE FROM part WHERE message_number = ?').run(number);
    this.database.prepare('DELETE FROM message WHERE number = ?').run(number);
    this.touch(sessionID);
  }

  /** Writes a part whole. Text that was added to it before is part of the new record. */
  putPart(sessionID: string, part: MessagePart): void {
    const known = this.partNumber(sessionID, part.id);
    const record = JSON.stringify(part);
    if (known !== undefined) {
      this.database.prepare('UPDATE part SET record = ? WHERE number = ?').run(record, known);
      this.database.prepare('DELETE FROM part_text WHERE part_number = ?').run(known);
      return;
    }
    const message = this.messageNumber(sessionID, part.messageID);
    if (message === undefined) throw new Error(`Part ${part.id} belongs to no known message`);
    this.database
      .prepare('INSERT INTO part (session_id, message_number, id, record) VALUES (?, ?, ?, ?)')
      .run(sessionID, message, part.id, record);
  }

  /** Adds to the text of a part. False when there is no such part. */
  addText(sessionID: string, partID: string, text: string): boolean {
    const part = this.partNumber(sessionID, partID);
    if (part === undefined) return false;
    this.database.prepare('INSERT INTO part_text (part_number, text) VALUES (?, ?)').run(part, text);
    return true;
  }

  removePart(sessionID: string, partID: string): void {
    const part = this.partNumber(sessionID, partID);
    if (part === undefined) return;
    this.database.prepare('DELETE FROM part_text WHERE part_number = ?').run(part);
    this.database.prepare('DELETE FROM part WHERE number = ?').run(part);
  }

  recordPrompt(sessionID: string, messageID: string, wishes: PromptWishes): void {
    this.database
      .prepare('UPDATE message SET prompt = ? WHERE session_id = ? AND id = ?')
      .run(JSON.stringify(wishes), sessionID, messageID);
  }

  promptWishes(sessionID: string, messageID: string): PromptWishes | undefined {
    const row = this.database
      .prepare('SELECT prompt FROM message WHERE session_id = ? AND id = ?')
      .get(sessionID, messageID);
    return parsed<PromptWishes>(row?.prompt);
  }

  modelData(sessionID: string, messageID: string): ModelData | undefined {
    const row = this.database
      .prepare('SELECT model_data FROM message WHERE session_id = ? AND id = ?')
      .get(sessionID, messageID);
    return parsed<ModelData>(row?.model_data);
  }

  setModelData(sessionID: string, messageID: string, data: ModelData): void {
    this.database
      .prepare('UPDATE message SET model_data = ? WHERE session_id = ? AND id = ?')
      .run(JSON.stringify(data), sessionID, messageID);
  }

  // The other data of a session, beside its messages

  todos(sessionID: string): Todo[] {
    const row = this.database.prepare('SELECT todos FROM session WHERE id = ?').get(sessionID);
    return parsed<Todo[]>(row?.todos) ?? [];
  }

  setTodos(sessionID: string, todos: Todo[]): void {
    this.database.prepare('UPDATE session SET todos = ? WHERE id = ?').run(JSON.stringify(todos), sessionID);
  }

  summary(sessionID: string): ContextSummary | undefined {
    const row = this.database.prepare('SELECT summary FROM session WHERE id = ?').get(sessionID);
    return parsed<ContextSummary>(row?.summary);
  }

  setSummary(sessionID: string, summary: ContextSummary): void {
    this.database.prepare('UPDATE session SET summary = ? WHERE id = ?').run(JSON.stringify(summary), sessionID);
  }

  recordFileChange(sessionID: string, change: FileChange): void {
    // The first "before" of a turn stays, the last "after" holds.
    this.database
      .prepare(
        `INSERT INTO file_change (session_id, message_id, file, before, after) VALUES (?, ?, ?, ?, ?)
         ON CONFLICT (session_id, message_id, file) DO UPDATE SET after = excluded.after`,
      )
      .run(sessionID, change.userMessageID, change.file, change.before, change.after);
  }

  /** The user messages in whose turns files were changed, oldest first. */
  turnsWithChanges(sessionID: string): string[] {
    return this.database
      .prepare(
        `SELECT message_id FROM file_change WHERE session_id = ? AND before IS NOT after
         GROUP BY message_id ORDER BY min(number)`,
      )
      .all(sessionID)
      .map((row) => String(row.message_id));
  }

  /** What changed in one turn, or since the session began. */
  diff(sessionID: string, userMessageID?: string): FileDiff[] {
    const rows = this.database
      .prepare(
        `SELECT file, before, after FROM file_change WHERE session_id = ? AND (? IS NULL OR message_id = ?)
         ORDER BY number`,
      )
      .all(sessionID, userMessageID ?? null, userMessageID ?? null);
    const changes = new Map<string, { before: Row[string]; after: Row[string] }>();
    for (const row of rows) {
      const first = changes.get(String(row.file));
      changes.set(String(row.file), { before: first ? first.before : (row.before ?? null), after: row.after ?? null });
    }
    return [...changes].flatMap(([file, { before, after }]) => {
      if (before === after) return [];
      const texts = { before: before === null ? '' : String(before), after: after === null ? null : String(after) };
      const status = after === null ? 'deleted' : before === null ? 'added' : 'modified';
      return [{ file, ...texts, ...countLineChanges(texts.before, texts.after ?? ''), status } satisfies FileDiff];
    });
  }

  /** Takes over what was changed in the turns of the given messages, under their new ids. */
  copyFileChanges(from: string, to: string, newIDs: ReadonlyMap<string, string>): void {
    const copy = this.database.prepare(
      `INSERT INTO file_change (session_id, message_id, file, before, after)
       SELECT ?, ?, file, before, after FROM file_change WHERE session_id = ? AND message_id = ? ORDER BY number`,
    );
    const turns = this.database
      .prepare(
        'SELECT message_id, min(number) AS first FROM file_change WHERE session_id = ? GROUP BY message_id ORDER BY first',
      )
      .all(from);
    for (const { message_id: turn } of turns) {
      const newID = newIDs.get(String(turn));
      if (newID) copy.run(to, newID, from, turn ?? null);
    }
  }

  private messageText(row: Row): string {
    const parts = this.database
      .prepare(
        `SELECT record, (SELECT group_concat(text, '' ORDER BY number) FROM part_text WHERE part_number = part.number) AS more
         FROM part WHERE message_number = ? ORDER BY number`,
      )
      .all(row.number ?? null);
    return `{"info":${row.info},"parts":[${parts.map(partText).join()}]}`;
  }

  private sessionOf(row: Row): AgentSession {
    const end = this.unstoredEnds.get(String(row.id));
    return sessionOf(end ? { ...row, ...end } : row);
  }

  /** A summary whose last message is missing would be sent together with the whole history. */
  private endSummaryBefore(sessionID: string, number: number): void {
    const summary = this.summary(sessionID);
    const previous = this.database
      .prepare('SELECT id FROM message WHERE session_id = ? AND number < ? ORDER BY number DESC LIMIT 1')
      .get(sessionID, number);
    if (summary && previous) this.setSummary(sessionID, { ...summary, lastMessageID: String(previous.id) });
    else this.database.prepare('UPDATE session SET summary = NULL WHERE id = ?').run(sessionID);
  }

  private messageNumber(sessionID: string, messageID: string): number | undefined {
    const row = this.database
      .prepare('SELECT number FROM message WHERE session_id = ? AND id = ?')
      .get(sessionID, messageID);
    return row && Number(row.number);
  }

  private partNumber(sessionID: string, partID: string): number | undefined {
    const row = this.database.prepare('SELECT number FROM part WHERE session_id = ? AND id = ?').get(sessionID, partID);
    return row && Number(row.number);
  }

  private touch(sessionID: string): void {
    this.database.prepare('UPDATE session SET updated = max(updated, ?) WHERE id = ?').run(Date.now(), sessionID);
  }
}

/** The last entry of a page of search results. */
export interface PagePlace {
  updated: number;
  id: string;
}

function sessionOf(row: Row): AgentSession {
  const session: AgentSession = {
    id: String(row.id),
    title: String(row.title),
    directory: String(row.folder),
    permission: parsed<PermissionRule[]>(row.permission) ?? [],
    time: { created: Number(row.created), updated: Number(row.updated) },
  };
  if (row.parent_id) session.parentID = String(row.parent_id);
  if (row.is_fork === 1) session.isFork = true;
  if (row.source) session.source = String(row.source);
  if (row.continued === 1) session.continued = true;
  if (row.agent) session.agent = String(row.agent);
  if (row.model) session.model = parsed<ModelChoice>(row.model);
  if (row.completed) session.time.completed = Number(row.completed);
  if (typeof row.busy === 'number') session.status = { type: row.busy === 1 ? 'busy' : 'idle' };
  if (row.outcome) session.outcome = row.outcome as RunOutcome;
  if (row.error) session.error = String(row.error);
  return session;
}

/** Reads a column that only this file writes. */
function parsed<Value>(column: Row[string] | undefined): Value | undefined {
  return typeof column === 'string' ? JSON.parse(column) : undefined;
}

function partText(row: Row): string {
  if (row.more === null) return String(row.record);
  const part = JSON.parse(String(row.record));
  return JSON.stringify({ ...part, text: `${part.text}${row.more}` });
}

/** The form of a title for searches. SQLite itself ignores the case of English letters only. */
function titleKey(text: string): string {
  return searchForm(text);
}
