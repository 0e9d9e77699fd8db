import { createHash } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { mkdir, readdir, readFile, stat } from 'node:fs/promises';
import { dirname, join, posix } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type { HubFileEntry, SkillVersionManifest } from '@velmor/shared/hub';
import { fieldsOf } from '@velmor/shared/is-record';
import type { Entry, ZipFile } from 'yauzl';
import { messageOf } from '../../core/base/error-message.ts';
import { isSha256, isWholeNumber, sha256 } from '../hub/digest.ts';
import { SKILL_FILE } from './skill-folders.ts';

const MAX_FILES = 10_000;
const MAX_TOTAL_BYTES = 256 * 1024 * 1024;
const REGULAR_FILE = 0x8000;
const FOLDER = 0x4000;

type FileList = Pick<SkillVersionManifest, 'files'>;
type ListedFiles = ReadonlyMap<string, HubFileEntry>;

/** The manifest's files by their paths, with digests in lower case. Throws when the list is unsafe or too large. */
export function checkSkillFileList({ files }: FileList): ListedFiles {
  if (!Array.isArray(files) || files.length === 0 || files.length > MAX_FILES) throw new Error('技能文件清单无效');
  const listed = new Map<string, HubFileEntry>();
  const lowerPaths = new Set<string>();
  let totalBytes = 0;
  for (const file of files) {
    const { path: given, size, sha256: digest } = fieldsOf(file);
    const path = checkSkillPath(given);
    if (lowerPaths.has(path.toLowerCase()) || !isWholeNumber(size, 0) || !isSha256(digest)) {
      throw new Error(`技能文件清单无效: ${path}`);
    }
    lowerPaths.add(path.toLowerCase());
    listed.set(path, { path, size, sha256: digest.toLowerCase() });
    totalBytes += size;
  }
  if (totalBytes > MAX_TOTAL_BYTES || !listed.has(SKILL_FILE)) throw new Error('技能清单缺少 SKILL.md 或大小超限');
  return listed;
}

/**
 * Unpacks an archive that holds exactly the manifest's files into a folder that must not exist yet. Nothing is written
 * before the archive's whole directory has passed. After a failure the caller removes the folder.
 */
export async function extractSkillZip(zip: Buffer, folder: string, manifest: FileList): Promise<void> {
  const listed = checkSkillFileList(manifest);
  const archive = await openArchive(zip);
  const entries = await inspectEntries(archive, listed);
  await mkdir(folder, { mode: 0o700 });
  for (const [entry, file] of entries) await extractFile(archive, entry, file, folder);
  await verifySkillFiles(folder, manifest);
}

/** Throws unless the folder holds exactly the manifest's files. */
export async function verifySkillFiles(folder: string, manifest: FileList): Promise<void> {
  const listed = checkSkillFileList(manifest);
  let found = 0;
  const walk = async (parent: string) => {
    for (const entry of await readdir(join(folder, parent), { withFileTypes: true })) {
      const path = posix.join(parent, entry.name);
      if (entry.isDirectory()) {
        await walk(path);
        continue;
      }
      const file = entry.isFile() && listed.get(path);
      if (!file) throw new Error(`解压内容包含清单外文件: ${path}`);
      const absolute = join(folder, path);
      if ((await stat(absolute)).size !== file.size || sha256(await readFile(absolute)) !== file.sha256) {
        throw new Error(`技能文件摘要或大小不匹配: ${path}`);
      }
      found += 1;
    }
  };
  await walk('');
  if (found !== listed.size) throw new Error('解压内容缺少清单中的文件');
}

/** The Unix file type of a zip entry; 0 when the archive does not say. */
function zipFileType(externalAttributes: number): number {
  return (externalAttributes >>> 16) & 0xf000;
}

export function isPlainZipFile(externalAttributes: number): boolean {
  return [0, REGULAR_FILE].includes(zipFileType(externalAttributes));
}

/** Every folder above these paths: "a" and "a/b" for "a/b/c". */
export function parentFolders(paths: Iterable<string>): Set<string> {
  const folders = new Set<string>();
  for (const path of paths) {
    for (let end = path.indexOf('/'); end >= 0; end = path.indexOf('/', end + 1)) folders.add(path.slice(0, end));
  }
  return folders;
}

/** The rule for segments also covers "." and "..", and a leading "/". */
function checkSkillPath(path: unknown): string {
  const safe =
    typeof path === 'string' &&
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused.
    !/[\\:\0-\x1f]/.test(path) &&
    path.split('/').every((segment) => /[^. ]$/.test(segment));
  if (!safe) throw new Error(`技能包包含不安全路径: ${path}`);
  return path;
}

async function openArchive(zip: Buffer): Promise<ZipFile> {
  const { fromBufferPromise } = await import('yauzl');
  // Names are read as they are stored. Sizes are counted in `extractFile`, which stops at the first byte too many.
  const options = { decodeStrings: false, validateEntrySizes: false, autoClose: false };
  return fromBufferPromise(zip, options).catch((cause) => {
    throw new Error(messageOf(cause) || '无法读取 ZIP', { cause });
  });
}

/** The file entries, each with its row of the list. Their total size is bounded by that of the list. */
async function inspectEntries(archive: ZipFile, listed: ListedFiles): Promise<[Entry, HubFileEntry][]> {
  if (archive.entryCount > MAX_FILES) throw new Error('ZIP 文件数量超过限制');
  const folders = parentFolders(listed.keys());
  const lowerNames = new Set<string>();
  const files: [Entry, HubFileEntry][] = [];
  for await (const entry of archive.eachEntry()) {
    const stored = entry.fileNameRaw.toString();
    const name = checkSkillPath(stored.replace(/\/$/, ''));
    const isPlain = isPlainZipFile(entry.externalFileAttributes);
    if (!isPlain && zipFileType(entry.externalFileAttributes) !== FOLDER) throw new Error('ZIP 包含符号链接或特殊文件');
    if (lowerNames.has(name.toLowerCase())) throw new Error(`ZIP 包含重复路径: ${name}`);
    lowerNames.add(name.toLowerCase());
    if (stored.endsWith('/')) {
      if (!folders.has(name)) throw new Error(`ZIP 包含清单外目录: ${name}`);
      continue;
    }
    const file = listed.get(name);
    if (!isPlain || file?.size !== entry.uncompressedSize) throw new Error(`ZIP 文件不符合清单: ${name}`);
    files.push([entry, file]);
  }
  if (files.length !== listed.size) throw new Error('ZIP 缺少清单中的文件');
  return files;
}

async function extractFile(archive: ZipFile, entry: Entry, file: HubFileEntry, folder: string): Promise<void> {
  const target = join(folder, file.path);
  await mkdir(dirname(target), { recursive: true, mode: 0o700 });
  const hash = createHash('sha256');
  let size = 0;
  async function* measured(chunks: AsyncIterable<Buffer>) {
    for await (const chunk of chunks) {
      size += chunk.length;
      if (size > file.size) throw new Error('ZIP 解压大小超过清单');
      hash.update(chunk);
      yield chunk;
    }
  }
  const content = await archive.openReadStreamPromise(entry);
  await pipeline(measured(content), createWriteStream(target, { flags: 'wx', mode: 0o600 }));
  if (size !== file.size || hash.digest('hex') !== file.sha256)
    throw new Error(`技能文件摘要或大小不匹配: ${file.path}`);
}
