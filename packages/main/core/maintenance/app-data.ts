import { realpathSync, rmSync } from 'node:fs';
import { lstat, readdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { CleanupEntry, CleanupResult } from '@velmor/shared/actions/app-data';
import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../base/error-message.ts';
import { AGENT_LOG_FOLDERS } from '../log/log-manager.ts';

const AGENT_DATA = 'velmor-data';
const OUTSIDE = '路径不在应用数据目录内';

/** Everything that a clean-up may delete, relative to the user-data folder. */
const INVENTORY: [name: string, category: CleanupEntry['category'], description: string][] = [
  [AGENT_DATA, 'auto-safe', 'Velmor 服务状态与 Zarn 配置'],
  ['zarn', 'auto-safe', 'Zarn CLI 配置'],
  ['zarn-xdg', 'auto-safe', 'Zarn XDG 沙箱（配置/缓存/数据）'],
  ['zarn-home', 'auto-safe', 'Zarn Home 沙箱'],
  ['workspaces', 'auto-safe', '默认工作区目录'],
  ['settings.txt', 'auto-safe', '应用设置'],
  ['userInfo.json', 'needs-confirm', '登录信息'],
  ['config/velmor-workspaces.json', 'needs-confirm', '工作区列表元数据'],
  ['work-settings.json', 'needs-confirm', '模型/提供商配置'],
  ['work-settings-dev.json', 'needs-confirm', '模型/提供商配置（开发）'],
  ['work-secure-storage.json', 'needs-confirm', '加密的 API Keys'],
  ['work-secure-storage-dev.json', 'needs-confirm', '加密的 API Keys（开发）'],
  ['work-task-history.json', 'needs-confirm', '对话历史记录'],
  ['workspaces.json', 'needs-confirm', '工作区管理配置'],
];

/** The notes on how a key came into the store. Without the store, they would keep the next sign-in from getting one. */
const KEY_NOTES = ['auto-provision.json', 'auto-provision-dev.json'];

const AGENT_CACHES = ['cache', 'state'].map((name) => join(AGENT_DATA, 'velmor-dev-data', 'xdg', name));

/** Lists and deletes what the program keeps in the user-data folder. Symbolic links are never followed. */
export class AppData {
  constructor(private readonly folder: string) {}

  async inventory(): Promise<CleanupEntry[]> {
    const entries: CleanupEntry[] = [];
    for (const [name, category, description] of INVENTORY) {
      const path = join(this.folder, name);
      if (await lstat(path).catch(ignoreMissing)) {
        entries.push({ name, path, sizeBytes: await sizeOf(path), category, description });
      }
    }
    return entries;
  }

  /**
   * Deletes entries while the program goes on running. The agent's folder also holds the sessions, the skills and the
   * digital employees' database, so it only loses what is rebuilt.
   */
  clear(targets: string[]): Promise<CleanupResult[]> {
    return deleteEach(targets, (name) => (name === AGENT_DATA ? this.clearAgentCaches() : this.remove(name)));
  }

  /** Deletes entries completely. The services that write there must have stopped. */
  reset(targets: string[]): Promise<CleanupResult[]> {
    return deleteEach(targets, (name) => this.remove(name));
  }

  /** Deletes once more what a reset has deleted, for the last moment of the process. */
  resetAgain(results: CleanupResult[]): void {
    for (const { name, success } of results) {
      try {
        const path = success && this.pathOf(name);
        if (path) rmSync(path, { recursive: true, force: true });
      } catch {
        // The log is closed by now.
      }
    }
  }

  private async clearAgentCaches(): Promise<void> {
    for (const cache of AGENT_CACHES) await this.remove(cache);
    for (const logs of AGENT_LOG_FOLDERS) {
      const names = (await readdir(join(this.folder, logs)).catch(ignoreMissing)) ?? [];
      for (const name of names.filter((each) => each.endsWith('.log'))) await this.remove(join(logs, name));
    }
  }

  private async remove(name: string): Promise<void> {
    const path = this.pathOf(name);
    if (path) await rm(path, { recursive: true, force: true });
    if (name === 'work-secure-storage.json') for (const notes of KEY_NOTES) await this.remove(notes);
  }

  /** Null when not even the entry's folder is there. */
  private pathOf(name: string): string | null {
    const path = join(this.folder, name);
    const parent = realPathOf(dirname(path));
    // `rm` deletes a link at or below the path without following it, but it does follow one among the parents.
    if (parent && parent !== join(realpathSync(this.folder), dirname(name))) throw new Error(OUTSIDE);
    return parent && path;
  }
}

async function deleteEach(targets: string[], remove: (name: string) => Promise<void>): Promise<CleanupResult[]> {
  const results: CleanupResult[] = [];
  for (const name of targets) {
    try {
      if (!INVENTORY.some(([listed]) => listed === name)) throw new Error(OUTSIDE);
      await remove(name);
      results.push({ name, success: true });
    } catch (error) {
      results.push({ name, success: false, error: messageOf(error) });
    }
  }
  return results;
}

async function sizeOf(path: string): Promise<number> {
  try {
    const stats = await lstat(path);
    if (!stats.isDirectory()) return stats.isFile() ? stats.size : 0;
    const sizes = await Promise.all((await readdir(path)).map((name) => sizeOf(join(path, name))));
    return sizes.reduce((sum, size) => sum + size, 0);
  } catch {
    // The folder is unreadable or was deleted meanwhile. The size is only for display.
    return 0;
  }
}

function realPathOf(path: string): string | null {
  try {
    return realpathSync(path);
  } catch (error) {
    return ignoreMissing(error) ?? null;
  }
}

function ignoreMissing(error: unknown): undefined {
  const { code } = fieldsOf(error);
  if (code !== 'ENOENT' && code !== 'ENOTDIR') throw error;
}
