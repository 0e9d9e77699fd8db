import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { runGit } from '../project/run-git.ts';
import { ProgramFailure } from '../project/run-program.ts';
import { UndeliverableError } from './merge-request-provider.ts';

/** What git says without a password, and ssh without a key. Neither is translated. */
const NO_PASSWORD = /could not read (?:Username|Password) for /;
const NO_KEY = /Permission denied \(/;
const CLOSED = '代码托管服务的登录未完成。请为 git 保存密码或密钥，或在继续执行后完成登录';
const ASKED_BEFORE = '推送未完成，再次推送需要重新登录。请继续执行';

/**
 * Pushes, and lets git open a password dialog at most once for each delivered commit, because a delivery is tried every few
 * seconds. A wallet may answer in place of the user.
 */
export class GitLogins {
  /** By work item: the last commit whose push needed a login. */
  private readonly asked = new Map<string, { commit: string; isPushed: boolean }>();

  /** Throws an `UndeliverableError` when the user has closed the dialog, or when a second one would be needed. */
  async push(item: WorkItem, worktree: string, args: string[], timeoutMs: number): Promise<void> {
    // With git's setting "push.followTags", the user's own tags would be published too.
    const push = (isSilent: boolean) =>
      runGit(worktree, ['push', '--no-follow-tags', ...args], { timeoutMs, isSilent });
    try {
      await push(true);
    } catch (error) {
      if (!lacksLogin(error)) throw error;
      const commit = await runGit(worktree, ['rev-parse', 'HEAD']);
      const earlier = this.asked.get(item.id);
      if (earlier?.commit !== commit) await this.ask(item.id, commit, worktree, () => push(false));
      // After a push, only the merge request is still missing.
      else if (!earlier.isPushed)
        throw await this.end(item.id, worktree, error, `${ASKED_BEFORE}：\n${item.error ?? ''}`);
    }
  }

  private async ask(id: string, commit: string, worktree: string, push: () => Promise<unknown>): Promise<void> {
    const login = { commit, isPushed: false };
    this.asked.set(id, login);
    try {
      await push();
      login.isPushed = true;
    } catch (error) {
      throw await this.end(id, worktree, error);
    }
  }

  /** A blocked item may ask again when it is continued. */
  private async end(id: string, worktree: string, error: unknown, message?: string): Promise<unknown> {
    const failure = await loginFailure(worktree, error, message);
    if (failure !== error) this.asked.delete(id);
    return failure;
  }
}

/**
 * The error to throw after a command that may ask. A closed dialog ends the delivery, because the next attempt would open
 * it again. Without a dialog program, the delivery goes on as soon as git has the password.
 */
export async function loginFailure(worktree: string, error: unknown, message?: string): Promise<unknown> {
  if (!lacksLogin(error) || !(await hasDialog(worktree, error))) return error;
  return new UndeliverableError(message ?? `${CLOSED}：\n${error.message}`);
}

export function lacksLogin(error: unknown): error is ProgramFailure {
  return error instanceof ProgramFailure && (NO_PASSWORD.test(error.message) || NO_KEY.test(error.message));
}

async function hasDialog(worktree: string, { message }: Error): Promise<boolean> {
  const { GIT_ASKPASS, SSH_ASKPASS } = process.env;
  if (NO_KEY.test(message)) return Boolean(SSH_ASKPASS);
  const setting = await runGit(worktree, ['config', 'core.askPass']).catch(() => '');
  return Boolean(GIT_ASKPASS ?? (setting || SSH_ASKPASS));
}
