import { rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { AppInfo } from '../base/app-info.ts';
import { namesIn } from '../base/names-in.ts';
import type { ActionDispatcher } from '../channel/action-dispatcher.ts';
import { type LogEntry, LogFile, localDate } from './log-file.ts';

const FLUSH_AFTER_MS = 1000;
const FLUSH_AT_ENTRIES = 100;
const DAY_MS = 24 * 60 * 60 * 1000;

/** The agent program's own log folders, below the user-data folder. The host deletes old logs there. */
export const AGENT_LOG_FOLDERS = ['velmor-dev-data/xdg/data', 'zarn-config/xdg/data', 'xdg/data'].map((data) =>
  join('velmor-data', data, 'zarn/log'),
);

export type ExportResult = { success: true; fileKey: string } | { success: false; error: string };

type Reporter = (userDataFolder: string, feedback: { content?: string }) => Promise<ExportResult>;

/** The host's log. Its own entries wait for each other, so that logging costs no file write per line. */
export class LogManager {
  private readonly file: LogFile;
  private waiting: LogEntry[] = [];
  private timer: NodeJS.Timeout | undefined;
  private reporter: Reporter | undefined;

  constructor(
    private readonly userDataFolder: string,
    private readonly appInfo: AppInfo,
  ) {
    this.file = new LogFile(join(userDataFolder, 'logs'));
  }

  /** Marks in the file where a run of the program begins, and what it runs on. */
  boot(): void {
    const timestamp = formatLocalTimestamp(new Date());
    this.file.write(
      { timestamp, level: 'info', message: '═'.repeat(50) },
      { timestamp, level: 'info', category: 'general', message: '应用启动', app: this.appInfo },
    );
  }

  getLogDirectory(): string {
    return this.file.folder;
  }

  /** The file itself, for entries that must not wait. */
  getLogger(): LogFile {
    return this.file;
  }

  error(source: string, category: string, message: string, extra?: unknown): void {
    this.enqueue('error', source, category, message, extra);
  }

  warn(source: string, category: string, message: string, extra?: unknown): void {
    this.enqueue('warn', source, category, message, extra);
  }

  info(source: string, category: string, message: string, extra?: unknown): void {
    this.enqueue('info', source, category, message, extra);
  }

  /** For the developer who puts a breakpoint here: nothing reaches the file. */
  debug(_source: string, _category: string, _message: string): void {}

  /** The same as `debug`. */
  lifecycle(_event: string): void {}

  flush(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    const entries = this.waiting;
    this.waiting = [];
    this.file.write(...entries);
  }

  /** Set after construction, because the cloud client belongs to a later subsystem. */
  setReporter(reporter: Reporter): void {
    this.reporter = reporter;
  }

  /** Sends the logs, including the lines that are still buffered, to support with the user's text. */
  async report(content?: string): Promise<ExportResult> {
    this.flush();
    return this.reporter?.(this.userDataFolder, { content }) ?? { success: false, error: '日志管理器未初始化' };
  }

  /** Deletes the agent program's logs that are older than this. */
  cleanupZarnServerLogs(days = 7): void {
    const oldest = Date.now() - days * DAY_MS;
    const folders = AGENT_LOG_FOLDERS.map((folder) => join(this.userDataFolder, folder));
    const freedBytes = folders.reduce((sum, folder) => sum + deleteLogsBefore(folder, oldest), 0);
    if (freedBytes === 0) return;
    this.file.write({
      timestamp: new Date().toISOString(),
      level: 'info',
      message: `清理过期 zarn 日志: ${(freedBytes / 1024 / 1024).toFixed(1)} MB (保留 ${days} 天)`,
    });
  }

  destroy(): void {
    this.flush();
    this.file.write({ timestamp: formatLocalTimestamp(new Date()), level: 'info', message: '[生命周期] 应用退出' });
    this.file.close();
  }

  private enqueue(level: string, source: string, category: string, message: string, extra: unknown): void {
    this.waiting.push({ timestamp: formatLocalTimestamp(new Date()), level, category, message, source, extra });
    if (this.waiting.length >= FLUSH_AT_ENTRIES) this.flush();
    else this.timer ??= setTimeout(() => this.flush(), FLUSH_AFTER_MS);
  }
}

/** Pages write their own lines. Until there is a log, they are lost like the host's. */
export function registerLogActions(actions: ActionDispatcher, logManager: () => LogManager | undefined): void {
  actions.on('log:write', ({ params }) => {
    logManager()
      ?.getLogger()
      .write({ ...params, timestamp: formatLocalTimestamp(new Date()) });
  });
}

/** "2026-12-26 09:05:03.007", in the user's own time. */
function formatLocalTimestamp(time: Date): string {
  const clock = [time.getHours(), time.getMinutes(), time.getSeconds()].map((part) => String(part).padStart(2, '0'));
  return `${localDate(time)} ${clock.join(':')}.${String(time.getMilliseconds()).padStart(3, '0')}`;
}

/** Gives the number of bytes freed. What cannot be read or deleted stays for the next start. */
function deleteLogsBefore(folder: string, oldest: number): number {
  let freedBytes = 0;
  for (const name of namesIn(folder).filter((name) => name.endsWith('.log'))) {
    const path = join(folder, name);
    try {
      const { mtimeMs, size } = statSync(path);
      if (mtimeMs >= oldest) continue;
      rmSync(path);
      freedBytes += size;
    } catch {
      // Another program may hold the file.
    }
  }
  return freedBytes;
}
