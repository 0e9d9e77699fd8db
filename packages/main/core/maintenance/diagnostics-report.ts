/*
 * Gathers facts about the app, the machine and the agent's files into one plain object that can be
 * written as JSON. `collectDiagnostics` does the full work and adds three Windows queries on that
 * platform, while `minimalReport` builds the same shape from `AppInfo` alone. A missing binary or
 * a failed query becomes an error text in the report, so the other findings are kept.
 */
import { createHash } from 'node:crypto';
import { createReadStream, existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { arch, cpus, freemem, release, totalmem, type, version } from 'node:os';
import { basename, join, relative, sep } from 'node:path';
import type { AppInfo } from '../base/app-info.ts';
import { messageOf } from '../base/error-message.ts';
import { queryWindows, type WindowsQuery } from './windows-queries.ts';

/** A file of the agent, and the places where it may lie. */
export interface SidecarBinary {
  name: string;
  target?: string;
  /**
   * The order matters: the first path that exists is the one described.
   */
  candidates: { path: string; variant: 'baseline' | 'standard' | 'bundled' }[];
}

interface SidecarRecord {
  name: string;
  variant?: string;
  target?: string;
  packagePath?: string;
  size?: number;
  modifiedAt?: string;
  sha256?: string;
  error?: string;
}

export interface LogSample {
  fileName: string;
  /**
   * The size on the disk, which for a `.gz` file is the compressed size.
   */
  sourceBytes: number;
  includedBytes: number;
  skipped?: string;
}

export interface DiagnosticsReport {
  collectedAt: string;
  app: AppInfo;
  system: {
    type: string;
    release: string;
    version: string;
    arch: string;
    totalMemoryMb: number;
    freeMemoryMb: number;
    cpu: { model: string; logicalCores: number; speedMhz?: number };
    windowsProcessor?: unknown;
  };
  sidecars: SidecarRecord[];
  /**
   * Failed Windows queries are noted here. The archive adds the logs it could not read to its own
   * copy.
   */
  collectionErrors: string[];
  windowsCrashEvents?: unknown;
  windowsSecurityDetections?: unknown;
  /**
   * Both sample lists stay unset here and are filled when the archive is written.
   */
  appLogSamples?: LogSample[];
  zarnLogSamples?: LogSample[];
}

export interface DiagnosticsSources {
  app: AppInfo;
  /** The folder that holds "resouces". */
  appFolder: string;
  listSidecarBinaries(): SidecarBinary[];
}

/** Describes the app, the machine and the agent's files. */
export async function collectDiagnostics(sources: DiagnosticsSources): Promise<DiagnosticsReport> {
  const { app, appFolder, listSidecarBinaries } = sources;
  const report: DiagnosticsReport = {
    collectedAt: new Date().toISOString(),
    app,
    system: describeSystem(),
    sidecars: await Promise.all(listSidecarBinaries().map((binary) => describeSidecar(binary, appFolder))),
    collectionErrors: [],
  };
  if (app.platform !== 'win32') return report;

  // Never rejects, so one failed query does not discard the other two. `void` turns the number
  // that `push` returns into undefined; otherwise it would stand in the report as the query's
  // result.
  const ask = (query: WindowsQuery) =>
    queryWindows(query).catch((error: unknown) => void report.collectionErrors.push(`${query}: ${messageOf(error)}`));
  [report.system.windowsProcessor, report.windowsCrashEvents, report.windowsSecurityDetections] = await Promise.all([
    ask('processor'),
    ask('windows-events'),
    ask('windows-security'),
  ]);
  return report;
}

/** The text in place of a report that could not be created. */
export function minimalReport(app: AppInfo, failure: unknown): DiagnosticsReport {
  // The zeros mean that nothing was measured. Only values already held in `app` are used, so this
  // cannot fail for the same reason as the full report.
  return {
    collectedAt: new Date().toISOString(),
    app,
    system: {
      type: app.platform,
      release: app.osVersion,
      version: app.osVersion,
      arch: app.arch,
      totalMemoryMb: 0,
      freeMemoryMb: 0,
      cpu: { model: 'unknown', logicalCores: 0 },
    },
    sidecars: [],
    collectionErrors: [messageOf(failure)],
  };
}

function describeSystem(): DiagnosticsReport['system'] {
  const processors = cpus();
  // `cpus()` may return an empty list. The model is then `unknown`, with 0 cores and no speed.
  const [first] = processors;
  const megabytes = (bytes: number) => Math.round(bytes / 1024 / 1024);
  return {
    type: type(),
    release: release(),
    version: version(),
    arch: arch(),
    totalMemoryMb: megabytes(totalmem()),
    freeMemoryMb: megabytes(freemem()),
    cpu: { model: first?.model.trim() || 'unknown', logicalCores: processors.length, speedMhz: first?.speed },
  };
}

async function describeSidecar({ name, target, candidates }: SidecarBinary, appFolder: string): Promise<SidecarRecord> {
  const found = candidates.find(({ path }) => existsSync(path));
  if (!found) return { name, error: 'binary not found' };
  const { path, variant } = found;
  // The separator at the end keeps a sibling folder from matching: with `/opt/app`, the file
  // `/opt/app/bin/x` becomes `resources/bin/x`, but `/opt/app-old/x` is outside and gives only
  // `x`.
  const packagePath = path.startsWith(join(appFolder, sep))
    ? join('resources', relative(appFolder, path))
    : basename(path);
  try {
    const { size, mtime } = await stat(path);
    const hash = createHash('sha256');
    // Hashing chunk by chunk avoids holding a whole binary in memory.
    for await (const chunk of createReadStream(path)) hash.update(chunk);
    return { name, variant, target, packagePath, size, modifiedAt: mtime.toISOString(), sha256: hash.digest('hex') };
  } catch (error) {
    // The file exists but could not be read. The record still tells which candidate was chosen.
    return { name, variant, target, packagePath, error: messageOf(error) };
  }
}
