import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, realpathSync, rmSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { RegressionResult } from '@velmor/shared/digital-employee/delivery';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import type { RegressionConfig } from '../context/regression-config.ts';
import { pathInside } from '../project/path-inside.ts';
import { killTree, ownGroup } from '../project/run-program.ts';
import { runGit } from './run-git.ts';

const TIME_LIMIT_MS = 600_000;
/** Between the request to end and the kill. */
const KILL_DELAY_MS = 1000;
/** A program that the command has left in the background may hold the pipes for hours. */
const PIPE_DRAIN_MS = 500;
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
  const git = (...parameters: string[]) => runGit(project, parameters, GIT_TIMEOUT_MS);
  await git('check-ref-format', '--branch', targetBranch);

  const hash = createHash('sha256')
    .update(`${item.id}:${executionIdOf(item)}`)
    .digest('hex')
    .slice(0, 24);
  const ref = `refs/velmor/verification/${hash}`;
  await git('fetch', '--no-tags', 'origin', `+refs/heads/${targetBranch}:${ref}`);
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
    const child = spawn(command, {
      shell: true,
      cwd: folder,
      env: { ...process.env, CI: process.env.CI ?? '1' },
      stdio: ['ignore', 'pipe', 'pipe'],
      ...ownGroup(),
    });
    let output = '';
    const collect = (text: string) => {
      output = (output + text).slice(-KEPT_OUTPUT);
    };
    child.stdout.setEncoding('utf8').on('data', collect);
    child.stderr.setEncoding('utf8').on('data', collect);

    let timedOut = false;
    let killTimer: NodeJS.Timeout | undefined;
    const end = (result: Omit<RegressionResult, 'output'>, reason?: string) => {
      clearTimeout(limitTimer);
      clearTimeout(killTimer);
      process.off('exit', killWithHost);
      child.stdout.destroy();
      child.stderr.destroy();
      finish({ ...result, output: reason ? `${reason}\n${output}`.slice(-KEPT_OUTPUT) : output });
    };
    const timeout = `回归执行超时（${timeLimitMs} ms）`;
    const limitTimer = setTimeout(() => {
      timedOut = true;
      killTree(child, 'SIGTERM');
      killTimer = setTimeout(() => {
        killTree(child);
        end({ status: 'failed', exitCode: null }, timeout);
      }, KILL_DELAY_MS);
    }, timeLimitMs);
    const killWithHost = () => killTree(child);
    process.once('exit', killWithHost);

    child.on('error', (error) => end({ status: 'failed', exitCode: null }, error.message));
    child.on('exit', (exitCode) => {
      const passed = exitCode === 0 && !timedOut;
      // The shell may have ended before what it started.
      if (timedOut) killTree(child);
      const endOnce = () => end({ status: passed ? 'passed' : 'failed', exitCode }, timedOut ? timeout : undefined);
      const drainTimer = setTimeout(endOnce, PIPE_DRAIN_MS);
      child.on('close', () => {
        clearTimeout(drainTimer);
        endOnce();
      });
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
