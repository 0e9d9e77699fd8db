import { existsSync, mkdirSync, realpathSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { stripVTControlCharacters } from 'node:util';
import type { RegressionResult } from '@velmor/shared/digital-employee/delivery';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { realPathOf } from '@velmor/shared/real-path';
import { killTree } from '../../agent-server/process/child-program.ts';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { pathInside } from '../../core/base/path-inside.ts';
import { sha256 } from '../../tools/hub/digest.ts';
import type { RegressionConfig } from '../context/regression-config.ts';
import { fetchBranch } from '../project/branches.ts';
import { startCommand } from '../project/project-command.ts';
import { runGit } from '../project/run-git.ts';
import { addWorktree, separateFromProject } from '../project/worktree-checkout.ts';

const TIME_LIMIT_MS = 600_000;
/** Between the request to end and the kill. */
const KILL_DELAY_MS = 1000;
const KEPT_OUTPUT = 12_000;
const GIT_LIMITS = { timeoutMs: 60_000 };
/** They are cloned from their own remotes. */
const SUBMODULES_LIMIT_MS = 600_000;

/**
 * Runs the command on the target branch as the hosting service has it, in a worktree of its own that is removed
 * afterwards. The user's checkout is not touched.
 * @param log Gets what could not be removed, which changes nothing about the result.
 */
export async function runLocalRegression(
  item: WorkItem,
  config: RegressionConfig,
  log: Pick<Logger, 'warn'>,
): Promise<RegressionResult> {
  const { workspacePathSnapshot, targetBranch } = item;
  if (!workspacePathSnapshot || !targetBranch) throw new Error('合并后验证缺少项目或目标分支');
  const project = realpathSync(workspacePathSnapshot);
  const git = (...parameters: string[]) => runGit(project, parameters, GIT_LIMITS);
  await git('check-ref-format', '--branch', targetBranch);

  const hash = sha256(`${item.id}:${executionIdOf(item)}`).slice(0, 24);
  // A ref for this execution alone: regressions of several items would lock each other out of a shared one.
  const ref = `refs/velmor/verification/${hash}`;
  let folder: string | undefined;
  try {
    await fetchBranch(project, targetBranch, ref, GIT_LIMITS);
    const commit = await git('rev-parse', '--verify', `${ref}^{commit}`);
    folder = await freeFolder(project, join(verificationFolder(project), hash));
    await addWorktree(project, folder, ['--force', '--force', '--detach', folder, commit], GIT_LIMITS);
    const missing = await checkOutSubmodules(folder);
    const commandFolder = resolveRegressionDirectory(folder, config.cwd);
    if (!existsSync(commandFolder)) throw new Error(`目标分支缺少回归目录：${config.cwd}`);
    const result = await runRegressionCommand(config.command, commandFolder);
    // Many commands do not need them, but for one that does, this is the reason of its failure.
    const output = missing && result.status === 'failed' ? `${missing}\n${result.output}` : result.output;
    return { ...result, output, verifiedCommit: commit };
  } finally {
    const warn = (error: unknown) => log.warn(`[DigitalEmployee] regression clean-up failed item=${item.id}`, error);
    if (folder) await removeWorktree(project, folder).catch(warn);
    await git('update-ref', '-d', ref).catch(warn);
  }
}

/**
 * Checks out the submodules that the project uses, in the user's checkout or in a worktree: git's settings for them are
 * those of the repository. Returns why it failed, or an empty text.
 */
async function checkOutSubmodules(folder: string): Promise<string> {
  const submodule = (...args: string[]) =>
    runGit(folder, ['submodule', '--quiet', ...args], { timeoutMs: SUBMODULES_LIMIT_MS });
  try {
    await submodule('update');
    await submodule('foreach', 'git submodule --quiet update --init --recursive');
    return '';
  } catch (error) {
    return `子模块检出失败：${messageOf(error)}`;
  }
}

/** The wanted folder, or one beside it while something in that cannot be deleted, such as files of a container's root. */
async function freeFolder(project: string, wanted: string): Promise<string> {
  for (let number = 1; ; number++) {
    const folder = number === 1 ? wanted : `${wanted}-${number}`;
    if (!existsSync(folder)) return folder;
    const isRemoved = await removeWorktree(project, folder).then(
      () => true,
      () => false,
    );
    if (isRemoved) return folder;
  }
}

async function removeWorktree(project: string, folder: string): Promise<void> {
  try {
    // Git locks a worktree while it adds it; one that was interrupted then is removed by the second "--force" alone.
    await runGit(project, ['worktree', 'remove', '--force', '--force', folder], GIT_LIMITS);
  } catch {
    // Git no longer knows a worktree that it could not delete completely.
    await rm(folder, { recursive: true, force: true });
  }
}

/** A folder inside the root; links that lead out of it are refused. */
export function resolveRegressionDirectory(root: string, relative = '.'): string {
  const realRoot = realPathOf(root);
  const folder = resolve(realRoot, relative);
  if (pathInside(realRoot, realPathOf(folder)) === null) throw new Error('回归测试工作目录不能超出工作区');
  return folder;
}

export function executionIdOf({ currentExecutionId }: WorkItem): string {
  return currentExecutionId ?? 'legacy';
}

/** Runs a shell command to its end. It fails, but never throws. */
export function runRegressionCommand(
  command: string,
  folder: string,
  timeLimitMs = TIME_LIMIT_MS,
): Promise<RegressionResult> {
  return new Promise((finish) => {
    const child = startCommand(command, folder);
    let output = '';
    for (const stream of [child.stdout, child.stderr]) {
      stream?.setEncoding('utf8').on('data', (text: string) => {
        output = (output + text).slice(-KEPT_OUTPUT);
      });
    }
    const fail = (reason: string, exitCode: number | null = null) =>
      finish({
        status: 'failed',
        output: `${reason}\n${stripVTControlCharacters(output)}`.slice(-KEPT_OUTPUT),
        exitCode,
      });

    const timeout = `回归执行超时（${timeLimitMs} ms）`;
    let isTimedOut = false;
    const timer = setTimeout(() => {
      isTimedOut = true;
      killTree(child, 'SIGTERM');
      // Also when the shell has ended: what it has started may still run.
      setTimeout(() => {
        killTree(child);
        fail(timeout);
      }, KILL_DELAY_MS);
    }, timeLimitMs);
    child.on('error', (error) => fail(error.message));
    child.on('close', (exitCode) => {
      clearTimeout(timer);
      if (isTimedOut) return fail(timeout, exitCode);
      // A server that was left running would answer the next regression with this version of the project.
      killTree(child);
      finish({ status: exitCode === 0 ? 'passed' : 'failed', output: stripVTControlCharacters(output), exitCode });
    });
  });
}

function verificationFolder(project: string): string {
  const outside = '验证目录超出项目范围';
  const own = join(project, '.velmor');
  if (existsSync(own) && pathInside(project, realpathSync(own)) === null) throw new Error(outside);
  const folder = join(own, 'verification');
  mkdirSync(folder, { recursive: true });
  if (pathInside(project, realpathSync(folder)) === null) throw new Error(outside);
  separateFromProject(folder);
  return folder;
}
