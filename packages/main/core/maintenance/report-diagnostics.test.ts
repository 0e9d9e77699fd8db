/*
 * Runs the whole report on real files in a test folder, with a fake cloud that answers from a list
 * of prepared replies. `send` gives back what a test can judge: the result, the entries of the
 * uploaded archive, the feedback records and the parsed diagnostics. The tests cover the choice
 * and cutting of logs, the masking, the failures of single sources and of the cloud, and the
 * removal of the archive.
 */
import { createHash, randomBytes } from 'node:crypto';
import { existsSync, readdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { expect, it } from 'vitest';
import { getAppInfo } from '../base/app-info.ts';
import { testFolder } from '../testing/test-folder.ts';
import { zipEntries } from '../testing/zip-entries.ts';
import { SAMPLE_BYTES } from './log-samples.ts';
import { type ReportNeeds, reportDiagnostics } from './report-diagnostics.ts';

const APP = getAppInfo({
  version: '1.2.3',
  locale: 'zh',
  versions: { shell: '1', scriptRuntime: '2', webEngine: '3' },
});
/**
 * Without a `status`, code 0 alone makes the upload count as done.
 */
const UPLOADED = { code: 0, data: { fileKey: 'key' } };
const ZARN_LOGS = 'velmor-data/velmor-dev-data/xdg/data/zarn/log';

/**
 * Each post takes the next reply, and gets undefined once the list is used up. `needs` is spread
 * last, so a test can replace any default, even the cloud.
 */
async function send(folder: string, needs: Partial<ReportNeeds> = {}, replies: unknown[] = [UPLOADED, { code: 0 }]) {
  let entries: Record<string, string> = {};
  const records: unknown[] = [];
  async function post(_path: string, body: unknown) {
    // The archive has to be unpacked during the post, because it is deleted before the report
    // settles.
    if (body instanceof FormData) entries = zipEntries(Buffer.from(await (body.get('file') as File).arrayBuffer()));
    else records.push(body);
    return replies.shift();
  }
  const defaults = { app: APP, appFolder: folder, listSidecarBinaries: () => [], readZarnPackageVersion: () => '9' };
  const result = await reportDiagnostics(folder, {}, { ...defaults, cloud: { post }, ...needs });
  // When nothing was uploaded, `entries` is empty and `report` is an empty object.
  return { result, entries, records, report: JSON.parse(entries['diagnostics/diagnostics.json'] ?? '{}') };
}

/** Writes the files, the first as the newest. */
function folderWith(files: Record<string, string | Buffer>): string {
  const folder = testFolder(Object.keys(files));
  // Times one second apart fix the order; files written in quick succession could otherwise share
  // a modification time.
  for (const [index, [name, content]] of Object.entries(files).entries()) {
    writeFileSync(join(folder, name), content);
    utimesSync(join(folder, name), 1000 - index, 1000 - index);
  }
  return folder;
}

it('packs the ends of the newest logs, and continues after one that is too large or damaged', {
  timeout: 60_000,
}, async () => {
  // 100,000 lines of 105 characters with their line breaks make 10,599,999 bytes. Unpacked from
  // gzip, that goes round the reader's buffer of 2,113,536 bytes five times, so the end must be
  // put back in order; the plain file is read from an offset and just fills the buffer.
  const full = Array.from({ length: 100_000 }, (_, line) => `${line}`.padEnd(105, '.')).join('\n');
  // Five host logs are taken by age: c, full, large, damaged and a. `other.txt` does not match the
  // pattern and `sixth.log` comes too late. Of the four agent logs, which lie in two folders, the
  // oldest, w, is dropped.
  const folder = folderWith({
    'logs/c.log': full,
    'logs/full.log.gz': gzipSync(full),
    'logs/large.log.gz': randomBytes(SAMPLE_BYTES + 1),
    'logs/damaged.log.gz': 'no gzip',
    'logs/other.txt': '',
    'logs/a.log': '',
    'logs/sixth.log': '',
    'velmor-data/xdg/data/zarn/log/z.log': 'z',
    ...Object.fromEntries(['y', 'x', 'w'].map((name) => [`${ZARN_LOGS}/${name}.log`, name])),
    'resouces/halden-server': 'program',
  });
  // Only `halden-server` was written to the folder, so the candidate for `zarn` leads nowhere and
  // gives the "binary not found" entry.
  const binary = (name: string) => ({
    name,
    candidates: [{ path: join(folder, 'resouces', name), variant: 'bundled' as const }],
  });
  const { result, entries, report, records } = await send(folder, {
    listSidecarBinaries: () => [binary('zarn'), binary('halden-server')],
  });

  expect(result).toEqual({ success: true, fileKey: 'key' });
  expect(Object.keys(entries)).toEqual([
    ...['c', 'full', 'a'].map((name) => `app-logs/${name}.log`),
    ...['01-z', '02-y', '03-x'].map((name) => `diagnostics/zarn-logs/${name}.log`),
    'diagnostics/diagnostics.json',
  ]);
  // Comparing to a boolean keeps a failure from printing two texts of 2 MiB.
  for (const name of ['c', 'full']) expect(entries[`app-logs/${name}.log`] === full.slice(-SAMPLE_BYTES)).toBe(true);
  // `toMatchObject` ignores further fields but not further array elements. So the damaged file
  // must be missing from the samples and appear as an error, while the one that is too large stays
  // in the list as skipped.
  expect(report).toMatchObject({
    appLogSamples: [
      { fileName: 'c.log', sourceBytes: full.length, includedBytes: SAMPLE_BYTES },
      { fileName: 'full.log.gz', includedBytes: SAMPLE_BYTES },
      { fileName: 'large.log.gz', includedBytes: 0, skipped: 'compressed file exceeds 2097152 bytes' },
      { fileName: 'a.log', includedBytes: 0 },
    ],
    collectionErrors: [expect.stringMatching(/^app-log damaged.log.gz: /)],
    sidecars: [
      { name: 'zarn', error: 'binary not found' },
      { packagePath: 'resources/resouces/halden-server', sha256: createHash('sha256').update('program').digest('hex') },
    ],
  });
  const remark = expect.stringMatching(/"totalMemoryMb":\d+,"zarnAiVersion":"9","diagnosticsVersion":2}$/);
  expect(records).toEqual([{ feedbackType: 1, content: '', fileKey: 'key', remark }]);
  expect(readdirSync(join(folder, 'temp'))).toEqual([]);
});

