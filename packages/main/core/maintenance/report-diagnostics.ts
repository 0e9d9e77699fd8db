/*
 * Turns the log folders into one uploaded archive and a feedback record that refers to it by file
 * key. `reportDiagnostics` picks the logs, has the archive written, and posts twice: first the
 * file, then the record, which needs the key from the first reply. Failures become an unsuccessful
 * result with a message, and the archive is removed on every way out once the work on it has
 * begun.
 */
import { existsSync, openAsBlob } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../base/error-message.ts';
import type { ExportResult } from '../log/log-manager.ts';
import { writeDiagnosticsArchive } from './diagnostics-archive.ts';
import {
  collectDiagnostics,
  type DiagnosticsReport,
  type DiagnosticsSources,
  minimalReport,
} from './diagnostics-report.ts';
import { listHostLogs, listRecentZarnLogs } from './log-samples.ts';

const HOST_LOG_COUNT = 5;
const UPLOAD = { initializing: 0, done: 1, failed: 2 };

/**
 * Replies are untyped, so their fields are read through `fieldsOf` and given defaults.
 */
interface Cloud {
  post(path: string, body: unknown): Promise<unknown>;
}

export interface ReportNeeds extends DiagnosticsSources {
  cloud: Cloud;
  readZarnPackageVersion(): string;
}

/**
 * Shared by all reports of this process and only ever growing, even if the clock is set back:
 * after 1000, another report at 1000 gets 1001.
 */
let lastArchiveTime = 0;

/** Packs the logs, uploads them and files the user's feedback with them. Never rejects, and leaves no archive behind. */
export async function reportDiagnostics(
  userDataFolder: string,
  { content = '' }: { content?: string },
  needs: ReportNeeds,
): Promise<ExportResult> {
  const logFolder = join(userDataFolder, 'logs');
  if (!existsSync(logFolder)) return { success: false, error: '日志目录不存在' };
  const hostLogs = (await listHostLogs(logFolder)).slice(0, HOST_LOG_COUNT);
  if (hostLogs.length === 0) return { success: false, error: '没有可上报的日志文件' };

  // Two exports in the same millisecond must not share a file.
  lastArchiveTime = Math.max(Date.now(), lastArchiveTime + 1);
  const archive = join(userDataFolder, 'temp', `velmor-logs-${lastArchiveTime}.zip`);
  try {
    await mkdir(dirname(archive), { recursive: true });
    // Failing to collect diagnostics must not cost the logs, so a minimal report that carries the
    // error goes into the archive instead.
    const report = await collectDiagnostics(needs).catch((error: unknown) => minimalReport(needs.app, error));
    await writeDiagnosticsArchive(archive, { hostLogs, zarnLogs: await listRecentZarnLogs(userDataFolder), report });
    const upload = await uploadDiagnosticsZip(archive, needs.cloud);
    // The `finally` block still runs on this return.
    if (!upload.success) return upload;

    const remark = remarkOf(report, needs.readZarnPackageVersion());
    const record = { feedbackType: 1, content, fileKey: upload.fileKey, remark };
    const { code, msg } = fieldsOf(await needs.cloud.post('/api/v1/feedback/add', record));
    // A refused record makes the whole report fail, although the file is already uploaded.
    return code === 0 ? upload : { success: false, error: `反馈提交失败: ${msg ?? ''}` };
  } catch (failure) {
    const error = messageOf(failure);
    // A timeout changes only the console line; the caller gets the original message either way.
    const timedOut = /ETIMEDOUT|timeout/.test(error);
    console.error(timedOut ? '[LogReporter] 日志上报超时（网络问题），已跳过' : `[LogReporter] 日志上报失败: ${error}`);
    return { success: false, error };
  } finally {
    // `force` accepts that the file may not exist, for instance when making the folder failed.
    await rm(archive, { force: true }).catch(() => {
      // A leftover archive does not change the outcome.
    });
  }
}

async function uploadDiagnosticsZip(archive: string, cloud: Cloud): Promise<ExportResult> {
  const form = new FormData();
  // The blob reads from the file on demand, so the archive must stay in place until the post has
  // finished.
  form.append('file', await openAsBlob(archive, { type: 'application/zip' }), basename(archive));
  const reply = fieldsOf(await cloud.post('/api/v1/file/upload', form));
  const code = reply.code ?? -1;
  const msg = reply.msg ?? '未知错误';
  const data = reply.data ?? { fileKey: '' };
  // An explicit status wins over the code: code 0 with status 0 is still a failure. Without a
  // status, the code decides.
  const status = reply.status ?? (code === 0 ? UPLOAD.done : UPLOAD.failed);
  if (status === UPLOAD.done) return { success: true, fileKey: String(fieldsOf(data).fileKey ?? '') };

  console.error(`[LogReporter] 文件上传失败: status=${status}, code=${code}, msg=${msg}, data=${JSON.stringify(data)}`);
  // A missing message was replaced above, so `||` is for one that is present but empty.
  const reason = status === UPLOAD.initializing ? '上传状态异常(仍在初始化)' : msg || '上传失败';
  return { success: false, error: `文件上传失败(status=${status}): ${reason}` };
}

/** The text that support sees without opening the archive. */
function remarkOf({ app, system, sidecars }: DiagnosticsReport, zarnAiVersion: string): string {
  // Takes a single object as well as a list, of which the first entry counts.
  const processor = fieldsOf([system.windowsProcessor].flat()[0]);
  // `JSON.stringify` drops undefined values, so the AVX fields and the variant are simply absent
  // where they are not known.
  return JSON.stringify({
    ...app,
    cpuModel: system.cpu.model,
    logicalCores: system.cpu.logicalCores,
    totalMemoryMb: system.totalMemoryMb,
    supportsAvx: processor.SupportsAvx,
    supportsAvx2: processor.SupportsAvx2,
    zarnVariant: sidecars.find(({ name }) => name === 'zarn')?.variant,
    zarnAiVersion,
    diagnosticsVersion: 2,
  });
}
