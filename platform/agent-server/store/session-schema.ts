/*
 * Brings the SQLite file of the session store to the current table layout. The position of a step
 * in the list is the version it starts from, and the file carries its own version in user_version.
 * Opening a store runs the steps that the file still lacks, in order, and then notes the new
 * version. A file with a higher version than there are steps is refused.
 */
import { NEWER_SESSION_STORE } from '@velmor/shared/database-faults';
import type { Database } from './database.ts';

/** Each step updates a file of the previous version. Never change a released step. */
const STEPS = [
  `
  CREATE TABLE session (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL,
    workspace_folder TEXT NOT NULL,
    folder TEXT NOT NULL,
    -- Whether the workspace's list shows it: it, or a session above it, works in the workspace folder itself.
    listed INTEGER NOT NULL,
    parent_id TEXT,
    is_fork INTEGER NOT NULL,
    title TEXT NOT NULL,
    title_key TEXT NOT NULL,
    source TEXT,
    agent TEXT,
    model TEXT,
    permission TEXT NOT NULL,
    created INTEGER NOT NULL,
    updated INTEGER NOT NULL,
    completed INTEGER,
    -- NULL until the first prompt.
    busy INTEGER,
    outcome TEXT,
    error TEXT,
    todos TEXT,
    summary TEXT
  );
  CREATE INDEX session_listed ON session (workspace_id, listed, updated DESC, id);
  CREATE INDEX session_of_workspace ON session (workspace_id, updated DESC, id);
  CREATE INDEX session_children ON session (parent_id) WHERE parent_id IS NOT NULL;
  CREATE INDEX session_busy ON session (busy) WHERE busy = 1;

  CREATE TABLE message (
    number INTEGER PRIMARY KEY,
    session_id TEXT NOT NULL,
    id TEXT NOT NULL,
    role TEXT NOT NULL,
    created INTEGER NOT NULL,
    info TEXT NOT NULL,
    prompt TEXT
  );
  CREATE UNIQUE INDEX message_by_id ON message (session_id, id);
  CREATE INDEX message_in_order ON message (session_id, number);

  CREATE TABLE part (
    number INTEGER PRIMARY KEY,
    session_id TEXT NOT NULL,
    message_number INTEGER NOT NULL,
    id TEXT NOT NULL,
    record TEXT NOT NULL
  );
  CREATE UNIQUE INDEX part_by_id ON part (session_id, id);
  CREATE INDEX part_in_order ON part (message_number, number);

  -- Text that arrived after the part was last written whole. Adding a row costs the same however long the text is.
  CREATE TABLE part_text (
    number INTEGER PRIMARY KEY,
    part_number INTEGER NOT NULL,
    text TEXT NOT NULL
  );
  CREATE INDEX part_text_in_order ON part_text (part_number, number);

  CREATE TABLE file_change (
    number INTEGER PRIMARY KEY,
    session_id TEXT NOT NULL,
    message_id TEXT NOT NULL,
    file TEXT NOT NULL,
    before TEXT,
    after TEXT
  );
  CREATE UNIQUE INDEX file_change_of_turn ON file_change (session_id, message_id, file);
  `,
  // What only the model gets of a message. It is never sent to the pages.
  'ALTER TABLE message ADD COLUMN model_data TEXT',
];

/**
 * A new file has user_version 0 and gets both steps. A file at version 1 gets just the added
 * column, because slice(1) leaves out the CREATE statements, and ends at version 2.
 */
export function prepareSessionSchema(database: Database): void {
  const version = Number(database.prepare('PRAGMA user_version').get()?.user_version ?? 0);
  // This comes before any write, so the file of a newer program stays as it is.
  if (version > STEPS.length) throw new Error(NEWER_SESSION_STORE);
  if (version === STEPS.length) return;
  // Steps and version number are committed together. With tables but the old number, the next
  // start would run CREATE TABLE again and fail.
  database.transaction(() => {
    for (const step of STEPS.slice(version)) database.execute(step);
    database.execute(`PRAGMA user_version = ${STEPS.length}`);
  });
}
