import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { WorkItem, WorkItemDetail, WorkItemExecution } from '@velmor/shared/digital-employee/work-item';
import { realPathOf } from '@velmor/shared/real-path';
import { UPLOADS_FOLDER, UPLOADS_GITIGNORE } from '@velmor/shared/uploads-folder';
import { messageOf } from '../../core/base/error-message.ts';
import { pathInside } from '../../core/base/path-inside.ts';
import { presentedFiles } from '../delivery/delivery-record.ts';
import { findInnerRepositories, hasOwnCommits } from '../project/inner-repositories.ts';
import { runGit } from '../project/run-git.ts';
import {
  findBoardsOfUser,
  findUncommittedWork,
  findUnreported,
  hasUncommittedWork,
  listOfFiles,
} from '../project/uncommitted-work.ts';
import { isCompleteWorktree } from '../project/worktree-checkout.ts';

/** Deleting a large checkout takes a while. */
const REMOVAL_LIMIT_MS = 10 * 60_000;

/**
 * Removes an item's worktree and keeps its branch.
 * @param recheck Throws when the item was taken up again while git looked at the folder.
 */
export async function removeWorkItemWorktree(
  { worktreePath: path, workspacePathSnapshot: project, detail }: WorkItem,
  recheck: () => void,
): Promise<{ removed: boolean; path: string }> {
  if (!path) throw new Error('WorkItem 没有绑定 Worktree');
  if (!project) throw new Error('WorkItem 缺少原始工作区路径');
  if (!existsSync(path)) return { removed: false, path };
  const undeletable = `Worktree 中有无法删除的文件，请手动删除该文件夹后再清理：${path}`;
  if (!isCompleteWorktree(path)) throw new Error(undeletable);
  // Before a clean-up, the user has agreed that the delivered files are deleted.
  const delivered = await findDelivered(path, detail);
  const uncommitted = await findUncommittedWork(path, delivered);
  if (uncommitted.length > 0) {
    throw new Error(`Worktree 有未提交修改，请先处理后再清理：${listOfFiles(uncommitted)}（位于 ${path}）`);
  }
  await requireCommitsOnBranches(path);
  // Git removes a checkout that is never clean only by force.
  const isClean = (await runGit(path, ['status', '--porcelain', '--ignore-submodules=none'])) === '';
  const force = (await holdsRepositories(path)) || !isClean ? ['--force'] : [];
  recheck();
  await runGit(project, ['worktree', 'remove', ...force, path], { timeoutMs: REMOVAL_LIMIT_MS }).catch((error) => {
    // Such as files that a container has written as root.
    throw isCompleteWorktree(path) ? error : new Error(`${undeletable}\n${messageOf(error)}`);
  });
  if (existsSync(path)) throw new Error(`Worktree 清理失败：${path}`);
  return { removed: true, path };
}

/** Removes the worktrees that earlier executions have left, except those with something that exists only there. */
export async function removeEarlierWorktrees(item: WorkItem, executions: WorkItemExecution[]): Promise<void> {
  for (const earlier of await findEarlierItems(item, executions)) {
    // Files that cannot be deleted must not hold up the clean-up that the user wants.
    await removeWorkItemWorktree(earlier, () => {}).catch(() => {});
  }
}

/** What is deleted with an item's worktree and those of its earlier executions, and neither a commit nor another folder has. */
export async function findLostFiles(item: WorkItem, executions: WorkItemExecution[]): Promise<string[]> {
  const lost = [...(await findOnlyCopies(item)), ...(await findUnreportedBesideUploads(item))];
  for (const earlier of await findEarlierItems(item, executions)) {
    lost.push(...(await findUnreportedBesideUploads(earlier)).map((path) => join(earlier.worktreePath ?? '', path)));
  }
  return [...new Set(lost)];
}

/** The item as its earlier executions have left it, each in a worktree that can go. */
async function findEarlierItems(item: WorkItem, executions: WorkItemExecution[]): Promise<WorkItem[]> {
  const found: WorkItem[] = [];
  for (const { worktreePath, detail } of executions) {
    const earlier = { ...item, worktreePath, detail };
    if (!worktreePath || worktreePath === item.worktreePath || !isCompleteWorktree(worktreePath)) continue;
    const isNeeded = async () => (await findOnlyCopies(earlier)).length > 0 || hasUncommittedWork(worktreePath);
    // It may be no worktree any more.
    if (!(await isNeeded().catch(() => true))) found.push(earlier);
  }
  return found;
}

/**
 * The files that the employee has presented, those that the user has pasted into the conversation, and the boards that the
 * user has created, that neither a commit nor another folder has. They are deleted with the worktree.
 */
async function findOnlyCopies({ worktreePath, detail }: WorkItem): Promise<string[]> {
  if (!worktreePath || !isCompleteWorktree(worktreePath)) return [];
  const [delivered, boards] = [await findDelivered(worktreePath, detail), await findBoardsOfUser(worktreePath)];
  return [...new Set([...delivered, ...findPasted(worktreePath), ...boards])];
}

function findPasted(worktree: string): string[] {
  const folder = join(worktree, UPLOADS_FOLDER);
  if (!existsSync(folder)) return [];
  const names = readdirSync(folder).filter((name) => name !== UPLOADS_GITIGNORE.name);
  return names.map((name) => join(UPLOADS_FOLDER, name));
}

async function findUnreportedBesideUploads({ worktreePath }: WorkItem): Promise<string[]> {
  if (!worktreePath || !isCompleteWorktree(worktreePath)) return [];
  return (await findUnreported(worktreePath)).filter((path) => !`${UPLOADS_FOLDER}/`.startsWith(path));
}

async function findDelivered(worktreePath: string, detail: WorkItemDetail): Promise<string[]> {
  const files = presentedFiles(detail).flatMap((file) => {
    const path = pathInside(worktreePath, file) ?? pathInside(realPathOf(worktreePath), file);
    return path && existsSync(join(worktreePath, path)) ? [path] : [];
  });
  if (files.length === 0) return [];
  // Names with brackets or stars are no patterns, and those in Chinese are not to be escaped.
  const kept = await runGit(worktreePath, ['--literal-pathspecs', 'ls-files', '-z', '--', ...files]);
  return files.filter((path) => !kept.split('\0').includes(path));
}

/** Throws when the worktree's HEAD has commits that are on no branch. Git would forget them with the worktree. */
async function requireCommitsOnBranches(worktree: string): Promise<void> {
  const found = await runGit(worktree, ['rev-list', '--oneline', 'HEAD', '--not', '--branches', '--remotes', '--tags']);
  if (found === '') return;
  const [last = ''] = found.split(' ');
  throw new Error(
    `Worktree 有不属于任何分支的提交，请先为其创建分支再清理，例如 git -C "${worktree}" branch <分支名> ${last}：\n${found}`,
  );
}

/**
 * Whether other repositories are checked out inside. Git then removes the worktree only by force, because they go with it.
 * Throws when one has commits that would be lost.
 */
async function holdsRepositories(worktree: string): Promise<boolean> {
  const found = await findInnerRepositories(worktree);
  for (const folder of found) {
    if (!(await hasOwnCommits(folder))) continue;
    throw new Error(`${folder} 是子模块或单独的 Git 仓库，有未推送的提交，请先推送或移走后再清理`);
  }
  return found.length > 0;
}
