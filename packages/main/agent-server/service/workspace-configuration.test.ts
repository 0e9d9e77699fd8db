/*
 * Checks how the permission mode in a workspace's record, the rules in the workspace's own file
 * and the list of modes outside it are kept in agreement. Each test sets up a workspace in a
 * temporary home, changes its file or folder by hand, and then runs a start or a user's choice. A
 * stricter mode in the file goes into the record at a start, while a wider one has to come from a
 * choice. The remaining tests take something away, such as the record, a readable file, write
 * access or the folder itself, and expect no wider access as a result.
 */
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PermissionMode } from '@velmor/shared/actions/workspace';
import { isAway } from '@velmor/shared/away-folder';
import { expect, test } from 'vitest';
import { readJson, readText, testHost, writeFiles } from '../../agent-config/testing/test-host.ts';
import { openWorkspaceState } from '../../agent-config/workspaces/workspace-state.ts';
import { modeOfPermission, permissionForMode } from '../../agent-config/writer/permission-modes.ts';
import { testFolder } from '../../core/testing/test-folder.ts';
import { WorkspaceConfiguration } from './workspace-configuration.ts';

const FILE = '.zarn/zarn.jsonc';

/** A listed workspace whose configuration was written once. */
function workspaceIn(mode: PermissionMode) {
  const host = testHost();
  const { home, userDataFolder, injector, log } = host;
  const state = openWorkspaceState(userDataFolder, home, log);
  const layout = { configDir: join(home, 'config'), env: {} };
  const repair = { fullResetConfigFile: () => false };
  const environment = { getEngineLayout: () => layout };
  // The constructor reads the list of modes from disk, so each call stands for a new start of the
  // program and sees what was written before it.
  const start = (list = state) => new WorkspaceConfiguration(injector, repair, environment, () => list, isAway, log);
  const configuration = start();
  const path = join(home, 'project');
  const { workspace } = state.createWorkspace(path, 'project', 'default', mode);
  // Needs the record from the line above: without one, the mode would be read from the folder's
  // own file.
  configuration.injectWorkspaceConfig(path);
  return {
    path,
    state,
    configuration,
    onFileSetAside: injector.onFileSetAside.bind(injector),
    start: () => configuration.bringUpToDate(workspace),
    // Replaces just the rules and keeps the file's other fields.
    write: (permission: unknown) => writeFiles(path, { [FILE]: { ...readJson(path, FILE), permission } }),
    written: () => readJson(path, FILE).permission,
    mode: () => state.getWorkspace(workspace.id)?.permissionMode,
    /** The next start of the program, with a damaged list. */
    startWithoutRecords: () => start(openWorkspaceState(testFolder(), home, log)),
    rulesFile: join(layout.configDir, 'workspace-permissions.json'),
    // Undefined for full access, which has no entry in this list.
    chosenElsewhere: () => readJson(layout.configDir, 'workspace-permissions.json')[path],
    choose(chosen: PermissionMode) {
      // Has to run before the record changes. Afterwards the new mode would count as the earlier
      // one, and the rules of the old mode could not be told from the user's own.
      const before = configuration.readRules(state.getWorkspace(workspace.id) ?? workspace);
      state.updatePermissionMode(workspace.id, chosen);
      return configuration.writeChosenMode(path, before);
    },
  };
}

/**
 * The rules of "ask" for another home folder and without their catch-all entry. A start must still
 * recognize them as "ask" and write the entry again.
 */
const { '*': _, ...earlierRules } = permissionForMode('ask', '/home/other') as Record<string, unknown>;
// In the second row, the file's catch-all "deny" is stricter than the record's "allow", so the
// record becomes "deny". In the last two rows the file is wider than "ask", and the record wins.
test.each<[PermissionMode, written: unknown, after: PermissionMode]>([
  ['allow', 'ask', 'ask'],
  ['allow', { '*': 'deny' }, 'deny'],
  ['allow', earlierRules, 'ask'],
  ['smart', 'ask', 'ask'],
  ['ask', 'allow', 'ask'],
  ['ask', permissionForMode('smart'), 'ask'],
])('in mode %s, the start makes of a written %j the mode %s, and the user can widen it', (mode, written, after) => {
  const workspace = workspaceIn(mode);
  workspace.write(written);
  workspace.start();
  expect([workspace.mode(), workspace.written()]).toEqual([after, workspace.chosenElsewhere()]);
  expect(workspace.written()).toMatchObject({ '*': after, bash: after });

  expect(workspace.choose('allow')).toBe(true);
  // Another start must not undo the choice: the file now says "allow" too, so there is nothing
  // stricter to take over.
  workspace.start();
  expect([workspace.mode(), workspace.written()]).toEqual(['allow', 'allow']);
});

