/*
 * Packs log samples and the diagnostics report into one zip file. The zip is streamed to the disk
 * while `addEntries` is still filling it, one log after the other. The report goes in last,
 * because it also records how much of each log was included and which logs could not be read.
 */
import { createWriteStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { ZipFile } from 'yazl';
import { messageOf } from '../base/error-message.ts';
import type { DiagnosticsReport, LogSample } from './diagnostics-report.ts';
import { LogTailReader, SAMPLE_BYTES } from './log-samples.ts';
import { redactLogText } from './redact-log-text.ts';

const COMPRESSION = { compressionLevel: 9 };

interface ArchiveContent {
  hostLogs: string[];
  zarnLogs: string[];
  report: DiagnosticsReport;
}

/** Resolves when the file is closed. Every text in it is masked. */
export async function writeDiagnosticsArchive(path: string, content: ArchiveContent): Promise<void> {
  const zip = new ZipFile();
  const file = createWriteStream(path, { mode: 0o600 });
  // An error of the zip object does not pass through its output stream. Destroying the file makes
  // the pipeline reject instead of waiting for more data.
  zip.on('error', (error) => file.destroy(error));
  await Promise.all([pipeline(zip.outputStream, file), addEntries(zip, content)]);
}

async function addEntries(zip: ZipFile, { hostLogs, zarnLogs, report }: ArchiveContent): Promise<void> {
  const reader = new LogTailReader();
  // A copy, so that the caller's report stays unchanged.
  const collectionErrors = [...report.collectionErrors];

  async function addLog(path: string, entryName: string): Promise<LogSample> {
    const { size } = await stat(path);
    const source = { fileName: basename(path), sourceBytes: size };
    // The limit applies to the compressed size. A plain log of any size goes to the reader.
    if (path.endsWith('.gz') && size > SAMPLE_BYTES) {
      return { ...source, includedBytes: 0, skipped: `compressed file exceeds ${SAMPLE_BYTES} bytes` };
    }
    const { content, includedBytes } = await reader.read(path, size);
    zip.addBuffer(content, entryName, COMPRESSION);
    return { ...source, includedBytes };
  }

  async function addLogs(label: string, paths: string[], entryName: (fileName: string, index: number) => string) {
    const samples: LogSample[] = [];
    for (const [index, path] of paths.entries()) {
      try {
        samples.push(await addLog(path, entryName(basename(path), index)));
      } catch (error) {
        // An unreadable log costs only its own sample; the loop goes on with the next path.
        collectionErrors.push(`${label} ${basename(path)}: ${messageOf(error)}`);
      }
    }
    // `JSON.stringify` leaves out a key whose value is undefined, so an empty group does not
    // appear in the report.
    return samples.length > 0 ? samples : undefined;
  }

  const appLogSamples = await addLogs('app-log', hostLogs, (name) => `app-logs/${name.replace(/\.gz$/, '')}`);
  // The number keeps logs with the same name from different folders apart: index 0 and `a.log`
  // give `01-a.log`.
  const zarnLogSamples = await addLogs(
    'zarn-log',
    zarnLogs,
    (name, index) => `diagnostics/zarn-logs/${String(index + 1).padStart(2, '0')}-${name}`,
  );
  const complete: DiagnosticsReport = { ...report, collectionErrors, appLogSamples, zarnLogSamples };
  // Error messages name paths, and with them the account.
  const text = JSON.stringify(complete, (_key, value) => (typeof value === 'string' ? redactLogText(value) : value), 2);
  zip.addBuffer(Buffer.from(text), 'diagnostics/diagnostics.json', COMPRESSION);
  // The output stream ends only after this call, and the pipeline waits for that.
  zip.end();
}