it('masks secrets in every entry, also if the name of a secret was cut off, and in the minimal report', async () => {
  const line = JSON.stringify({ message: JSON.stringify({ apiKey: 'PLANTED', path: 'C:\\Users\\PLANTED\\a' }) });
  // The key and its opening quote take 13 bytes and the rest is padded to exactly `SAMPLE_BYTES`,
  // so the sample of `cut.log` starts at the secret itself. Only the context read ahead of it
  // shows that this is a password.
  const { entries, report } = await send(
    folderWith({
      'logs/cut.log': `{"password":"${'PLANTED"}\n'.padEnd(SAMPLE_BYTES, '.')}`,
      'logs/packed.log.gz': gzipSync(line),
      [`${ZARN_LOGS}/a.log`]: `Authorization: Bearer PLANTED\n${line}`,
    }),
    {
      listSidecarBinaries() {
        throw new Error('Cannot read C:\\Users\\PLANTED');
      },
    },
  );
  expect(Object.values(entries).map((text) => text.includes('PLANTED'))).toEqual([false, false, false, false]);
  // The error replaces the full report by the minimal one, known here by its memory of 0, and its
  // own text is masked too.
  expect(report).toMatchObject({ system: { totalMemoryMb: 0 }, collectionErrors: ['Cannot read C:\\Users\\<user>'] });
});

// Elsewhere than on Windows `powershell.exe` is normally absent, so claiming the platform makes
// every query fail.
it.skipIf(process.platform === 'win32')('reports each Windows query that cannot run, and still sends', async () => {
  const { result, report } = await send(testFolder(['logs/a.log']), { app: { ...APP, platform: 'win32' } });
  const labels = report.collectionErrors.map((text: string) => text.split(':')[0]).sort();
  expect([result.success, labels]).toEqual([true, ['processor', 'windows-events', 'windows-security']]);
});

// In turn: an empty message, a status that overrules code 0, a reply without any field, and a
// refusal of the feedback after a good upload.
it.each([
  [[{ code: -1, msg: '', data: null }], '文件上传失败(status=2): 上传失败'],
  [[{ ...UPLOADED, status: 0 }], '文件上传失败(status=0): 上传状态异常(仍在初始化)'],
  [[{}], '文件上传失败(status=2): 未知错误'],
  [[UPLOADED, { code: 7, msg: '太长' }], '反馈提交失败: 太长'],
])('fails after the replies %j, and deletes the archive', async (replies, error) => {
  // `send` consumes its list, and `replies.length` is still needed below.
  const folder = testFolder(['logs/a.log']);
  const { result, records } = await send(folder, {}, [...replies]);
  // Only the last row gets as far as posting a record: two replies, one record. The others stop at
  // the upload.
  expect([result, records.length]).toEqual([{ success: false, error }, replies.length - 1]);
  expect(readdirSync(join(folder, 'temp'))).toEqual([]);
});

it.each([
  [[], '日志目录不存在'],
  [['logs/a.txt'], '没有可上报的日志文件'],
])('makes no archive of %j', async (files, error) => {
  const folder = testFolder(files);
  expect((await send(folder)).result).toEqual({ success: false, error });
  // Both checks come before the temporary folder is made.
  expect(existsSync(join(folder, 'temp'))).toBe(false);
});