const smart = permissionForMode('smart') as Record<string, unknown>;
const readers = ['read', 'glob', 'grep', 'list'];
const onlyReading = Object.fromEntries(
  Object.keys(smart).map((tool) => [tool, readers.includes(tool) ? 'allow' : 'deny']),
);
const push = { 'git push*': 'deny' };
const onlyGit = { '*': 'deny', 'git *': 'allow' };
/**
 * The same entries as in `onlyGit`, but with the catch-all last. Sorting or merging them would
 * change what the rules mean.
 */
const notEvenGit = { 'git *': 'allow', '*': 'deny' };
const exception = { 'git *': 'deny', 'git status*': 'allow' };
// The last two columns are the file after a choice of "smart" and of "allow". In the first row the
// catch-all for commands changes from "allow" to "ask" and back, while the refused push stays.
test.each<[name: string, from: PermissionMode, rules: object, inSmart: object, inAllow: object]>([
  [
    'for some commands',
    'allow',
    { bash: { '*': 'allow', ...push } },
    { ...smart, bash: { '*': 'ask', ...push } },
    { bash: { '*': 'allow', ...push } },
  ],
  [
    'for some commands of a mode that asks for all',
    'smart',
    { ...smart, bash: { '*': 'ask', ...push } },
    { ...smart, bash: { '*': 'ask', ...push } },
    { bash: { '*': 'allow', ...push } },
  ],
  [
    'with an exception',
    'allow',
    { bash: { '*': 'allow', ...exception } },
    { ...smart, bash: { '*': 'ask', ...exception } },
    { bash: { '*': 'allow', ...exception } },
  ],
  ['for all other commands', 'allow', { bash: onlyGit }, { ...smart, bash: onlyGit }, { bash: onlyGit }],
  ['in their order', 'allow', { bash: notEvenGit }, { ...smart, bash: notEvenGit }, { bash: notEvenGit }],
  [
    'for some files',
    'allow',
    { read: { '*.env': 'deny' } },
    { ...smart, read: { '*': 'allow', '*.env': 'deny' } },
    { read: { '*': 'allow', '*.env': 'deny' } },
  ],
  ['for all but a few tools', 'smart', onlyReading, onlyReading, onlyReading],
  [
    'among those of the mode',
    'smart',
    { ...smart, edit: 'deny', webfetch: 'deny' },
    { ...smart, edit: 'deny', webfetch: 'deny' },
    { edit: 'deny', webfetch: 'deny' },
  ],
])("the user's own restrictions %s stay at the start and in every mode", (_, from, rules, inSmart, inAllow) => {
  const workspace = workspaceIn(from);
  // As text, because the order of the rules counts.
  const written = () => JSON.stringify(workspace.written());
  workspace.write(rules);
  workspace.start();
  // The start returns early if the file is current and its mode equals the record's. This call
  // writes in any case, and must give back the user's rules unchanged.
  workspace.configuration.injectWorkspaceConfig(workspace.path);
  expect([workspace.mode(), written()]).toEqual([from, JSON.stringify(rules)]);
  // The second "allow" matters: by then the file also holds the questions of "smart", which have
  // to go while the user's restrictions stay.
  for (const mode of ['allow', 'smart', 'allow'] as const) {
    workspace.choose(mode);
    expect(written()).toBe(JSON.stringify(mode === 'smart' ? inSmart : inAllow));
    // The outside list holds the plain rules of the mode, without the user's own restrictions.
    expect(workspace.chosenElsewhere()).toEqual(mode === 'smart' ? smart : undefined);
  }
});

test('full access asks for nothing when the user has only allowed more than the mode before', () => {
  const workspace = workspaceIn('smart');
  workspace.write({ ...smart, write: 'allow', bash: { '*': 'ask', 'git status*': 'allow' } });
  workspace.choose('allow');
  expect(workspace.written()).toBe('allow');
});

test('a misspelt restriction counts as a refusal, and the others stay', () => {
  const workspace = workspaceIn('smart');
  workspace.write({ ...smart, edit: 'denied', bash: push });
  workspace.start();
  workspace.choose('allow');
  expect(workspace.written()).toEqual({ edit: 'deny', bash: { '*': 'allow', ...push } });
});

// Rules count as "smart" if reading is allowed and edit, write and bash all ask, as in the third
// row. Its questions therefore belong to the mode and go with "allow". The second row allows bash,
// so it is shown as "allow", and its questions stay as the user's own.
test.each<[shown: PermissionMode, name: string, rules: object, inAllow: object]>([
  ['allow', 'only allow reading', onlyReading, onlyReading],
  ['allow', 'allow commands', { ...smart, bash: 'allow' }, { ...smart, bash: 'allow' }],
  ['smart', 'ask for changes and commands', { ...smart, webfetch: 'deny' }, { webfetch: 'deny' }],
])('the mode is shown as %s when rules that %s come with a folder', (shown, _, rules, inAllow) => {
  const { path, configuration, write, written, choose } = workspaceIn('allow');
  write(rules);
  expect(configuration.effectivePermissionMode({ path, permissionMode: 'allow' })).toBe(shown);
  choose('allow');
  expect(written()).toEqual(inAllow);
});

