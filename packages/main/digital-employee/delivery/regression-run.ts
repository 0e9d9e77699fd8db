import { existsSync, mkdirSync, realpathSync, rmSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { RegressionResult } from '@velmor/shared/digital-employee/delivery';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { killTree } from '../../agent-server/process/child-program.ts';
import { pathInside } from '../../core/base/path-inside.ts';
import { sha256 } from '../../tools/hub/digest.ts';
import type { RegressionConfig } from '../context/regression-config.ts';
import { startCommand } from '../project/project-command.ts';
import { runGit } from '../project/run-git.ts';

const TIME_LIMIT_MS = 600_000;
/** Between the request to end and the kill. */
const KILL_DELAY_MS = 1000;
const KEPT_OUTPUT = 12_000;
const GIT_TIMEOUT_MS = 60_000;

/**
 * Runs the command on the target branch as the hosting service has it, in a worktree of its own that is removed
 * afterwards. The user's checkout is not touched.
 */
export async function runLocalRegression(item: WorkItem, config: RegressionConfig): Promise<RegressionResult> {
  const { workspacePathSnapshot, targetBranch } = item;
  if (!workspacePathSnapshot || !targetBranch) throw new Error('合并后验证缺少项目或目标分支');
  const project = realpathSync(workspacePathSnapshot);
  const git = (...parameters: string[]) => runGit(project, parameters, { timeoutMs: GIT_TIMEOUT_MS });
  await git('check-ref-format', '--branch', targetBranch);

  const hash = sha256(`${item.id}:${executionIdOf(item)}`).slice(0, 24);
  const ref = `refs/velmor/verification/${hash}`;
  // Into this ref alone: regressions of several items run side by side, and would lock each other out of a shared one.
  const alone = ['--no-tags', '--refmap=', '--no-write-fetch-head'];
  await git('fetch', ...alone, 'origin', `+refs/heads/${targetBranch}:${ref}`);
  const commit = await git('rev-parse', '--verify', `${ref}^{commit}`);

  const folder = join(verificationFolder(project), hash);
  const removeWorktree = async () => {
    // Git locks a worktree while it adds it; one that was interrupted then is removed by the second "--force" alone.
    await git('worktree', 'remove', '--force', '--force', folder);
  };
  if (existsSync(folder)) await removeWorktree().catch(() => rmSync(folder, { recursive: true, force: true }));
  await git('worktree', 'add', '--force', '--force', '--detach', folder, commit);
  try {
    const commandFolder = resolveRegressionDirectory(folder, config.cwd);
    if (!existsSync(commandFolder)) throw new Error(`目标分支缺少回归目录：${config.cwd}`);
    return { ...(await runRegressionCommand(config.command, commandFolder)), verifiedCommit: commit };
  } finally {
    await removeWorktree();
    await git('update-ref', '-d', ref);
  }
}

/** A folder inside the root; links that lead out of it are refused. */
export function resolveRegressionDirectory(root: string, relative = '.'): string {
  const realRoot = realPath(root);
  const folder = resolve(realRoot, relative);
  if (pathInside(realRoot, realPath(folder)) === null) throw new Error('回归测试工作目录不能超出工作区');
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
      finish({ status: 'failed', output: `${reason}\n${output}`.slice(-KEPT_OUTPUT), exitCode });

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
      if (isTimedOut) fail(timeout, exitCode);
      else finish({ status: exitCode === 0 ? 'passed' : 'failed', output, exitCode });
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
  return folder;
}

function realPath(path: string): string {
  return existsSync(path) ? realpathSync(path) : path;
}
