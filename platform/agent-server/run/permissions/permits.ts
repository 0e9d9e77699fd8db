import { join, relative, sep } from 'node:path';
import type { PermissionAction, PermissionRequest } from '@velmor/shared/agent-server/permission';
import { isFolder } from '@velmor/shared/away-folder';
import { realPathOf } from '@velmor/shared/real-path';
import { wayInside } from '../../files/confinement.ts';
import type { RunScope } from '../run-scope.ts';
import { stricterOf } from './permission-policy.ts';
import { formsOf, type Place, placeOf, realPatternOf } from './places.ts';
import { type Reach, reachInWorktrees, reachOfEdit } from './request-reach.ts';
import { commandIn, searchIn } from './request-subjects.ts';

interface Step {
  permission: string;
  /** What the call does. Without a `reach`, an answer "always" covers exactly this. */
  subject: string;
  reach?: Reach;
  metadata: PermissionRequest['metadata'];
  action: PermissionAction;
}

/** Resolves when the rules or the user allow the call. Rejects with a message for the model otherwise. */
export function permit(
  scope: RunScope,
  permission: string,
  subject: string,
  metadata: PermissionRequest['metadata'] = {},
): Promise<void> {
  return pass(scope, [{ permission, subject, metadata, action: scope.policy.judge(permission, [subject]) }]);
}

/**
 * For a tool of an MCP server, of which an answer "always" covers every call.
 * @param judgedLike The permission whose rules hold for the tool unless the user has rules for it.
 */
export function permitTool(
  scope: RunScope,
  permission: string,
  metadata: PermissionRequest['metadata'],
  judgedLike?: string,
): Promise<void> {
  const action = scope.policy.judge(permission, ['*'], judgedLike);
  return pass(scope, [{ permission, subject: '*', metadata, action }]);
}

/**
 * For tools that use a file. A path outside the run's folder is checked as such first, and then with the tool's own
 * key.
 */
export async function permitFile(scope: RunScope, permission: string, given: string): Promise<Place> {
  const place = locate(scope, given);
  await pass(scope, [...stepOutside(scope, place), stepAt(scope, permission, place)]);
  return requireUnmoved(place);
}

/** For tools that change or create a file. An answer "always" covers the other files of the project as well. */
export async function permitEdit(scope: RunScope, permission: 'edit' | 'write', given: string): Promise<Place> {
  const place = locate(scope, given);
  const step = stepAt(scope, permission, place);
  const edit = { ...step, reach: reachOfEdit(scope, place) ?? step.reach };
  await pass(scope, [...stepOutside(scope, place), edit]);
  return requireUnmoved(place);
}

/** The rules for edits hold for a deletion, too, but who has allowed all edits is asked again. */
export async function permitDeletion(scope: RunScope, given: string): Promise<Place> {
  const place = locate(scope, given);
  await pass(scope, [...stepOutside(scope, place), { ...stepAt(scope, 'edit', place), permission: 'file_delete' }]);
  return requireUnmoved(place);
}

/** For searches, whose own key judges what is searched for and not where. */
export async function permitSearch(scope: RunScope, permission: string, pattern: string, given = '.'): Promise<Place> {
  const place = locate(scope, given);
  const action = scope.policy.judge(permission, [pattern]);
  const subject = searchIn(folderToName(scope, place), pattern);
  const reach = reachInWorktrees(scope, place, pattern, searchIn);
  const metadata = { path: nameToShow(scope, place), pattern };
  await pass(scope, [...stepOutside(scope, place), { permission, subject, reach, metadata, action }]);
  return requireUnmoved(place);
}

/** For a command, whose working folder may be outside the run's folder. */
export async function permitCommand(scope: RunScope, command: string, folder = '.'): Promise<Place> {
  const place = locate(scope, folder);
  // Without the folder, so that a rule for "rm *" holds in every folder.
  const action = scope.policy.judge('bash', [command]);
  const subject = commandIn(folderToName(scope, place), command);
  const reach = reachInWorktrees(scope, place, command, commandIn);
  await pass(scope, [
    ...stepOutside(scope, place),
    { permission: 'bash', subject, reach, metadata: { command: subject }, action },
  ]);
  return requireUnmoved(place);
}

