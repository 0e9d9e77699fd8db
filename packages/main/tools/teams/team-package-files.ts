/*
 * Holds the size limits of a package and checks the lists that describe its files.
 * `checkPackageFileList` serves both the hub's record and the manifest, which differ only in
 * whether the manifest itself is listed. `checkTeamVersionRecord` checks the record's own fields
 * first and then returns its files as a map, against which the real bytes can be compared.
 */
import type { AgentTeamVersion, HubFileEntry } from '@velmor/shared/hub';
import { isWholeNumber } from '../hub/digest.ts';
import { TEAM_ZIP_LIMIT_BYTES } from '../hub/hub-downloads.ts';
import {
  checkPackagePath,
  clashes,
  demand,
  exactFields,
  isExactVersion,
  isLowerSha256,
  isSlug,
  MANIFEST_FILE,
  PROFILE,
} from './package-rules.ts';

/**
 * Includes the manifest, so the manifest's own list may have 127 files at most.
 */
export const MAX_ENTRIES = 128;
export const MAX_UNPACKED_BYTES = 2 * 1024 * 1024;
/** An archive that contains only its end record. */
export const END_RECORD_BYTES = 22;

const MAX_FILE_BYTES = 256 * 1024;
const MAX_MANIFEST_BYTES = 64 * 1024;

/**
 * The least size is 1, so an empty file is refused. The result also narrows `size` to a number,
 * which the sum of sizes relies on.
 */
export function isAllowedFileSize(path: string, size: unknown): size is number {
  return isWholeNumber(size, 1, path === MANIFEST_FILE ? MAX_MANIFEST_BYTES : MAX_FILE_BYTES);
}

export function isAllowedArchiveSize(size: unknown): boolean {
  return isWholeNumber(size, END_RECORD_BYTES, TEAM_ZIP_LIMIT_BYTES);
}

/** The hub's record lists the manifest; the manifest does not list itself. */
export function checkPackageFileList(list: unknown, withManifest: boolean): Map<string, HubFileEntry> {
  const most = withManifest ? MAX_ENTRIES : MAX_ENTRIES - 1;
  demand(Array.isArray(list) && list.length >= 1 && list.length <= most, '文件清单数量无效');
  const files = new Map<string, HubFileEntry>();
  let totalBytes = 0;
  for (const entry of list) {
    const { path: given, size, sha256 } = exactFields(entry, ['path', 'size', 'sha256']);
    const path = checkPackagePath(given);
    demand(path === MANIFEST_FILE || /^(agents|skills|mcps)\//.test(path), '文件不在包目录内');
    demand(
      (withManifest || path !== MANIFEST_FILE) && isAllowedFileSize(path, size) && isLowerSha256(sha256),
      '文件大小或摘要格式无效',
    );
    // Must come before `files.set`, because the path is compared with those already stored and
    // would otherwise meet itself.
    demand(!clashes(path, files.keys()), '重复路径、大小写碰撞或文件目录冲突');
    files.set(path, { path, size, sha256 });
    totalBytes += size;
  }
  // The limit per file isn't enough: eight files of 256 KiB already reach the 2 MiB allowed in
  // total, while the list may hold many more.
  demand(
    totalBytes <= MAX_UNPACKED_BYTES && (!withManifest || files.has(MANIFEST_FILE)),
    '解压总大小超限或缺少 manifest.json',
  );
  return files;
}

/** Checks the hub's record of a team package, and returns its files by their paths. */
export function checkTeamVersionRecord(record: AgentTeamVersion, slug: string): Map<string, HubFileEntry> {
  // The declared type proves nothing about data that came from the hub, so the fields are checked
  // at run time before the list is read.
  const { version, profile, agentMode, format } = record;
  demand(
    isSlug(slug) && isExactVersion(version) && profile === PROFILE && isAgentMode(agentMode) && format === 'zip',
    'API 版本或资源类型不匹配',
  );
  const { size, sha256 } = exactFields(record.archive, ['size', 'sha256']);
  demand(isAllowedArchiveSize(size) && isLowerSha256(sha256), 'API 整包摘要或大小无效');
  return checkPackageFileList(record.files, true);
}

export function isAgentMode(value: unknown): boolean {
  return value === 'single' || value === 'team';
}
