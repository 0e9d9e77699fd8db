import { constants } from 'node:fs';
import { delimiter, join } from 'node:path';
import { mayAccess } from '@velmor/shared/may-access';
import type { Environment } from '../../agent-config/programs/sidecar-env.ts';
import { killTree, startProgram } from '../../agent-server/process/child-program.ts';

export interface CliOptions {
  cwd: string;
  env: Environment;
  signal?: AbortSignal;
  timeoutMs?: number;
  /** Gets the whole kept output after every chunk. */
  onOutput?(output: string): void;
}

const DEFAULT_TIMEOUT_MS = 30_000;
const KEPT_OUTPUT_CHARACTERS = 64_000;
const CANCELLED = '已取消连接';

/** Runs a program to its end and gives its output. A failure never quotes the output, which may hold secrets. */
export function runCliProcess(command: string, args: string[], options: CliOptions): Promise<string> {
  const { cwd, env, signal, timeoutMs = DEFAULT_TIMEOUT_MS, onOutput } = options;
  return new Promise((resolve, reject) => {
    if (signal?.aborted) throw new Error(CANCELLED);
    const child = startProgram(command, args, { cwd, env, stdio: ['ignore', 'pipe', 'pipe'] });
    let output = '';
    for (const stream of [child.stdout, child.stderr]) {
      stream?.setEncoding('utf8').on('data', (text: string) => {
        output = (output + text).slice(-KEPT_OUTPUT_CHARACTERS);
        onOutput?.(output);
      });
    }

    const kill = () => killTree(child);
    let timedOut = false;
    const timer = setTimeout(() => {
      timedOut = true;
      kill();
    }, timeoutMs);
    signal?.addEventListener('abort', kill);

    child.on('error', () => reject(new Error('无法启动 CLI，请检查 Node.js 和 npm 是否已安装')));
    child.on('close', (status) => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', kill);
      if (signal?.aborted) reject(new Error(CANCELLED));
      else if (timedOut) reject(new Error('操作超时，请检查网络或重新授权'));
      else if (status !== 0) reject(new Error(failureText(output)));
      else resolve(output);
    });
  });
}

/**
 * The first program of this name on the environment's search path. Links are not followed: behind all programs of a
 * version manager, or of a snap, is one file that goes by the name under which it is started.
 */
export function findExecutableOnPath(name: string, env: Environment): string {
  const found = (env.PATH ?? '')
    .split(delimiter)
    .filter(Boolean)
    .map((folder) => join(folder, name))
    .find((path) => mayAccess(path, constants.X_OK));
  if (!found) throw new Error('请先安装 Node.js 20 或以上版本（包含 npm），然后重试连接');
  return found;
}

function failureText(output: string): string {
  if (output.includes('EADDRINUSE')) return '本机 3000 端口被占用，请关闭占用程序后重试授权';
  // Such as E404 or ENOTFOUND: the installation has failed, so neither the application nor its settings are the reason.
  const npmCode = /^npm (?:error|ERR!) code (\w+)$/m.exec(output)?.[1];
  // Its binary comes from github.com, and without that it is compiled.
  if (npmCode && /^npm (?:error|ERR!) path .*keytar$/m.test(output)) {
    return 'CLI 安装失败：无法从 github.com 下载组件 keytar。请检查网络后重试，或先安装编译工具和 libsecret 开发包（如 libsecret-1-dev）';
  }
  if (npmCode) return `CLI 安装失败（npm 错误 ${npmCode}），请检查网络、磁盘空间和 npm 设置后重试`;
  if (/keytar|libsecret|keychain|Failed to initialize storage/i.test(output)) {
    return 'CLI 无法访问本机凭证存储，请检查钥匙串权限（Linux 需要 libsecret）后重试';
  }
  return 'CLI 执行失败，请检查网络、飞书应用权限及回调地址后重试';
}
