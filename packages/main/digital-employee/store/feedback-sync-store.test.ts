/*
 * Checks how a workspace's feedback source and reading position are stored: the cursor moves only
 * forward, and the source can change only while nothing has been read. Each test opens a database
 * file of its own, which is closed when the test ends.
 */
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { openEmployeeDatabase } from './database.ts';
import { FeedbackSyncStore } from './feedback-sync-store.ts';

function openStore() {
  const database = openEmployeeDatabase(join(testFolder(), 'velmor.sqlite'));
  onTestFinished(() => database.close());
  return { database, store: new FeedbackSyncStore(database) };
}

it('moves a workspace’s cursor forward only, and keeps its source', () => {
  const { store } = openStore();
  expect(store.getFeedbackSyncConfig('ws')).toMatchObject({ afterId: 0, latestInitialized: false });
  expect(store.getFeedbackSyncConfig('ws')).not.toHaveProperty('sourceIdentity');
  store.bindFeedbackSource('ws', 'crm');
  // The cursor is floored to 7, and the 3 below loses against it. The second call leaves out both
  // flags: hasMore falls back to false, while latestInitialized stays true.
  store.updateFeedbackSyncCursor('ws', 7.9, true, true);
  store.updateFeedbackSyncCursor('ws', 3);
  const expected = { sourceIdentity: 'crm', afterId: 7, hasMore: false, latestInitialized: true, enabled: false };
  expect(store.getFeedbackSyncConfig('ws')).toMatchObject(expected);
  expect(store.getFeedbackSyncConfig('other').afterId).toBe(0);
});

it('refuses another source once the workspace has read from one', () => {
  const { database, store } = openStore();
  store.bindFeedbackSource('ws', 'first');
  store.bindFeedbackSource('ws', 'second');
  // The cursor stays at 0 here, so the flag alone marks the workspace as read.
  store.updateFeedbackSyncCursor('ws', 0, false, true);
  store.bindFeedbackSource('ws', 'second');
  expect(() => store.bindFeedbackSource('ws', 'first')).toThrow('当前工作区已绑定其他反馈来源');

  // This workspace has no stored source and counts as bound to the built-in one. Its feedback item
  // alone shows that it has read.
  database.exec(`INSERT INTO work_items (id, workspace_id, type, source_type, source_key, title, status, created_at, updated_at)
    VALUES ('1', 'old', 'bug', 'feedback', 'FEEDBACK-1', 'Title', 'NEW', 'then', 'then')`);
  expect(() => store.bindFeedbackSource('old', 'first')).toThrow('当前工作区已绑定其他反馈来源');
});
