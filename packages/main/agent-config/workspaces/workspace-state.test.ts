/*
 * Runs the workspace list against real files in throwaway home folders, mostly through the bundle
 * that `listIn` returns. A typical test changes the list, damages or moves something on disk, then
 * checks both the answers in memory and what a second opening of the same home reads back. Order
 * matters in many expectations, because asking for the names goes through `bootstrap`, which
 * reads, repairs and writes the file.
 */
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { readJson, readText, testLog, writeFiles } from '../testing/test-host.ts';
import { openWorkspaceState } from './workspace-state.ts';

const LIST = 'data/config/velmor-workspaces.json';
/**
 * The constructor looks for this suffix beside the list, and only there, so a request takes effect
 * at the next opening.
 */
const REQUEST = `${LIST}.pending-plan-recovery.json`;

/**
 * Calling it again with the same home acts as a restart: the new state knows only what reached the
 * disk.
 */
function listIn(home = testFolder()) {
  const log = testLog();
  const state = openWorkspaceState(join(home, 'data'), home, log);
  const config = join(home, 'data', 'config');
  return {
    home,
    log,
    state,
    create: (name: string, preset?: string) => state.createWorkspace(join(home, name), name, preset).workspace.id,
    names: () => state.bootstrap().workspaces.map(({ name }) => name),
    // Gives the contents and not the names, since a copy's name can hold a time stamp.
    backups: () => readdirSync(config).flatMap((name) => (name.endsWith('.bak') ? [readText(config, name)] : [])),
  };
}

// The first text is no JSON at all. The second parses, but its `workspaces` is no array, so the
// list is refused as a whole.
test.each(['{ "workspaces": [{ "name": "half', '{ "workspaces": {} }'])(
  'the unreadable list %s counts as empty and is kept beside the new one',
  (text) => {
    const { names, backups } = listIn(writeFiles(testFolder(), { [LIST]: text }));
    // The first call writes a fresh list and the second reads it. A second copy would show up in
    // the next expectation.
    expect([names(), names()]).toEqual([[], []]);
    expect(backups()).toEqual([text]);
  },
);

test('a list that is damaged or deleted while the program runs is written again', () => {
  const { create, names, home, backups } = listIn();
  create('a');
  writeFiles(home, { [LIST]: '{ "half' });
  // `names()` has to run first: its `bootstrap` finds the damage, falls back to the records in
  // memory and writes them again.
  expect([names(), backups()]).toEqual([['a'], ['{ "half']]);
  rmSync(join(home, LIST));
  expect([names(), listIn(home).names()]).toEqual([['a'], ['a']]);
});

test('another spelling of a folder selects its record and changes nothing in it', () => {
  const { state, home, create } = listIn();
  const id = create('a');
  state.updatePermissionMode(id, 'smart');
  create('b');
  // The path resolves to the folder of `a`, so the id is the same. `b` was selected until now,
  // which makes `selectedId` prove the new selection.
  const again = state.createWorkspace(`${home}/b/../a/`, 'other', 'science', 'allow');
  expect(again).toMatchObject({ selectedId: id, workspace: { name: 'a', preset: 'default', permissionMode: 'smart' } });
  // `isNew` lives only in the memory of the state that created the record, so a reopened list
  // lacks it.
  expect(listIn(home).state.getWorkspace(id)).toEqual({ ...again.workspace, isNew: undefined });
});

test('a change that cannot be written is not made, also not by the next one', () => {
  const { state, home, create, names } = listIn();
  const id = create('a');
  state.updatePermissionMode(id, 'smart');
  const told: string[] = [];
  state.addListListener({ onAdded: ({ name }) => told.push(name), onRemoved: (removed) => told.push(removed) });
  // Nothing can be written while a folder has the name of the temporary file.
  const obstacle = join(home, `${LIST}.tmp`);
  mkdirSync(obstacle);
  for (const change of [() => state.updatePermissionMode(id, 'allow'), () => create('b'), () => state.forget(id)])
    expect(change).toThrow();
  rmSync(obstacle, { recursive: true });
  // This save succeeds and would also store the three failed changes if they had stayed in memory.
  // `told` stays empty because listeners are called after the save.
  state.updateDisplayName(id, 'A');
  expect([state.getWorkspace(id)?.permissionMode, names(), told]).toEqual(['smart', ['a'], []]);
});

test('five sessions can be pinned, each once', () => {
  const { state, create, home } = listIn();
  const id = create('a');
  const pin = (sessionId: string, title = '') => state.pinSession(id, { sessionId, title, timeUpdated: 1 });
  for (const session of '12345') pin(session);
  const before = state.getPinnedSessions(id);
  expect(() => pin('6')).toThrow('Pin limit reached (5); cannot pin more sessions');
  // The list is full, yet this passes: an existing pin is looked up before the limit is checked,
  // and it keeps its place and `pinnedAt`.
  pin('2', 'New');
  expect(listIn(home).state.getPinnedSessions(id)).toEqual(
    before.map((old) => (old.sessionId === '2' ? { ...old, title: 'New' } : old)),
  );
  for (const session of '12345') state.unpinSession(id, session);
  expect(state.getWorkspace(id)).not.toHaveProperty('pinnedSessions');
  expect(() => state.unpinSession('ws_0', '1')).toThrow('Workspace not found: ws_0');
});

