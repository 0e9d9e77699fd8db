import { realpathSync, rmSync } from 'node:fs';
import { lstat, readdir, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { CleanupEntry, CleanupResult } from '@velmor/shared/actions/app-data';
import type { Language } from '@velmor/shared/actions/window';
import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../base/error-message.ts';
import { AGENT_LOG_FOLDERS } from '../log/log-manager.ts';

const AGENT_DATA = 'velmor-data';
const OUTSIDE = '路径不在应用数据目录内';

/** Everything that a clean-up may delete, relative to the user-data folder, with its description. */
const INVENTORY: [name: string, category: CleanupEntry['category'], zh: string, en: string][] = [
  [AGENT_DATA, 'auto-safe', 'Velmor 服务状态与 Zarn 配置', 'Velmor service state and Zarn configuration'],
  ['zarn', 'auto-safe', 'Zarn CLI 配置', 'Zarn CLI configuration'],
  ['zarn-xdg', 'auto-safe', 'Zarn XDG 沙箱（配置/缓存/数据）', 'Zarn XDG sandbox (configuration, cache, data)'],
  ['zarn-home', 'auto-safe', 'Zarn Home 沙箱', 'Zarn home sandbox'],
  ['workspaces', 'auto-safe', '默认工作区目录', 'Default workspace folder'],
  ['settings.txt', 'auto-safe', '应用设置', 'App settings'],
  ['userInfo.json', 'needs-confirm', '登录信息', 'Login information'],
  ['config/velmor-workspaces.json', 'needs-confirm', '工作区列表元数据', 'Workspace list'],
  ['work-settings.json', 'needs-confirm', '模型/提供商配置', 'Model and provider settings'],
  ['work-settings-dev.json', 'needs-confirm', '模型/提供商配置（开发）', 'Model and provider settings (development)'],
  ['work-secure-storage.json', 'needs-confirm', '加密的 API Keys', 'Encrypted API keys'],
  ['work-secure-storage-dev.json', 'needs-confirm', '加密的 API Keys（开发）', 'Encrypted API keys (development)'],
  ['work-task-history.json', 'needs-confirm', '对话历史记录', 'Conversation history'],
  ['workspaces.json', 'needs-confirm', '工作区管理配置', 'Workspace management settings'],
  [
    'window-profile',
    'needs-confirm',
    '界面数据（草稿、搜索记录等）',
    'Interface data (drafts, search history and more)',
  ],
  ['view-profile', 'needs-confirm', '内置浏览器数据', 'Built-in browser data'],
  ['logs', 'needs-confirm', '运行日志', 'Logs'],
];

/** The browsers write here until the program ends. */
const BROWSER_PROFILES = ['window-profile', 'view-profile'];

/** Such as ".unreadable-1766836800000.bak". */
const COPY_SUFFIX = /^\.[a-z-]+-\d+\.bak$/;

/** Files without an entry of their own, which are deleted with another one. */
const COMPANIONS: Record<string, string[]> = {
  // The chat answers of the users that the cloud has not stored yet.
  'userInfo.json': ['unstored-answers.json'],
  // How a key came into the store. Without the store, these notes would keep the next sign-in from getting one.
  'work-secure-storage.json': ['auto-provision.json', 'auto-provision-dev.json'],
  // The scheduled jobs that the user has allowed in these workspaces.
  'config/velmor-workspaces.json': ['job-consents.json'],
};

const AGENT_CACHES = ['cache', 'state'].map((name) => join(AGENT_DATA, 'velmor-dev-data', 'xdg', name));

/** Lists and deletes what the program keeps in the user-data folder. Symbolic links are never followed. */
export class AppData {
  constructor(
    private readonly folder: string,
    private readonly deleteBrowserDataAtExit: () => void,
  ) {}

  async inventory(language: Language): Promise<CleanupEntry[]> {
    const entries: CleanupEntry[] = [];
    for (const [name, category, zh, en] of INVENTORY) {
      const files = await this.filesOf(name);
      if (files.length === 0) continue;
      const description = language === 'en' ? en : zh;
      const entry = { name, path: join(this.folder, name), sizeBytes: await this.sizeOf(files), category, description };
      if (name !== AGENT_DATA) entries.push(entry);
      else entries.push({ ...entry, cacheBytes: await this.sizeOf(await this.agentCaches()) });
    }
    return entries;
  }

  /**
   * Deletes entries while the program goes on running. The agent's folder also holds the sessions, the skills and the
   * digital employees' database, so it only loses what is rebuilt.
   */
  clear(targets: string[]): Promise<CleanupResult[]> {
    return deleteEach(targets, async (name) =>
      name === AGENT_DATA ? this.removeAll(await this.agentCaches()) : this.remove(name),
    );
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

  private async agentCaches(): Promise<string[]> {
    const caches = [...AGENT_CACHES];
    for (const logs of AGENT_LOG_FOLDERS) {
      const names = await this.namesIn(logs);
      caches.push(...names.filter((name) => name.endsWith('.log')).map((name) => join(logs, name)));
    }
    return caches;
  }

  /** The entry itself, if it exists, and the copies that were set aside before it was replaced. */
  private async filesOf(name: string): Promise<string[]> {
    const own = basename(name);
    const siblings = await this.namesIn(dirname(name));
    return siblings
      .filter((each) => each === own || (each.startsWith(own) && COPY_SUFFIX.test(each.slice(own.length))))
      .map((each) => join(dirname(name), each));
  }

  private async remove(name: string): Promise<void> {
    if (BROWSER_PROFILES.includes(name)) {
      this.deleteBrowserDataAtExit();
      return;
    }
    await this.removeAll(await this.filesOf(name));
    for (const companion of COMPANIONS[name] ?? []) await this.remove(companion);
  }

  private async removeAll(names: string[]): Promise<void> {
    for (const path of names.map((name) => this.pathOf(name))) {
      if (path) await rm(path, { recursive: true, force: true });
    }
  }

  private async namesIn(folder: string): Promise<string[]> {
    return (await readdir(join(this.folder, folder)).catch(ignoreMissing)) ?? [];
  }

  private async sizeOf(names: string[]): Promise<number> {
    const sizes = await Promise.all(names.map((name) => sizeOf(join(this.folder, name))));
    return sizes.reduce((sum, size) => sum + size, 0);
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