// The missing comma breaks the first text, so its refusal of bash is lost and "smart" at least
// asks for commands. "ask" is stricter already and stays. The last two texts hold no sign of a
// restriction, so "allow" stays.
test.each<[text: string, PermissionMode, after: PermissionMode]>([
  ['{ "permission": { "bash": "deny" } "mcp": {} }', 'allow', 'smart'],
  ['{ "permission": { "bash": "deny" } "mcp": {} }', 'ask', 'ask'],
  ['{ "permission": "allow" "mcp": {} }', 'allow', 'allow'],
  ['{ "mcp": {', 'allow', 'allow'],
])('the unreadable %s is set aside, the user is told, and the mode %s becomes %s', (text, mode, after) => {
  const workspace = workspaceIn(mode);
  const reported: string[] = [];
  workspace.onFileSetAside((copy) => reported.push(readText(copy)));
  writeFiles(workspace.path, { [FILE]: text });
  workspace.start();
  expect([reported, workspace.mode(), modeOfPermission(workspace.written())]).toEqual([[text], after, after]);
});

// The result is the stricter of the file and the outside list. In the third row the list has no
// entry, which means "allow", so the file's "ask" decides.
test.each<[chosen: PermissionMode, written: PermissionMode, after: PermissionMode]>([
  ['smart', 'allow', 'smart'],
  ['ask', 'allow', 'ask'],
  ['allow', 'ask', 'ask'],
  ['allow', 'allow', 'allow'],
])('a project in mode %s whose record is lost, with a file that says %s, has the mode %s', (chosen, written, after) => {
  const { path, write, startWithoutRecords, chosenElsewhere, rulesFile } = workspaceIn(chosen);
  write(written);
  const rules = chosenElsewhere();
  const next = startWithoutRecords();
  // Writing for another folder rewrites the whole list. The entry of the lost project survives
  // because it was read at the start, until the lost records are settled.
  next.writeAll(testFolder());
  expect([next.modeWithoutRecord(path), chosenElsewhere()]).toEqual([after, rules]);
  next.settleLostRecords();
  next.writeAll(testFolder());
  expect(chosenElsewhere()).toBeUndefined();

  // With an unreadable list nobody knows the earlier rules, so even a file that says "allow" gives
  // no more than "smart".
  writeFileSync(rulesFile, '{ "half');
  expect(startWithoutRecords().modeWithoutRecord(path)).toBe(written === 'ask' ? 'ask' : 'smart');
});

test('in a project that cannot be written, the agent can be restricted, but not given more than its file allows', () => {
  const { path, mode, choose, chosenElsewhere, written } = workspaceIn('allow');
  // A folder in the place of the temporary file makes the write fail.
  mkdirSync(join(path, `${FILE}.tmp`));
  expect([choose('smart'), mode(), chosenElsewhere()]).toEqual([true, 'smart', permissionForMode('smart')]);
  expect([choose('allow'), written(), chosenElsewhere()]).toEqual([true, 'allow', undefined]);

  rmSync(join(path, `${FILE}.tmp`), { recursive: true });
  choose('ask');
  mkdirSync(join(path, `${FILE}.tmp`));
  // The file still says "ask". "smart" and "allow" are wider and would need a new file, whereas
  // "deny" takes effect through the outside list alone.
  expect([choose('smart'), choose('allow'), choose('deny')]).toEqual([false, false, true]);
});

test.each(['missing', 'empty, like that of a drive that is not mounted'])(
  'nothing is written into a folder that is %s, and its mode stays',
  (state) => {
    const { path, configuration, mode, chosenElsewhere, choose } = workspaceIn('smart');
    const rules = chosenElsewhere();
    renameSync(path, `${path}-away`);
    if (state !== 'missing') mkdirSync(path);
    // True although the folder gets no file: while it is away, writing the outside list is enough.
    expect(configuration.writeAll(path)).toBe(true);
    expect(existsSync(path) ? readdirSync(path) : 'missing').toEqual(state === 'missing' ? 'missing' : []);
    expect([mode(), chosenElsewhere()]).toEqual(['smart', rules]);

    rmSync(path, { recursive: true, force: true });
    // A choice fails for a missing folder and must not create it.
    expect([choose('smart'), existsSync(path)]).toEqual([false, false]);
  },
);