test('a workspace stays with all its settings while its folder is away, and only the user removes it', () => {
  const { state, create, home } = listIn();
  const [first = '', second = '', third = ''] = ['a', 'b', 'c'].map((name) => create(name));
  state.setRuntimeActive(third);
  state.updatePermissionMode(third, 'smart');
  state.pinSession(third, { sessionId: 'ses_1', title: 'Plan', timeUpdated: 1 });
  const before = state.bootstrap();
  renameSync(join(home, 'c'), join(home, 'elsewhere'));
  expect(state.bootstrap()).toEqual(before);
  expect(existsSync(join(home, 'c'))).toBe(false);

  // `c` was both selected and watched. The selection falls to the first record left, and the
  // watched id then follows the selection.
  expect(state.forget(third)).toMatchObject({ selectedId: first, watchedId: first });
  expect(state.forget(first)).toMatchObject({ selectedId: second, watchedId: second });
  expect(state.forget(second)).toEqual({ workspaces: [], selectedId: '', watchedId: null });
  expect([existsSync(join(home, 'a')), state.hasCreatedWorkspace()]).toEqual([true, true]);
});

const RECORD = { id: 'ws_1', name: 'a', path: '/a', preset: 'default', workspaceType: 'local', permissionMode: 'ask' };
const PIN = { sessionId: 'ses_1', title: 'Plan', timeUpdated: 1, pinnedAt: 1 };
// Without a usable id, name or path a record is dropped; other wrong fields are replaced one by
// one. A wrong mode becomes `smart`, although a missing one becomes `allow`.
test.each<[damaged: unknown, read: object[]]>([
  [null, []],
  ['text', []],
  [{ ...RECORD, id: 7 }, []],
  [{ ...RECORD, path: ['/a'] }, []],
  [{ ...RECORD, permissionMode: 'Ask' }, [{ ...RECORD, permissionMode: 'smart' }]],
  [{ ...RECORD, displayName: {}, preset: 1 }, [{ ...RECORD, displayName: null }]],
  [{ ...RECORD, pinnedSessions: [null, PIN] }, [{ ...RECORD, pinnedSessions: [PIN] }]],
])('of the damaged record %j, what is sound is used, and the file is kept', (damaged, read) => {
  // `later` has no rule of its own and must come through unchanged.
  const sound = { ...RECORD, id: 'ws_2', later: { version: 2 } };
  const list = JSON.stringify({ selectedWorkspaceId: null, workspaces: [damaged, sound] });
  const { state, backups } = listIn(writeFiles(testFolder(), { [LIST]: list }));
  expect(state.bootstrap()).toMatchObject({ workspaces: [...read, sound], selectedId: '' });
  expect([state.bootstrap().workspaces.length, backups()]).toEqual([read.length + 1, [list]]);
});

test('a preset protects its workspace until the next bootstrap makes it an ordinary one', () => {
  const { state, create, home } = listIn();
  const id = create('a', 'science');
  const metadata = 'a/.zarn/velmorwork.json';
  writeFiles(home, { [metadata]: { ...readJson(home, metadata), injectVersion: 21 } });
  state.updatePresetState(id, { presetVersion: '1' });
  // This must come before any `bootstrap`, which would turn the preset into `default` and so allow
  // the removal.
  expect(() => state.forget(id)).toThrow('Preset workspace cannot be removed: science');

  expect(state.bootstrap().workspaces[0]).not.toHaveProperty('presetVersion');
  const { workspace, injectVersion } = readJson(home, metadata);
  expect([workspace.name, workspace.preset, injectVersion]).toEqual(['a', 'default', undefined]);
  expect(state.updateDisplayName(id, ' Mine ').workspaces[0]?.displayName).toBe('Mine');
});

test('a folder whose agent folder is a link joins the list, and nothing is written through the link', () => {
  const { home, create, names } = listIn(writeFiles(testFolder(), { 'clone/README.md': '' }));
  const outside = testFolder();
  // The link must exist before `create`, which writes the metadata while it makes the folder.
  symlinkSync(outside, join(home, 'clone', '.zarn'));
  create('clone');
  expect([names(), readdirSync(outside)]).toEqual([['clone'], []]);
});

test('the list of an earlier version moves out of the home folder, with what we do not know in it', () => {
  const stored = { workspaces: [{ id: 'r', name: 'remote', workspaceType: 'remote', path: '/gone' }], later: 1 };
  const { home, names } = listIn(writeFiles(testFolder(), { 'velmor-workspaces.json': stored }));
  // `later` is read after `names()` has rewritten the file, so it survived a full round. The lone
  // `data` shows that the old list was moved, not copied.
  expect([names(), readJson(home, LIST).later, readdirSync(home)]).toEqual([['remote'], 1, ['data']]);
});

// Three entries are requested but two imported, because the folder of `a` is already listed. In
// the other rows the bad last entry also holds back the sound `b`.
test.each([
  [{}, ['a', 'b', 'c'], 'Imported 2'],
  [{ path: 'c' }, ['a'], 'Invalid recovery workspace'],
  [{ path: '/not/there' }, ['a'], 'Recovery directory unavailable'],
  [{ id: 'b' }, ['a'], 'Recovery ID conflict: b'],
])('a recovery request whose last entry has %j is applied whole or not at all', (change, after, line) => {
  const { home, create } = listIn(writeFiles(testFolder(), { 'b/x': '', 'c/x': '' }));
  create('a');
  const entry = (name: string) => ({ workspaceType: 'local', id: name, name, path: join(home, name) });
  writeFiles(home, { [REQUEST]: { version: 1, workspaces: [entry('a'), entry('b'), { ...entry('c'), ...change }] } });
  const { names, backups, log } = listIn(home);
  const applied = after.length > 1;
  // An import first copies the old list and finally deletes the request. A refused one leaves no
  // copy and keeps the request.
  expect([names(), backups().length, existsSync(join(home, REQUEST))]).toEqual([after, applied ? 1 : 0, !applied]);
  expect(log.text).toContain(line);
});
