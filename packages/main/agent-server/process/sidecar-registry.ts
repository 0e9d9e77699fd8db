import { randomUUID } from 'node:crypto';
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { replaceFile } from '../../core/storage/atomic-write.ts';
import { isMissing } from '../../core/storage/json-document.ts';
import { killRecordedProcess, killRecordedProcessSync, type RecordedProcess } from './recorded-process.ts';

interface SidecarRecord extends RecordedProcess {
  startedAt: number;
  instanceId: string;
  meta: object;
}

interface SidecarPidFile {
  schemaVersion: 1;
  appInstanceId: string;
  records: Record<string, SidecarRecord>;
}

/**
 * Records the host's long-lived child processes on disk, where the next start finds them after the host was killed. The
 * file exists only while there is a record.
 */
export class SidecarRegistry {
  private readonly file: string;
  private readonly appInstanceId = randomUUID();
  /** The processes of this run. On a full disk the file lacks them, or still names an older process. */
  private own: SidecarPidFile['records'] = {};

  constructor(
    userDataFolder: string,
    private readonly log: Logger,
  ) {
    this.file = join(userDataFolder, 'sidecar-pids.json');
  }

  registerSidecar(name: string, sidecar: RecordedProcess & { meta: object }): void {
    const record = { ...sidecar, startedAt: Date.now(), instanceId: randomUUID() };
    this.own[name] = record;
    this.save({ ...this.read()?.records, ...this.own });
    this.log.info(`[SidecarRegistry] Registered "${name}" pid=${sidecar.pid} binary=${sidecar.binary}`);
  }

  clearSidecar(name: string): void {
    const { [name]: cleared, ...others } = { ...this.read()?.records, ...this.own };
    if (!cleared) return;
    delete this.own[name];
    this.save(others);
    this.log.info(`[SidecarRegistry] Cleared record "${name}"`);
  }

  /** Ends the recorded processes of an earlier run. Call it before the host spawns anything. */
  async reapOrphans(): Promise<void> {
    const stored = this.read();
    if (!stored) {
      this.log.info('[SidecarRegistry] No PID file, clean start');
      return;
    }
    const orphans = Object.entries(stored.records);
    this.log.warn(
      `[SidecarRegistry] Reaping ${orphans.length} orphan(s) from previous run (prevAppInstanceId=${stored.appInstanceId})`,
    );
    for (const [name, record] of orphans) {
      try {
        const killed = await killRecordedProcess(record, this.log);
        this.log.info(`[SidecarRegistry] orphan "${name}" pid=${record.pid} killed=${killed}`);
      } catch (error) {
        this.log.warn(`[SidecarRegistry] Failed to reap orphan "${name}" pid=${record.pid}: ${messageOf(error)}`);
      }
    }
    this.save({});
  }

  /** Returns the number of killed processes. The file stays, in case one of them survives. */
  killAllSidecarsSync(): number {
    const records = Object.values({ ...this.read()?.records, ...this.own });
    return records.filter((record) => killRecordedProcessSync(record, this.log)).length;
  }

  private read(): SidecarPidFile | null {
    try {
      const { schemaVersion, appInstanceId, records } = fieldsOf(JSON.parse(readFileSync(this.file, 'utf8')));
      if (schemaVersion === 1 && typeof appInstanceId === 'string' && typeof records === 'object' && records) {
        const usable = Object.entries(records).filter(([, record]) => namesOneProcess(record));
        return { schemaVersion, appInstanceId, records: Object.fromEntries(usable) };
      }
      this.log.warn(`[SidecarRegistry] PID file schema mismatch, ignoring: ${this.file}`);
    } catch (error) {
      if (!isMissing(error)) this.warn('read', error);
    }
    return null;
  }

  private save(records: SidecarPidFile['records']): void {
    const empty = Object.keys(records).length === 0;
    const content: SidecarPidFile = { schemaVersion: 1, appInstanceId: this.appInstanceId, records };
    try {
      if (empty) rmSync(this.file, { force: true });
      else replaceFile(this.file, JSON.stringify(content, null, 2));
    } catch (error) {
      this.warn(empty ? 'delete' : 'write', error);
    }
  }

  private warn(verb: string, error: unknown): void {
    this.log.warn(`[SidecarRegistry] Failed to ${verb} PID file ${this.file}: ${messageOf(error)}`);
  }
}

/** Rejects the ids 0 and 1: as the target of a signal they mean our own group, or every process of the user. */
function namesOneProcess(record: unknown): boolean {
  const { pid, pgid, binary } = fieldsOf(record);
  return Number.isInteger(pid) && Number(pid) > 1 && (pgid === pid || !pgid) && typeof binary === 'string';
}