/** Tells which files the rules deny to read. For searches: the links in the rules are followed only once. */
export function readDenials(scope: RunScope): (place: Place) => boolean {
  const judge = judgeOf(scope, 'read');
  return (place) => judge(place) === 'deny';
}

/** Whether the rules let the agent read a file without a word from the user. */
export function readsUnasked(scope: RunScope, place: Place): boolean {
  return judgeAt(scope, 'read', place) === 'allow';
}

export function locate({ folder, folders }: RunScope, given: string): Place {
  return placeOf(given, folder.run, folders.userHome);
}

/**
 * The folder that a request must name; undefined for the workspace's own. An answer "always" holds for the workspace, so
 * without the name, one that was given in a sub-folder or in a worktree would hold in all folders.
 */
function folderToName({ workspace }: RunScope, { real }: Place): string | undefined {
  const way = wayInside(realPathOf(workspace.directory), real) ?? real;
  return way === '.' ? undefined : way;
}

function stepOutside(scope: RunScope, { path, real }: Place): Step[] {
  if (!isOutside(scope, real)) return [];
  // A link that looks like a file of the folder is checked with its real path.
  const judged = wayInside(scope.folder.run, path) === undefined ? path : real;
  const step = stepAt(scope, 'external_directory', { path: judged, real });
  return [isFolder(real) ? { ...step, reach: { patterns: [join(real, sep)] } } : step];
}

function stepAt(scope: RunScope, permission: string, place: Place): Step {
  const named = nameToShow(scope, place);
  const action = judgeAt(scope, permission, place);
  return { permission, subject: place.path, reach: { patterns: [named] }, metadata: { path: named }, action };
}

/**
 * Where a path really leads: a link could have any name, and an answer "always" would also hold for wherever it leads
 * later. Only links above the project are kept, because the user knows its files by them.
 */
function nameToShow(scope: RunScope, { real }: Place): string {
  const { workspace } = scope.folder;
  return isOutside(scope, real) ? real : join(workspace, relative(realPathOf(workspace), real));
}

function judgeAt(scope: RunScope, permission: string, place: Place): PermissionAction {
  return judgeOf(scope, permission)(place);
}

/** For a link, the stricter rule of both places holds. */
function judgeOf({ policy, folder }: RunScope, permission: string): (place: Place) => PermissionAction {
  const run = realPathOf(folder.run);
  const rules = policy.withForms(permission, (pattern) => realPatternOf(pattern, folder.workspace));
  return ({ path, real }) =>
    stricterOf(policy.judge(permission, formsOf(path, folder.run)), rules.judge(permission, formsOf(real, run)));
}

/** Outside the run's folder or the project, because the former can have become a link that leads out of the latter. */
function isOutside({ folder }: RunScope, real: string): boolean {
  return [folder.run, folder.workspace].some((top) => wayInside(realPathOf(top), real) === undefined);
}

async function pass(scope: RunScope, steps: Step[]): Promise<void> {
  // The user is not asked about the first step when the second is forbidden anyway.
  const denied = steps.find(({ action }) => action === 'deny');
  if (denied) throw new Error(`The permission rules deny "${denied.permission}" for: ${denied.subject}`);
  for (const { permission, subject, reach, metadata, action } of steps) {
    if (action === 'allow') continue;
    if (await scope.requests.askPermission(scope, { permission, patterns: [subject], ...reach, metadata })) continue;
    throw new Error(
      `The user rejected the permission "${permission}" for this call. Do not try to get the same done another way.`,
    );
  }
  scope.signal.throwIfAborted();
}

/** Check again: the user may take minutes, and a command in the background can replace a folder by a link meanwhile. */
export function requireUnmoved(place: Place): Place {
  if (realPathOf(place.path) !== place.real) throw new Error(`${place.path} leads somewhere else now; call again`);
  return place;
}
