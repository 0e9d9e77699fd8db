/*
 * Accepts a team package only if three descriptions of it agree: the bytes of its files, its
 * manifest and the hub's record. `verifyTeamPackage` first ties the bytes to the record by size
 * and digest, and only then reads the manifest from them and compares it with the record. A cached
 * package takes the same path, after its folder has been read into a map like the one from a ZIP.
 */
import { lstatSync, readdirSync, readFileSync } from 'node:fs';
import { join, posix } from 'node:path';
import type { AgentTeamVersion, HubFileEntry } from '@velmor/shared/hub';
import { sha256 } from '../hub/digest.ts';
import { parentFolders } from '../skills/skill-archive.ts';
import { hasLinkOnPath } from './managed-json.ts';
import { checkPackageMcpConfig } from './package-mcp.ts';
import {
  checkPackagePath,
  decodePackageText,
  demand,
  exactFields,
  isSameJson,
  MANIFEST_FILE,
} from './package-rules.ts';
import { readTeamManifest, splitTeamAgents, type TeamPackageManifest } from './team-manifest.ts';
import { checkTeamVersionRecord } from './team-package-files.ts';

export type PackageFiles = ReadonlyMap<string, Buffer>;

/** Throws unless the files, their manifest and the hub's record agree in everything. */
export function verifyTeamPackage(files: PackageFiles, record: AgentTeamVersion, slug: string): TeamPackageManifest {
  const listed = checkTeamVersionRecord(record, slug);
  // Equal counts, together with the lookup of each path below, prove that both sides have the same
  // paths: no file is extra and none is missing.
  demand(files.size === listed.size, '存在清单外文件或缺少文件');
  for (const [path, bytes] of files) {
    const file = listed.get(path);
    // An unlisted path gives undefined, which equals no length, so it fails here as well. The
    // digest is computed only if the size is right.
    demand(file?.size === bytes.length && file.sha256 === sha256(bytes), `文件大小或摘要不匹配：${path}`);
    // Called only for its check: the text is dropped, but a file that can't be decoded stops the
    // verification.
    decodePackageText(bytes, path);
  }

  const manifest = readTeamManifest(packageText(files, MANIFEST_FILE), new Set(files.keys()));
  const mode = splitTeamAgents(manifest).members.length > 0 ? 'team' : 'single';
  demand(record.agentMode === mode, 'API 专家类型与包内人数不一致');
  demand(
    manifest.slug === slug && manifest.version === record.version && isSameJson(manifest, record.teamManifest),
    '包内 manifest 与 API teamManifest 不一致',
  );
  // The record lists the manifest and the manifest doesn't, so that entry is taken out before the
  // comparison. Sorting makes the order of the two lists irrelevant.
  const recordFiles = record.files.filter(({ path }) => path !== MANIFEST_FILE);
  demand(isSameJson(sortedBy('path', recordFiles), sortedBy('path', manifest.files)), '包内 files 与 API files 不一致');
  for (const { path, slug: name } of manifest.dependencies)
    if (path) checkPackageMcpConfig(packageText(files, path), name);
  checkHubDependencies(manifest, record);
  return manifest;
}

/** The same for a package that is unpacked in the cache. */
export function verifyCachedTeamPackage(folder: string, record: AgentTeamVersion, slug: string): TeamPackageManifest {
  // The record is checked again in `verifyTeamPackage`, but its list is needed here already, to
  // limit what is read from the disk.
  const listed = checkTeamVersionRecord(record, slug);
  demand(!hasLinkOnPath(folder), '受管路径不能包含符号链接');
  return verifyTeamPackage(readListedFiles(folder, listed), record, slug);
}

export function packageFile(files: PackageFiles, path: string): Buffer {
  const bytes = files.get(path);
  // A Buffer is truthy even when empty, so this fails only for a path that isn't in the map.
  demand(bytes, '存在清单外文件或缺少文件');
  return bytes;
}

function packageText(files: PackageFiles, path: string): string {
  return decodePackageText(packageFile(files, path), path);
}

/** The record lists exactly the MCP servers that are missing in the package, each with its pinned version. */
function checkHubDependencies(manifest: TeamPackageManifest, { dependencies }: AgentTeamVersion): void {
  // A server pinned to 1.0.0 is expected with "1.0.0" as both range and resolved version. Servers
  // whose configuration is in the package are left out.
  const expected = manifest.dependencies
    .filter(({ path }) => !path)
    .map(({ kind, slug, version, required }) => ({
      kind,
      slug,
      versionRange: version,
      resolvedVersion: version,
      required,
    }));
  demand(Array.isArray(dependencies) && dependencies.length === expected.length, '包内 MCP 依赖与 API 不一致');
  // Runs before the sort, which reads `slug` from each item. The returned fields aren't needed.
  for (const each of dependencies) exactFields(each, ['kind', 'slug', 'versionRange', 'resolvedVersion', 'required']);
  demand(isSameJson(sortedBy('slug', dependencies), sortedBy('slug', expected)), '包内 MCP 精确依赖与 API 不一致');
}

/**
 * Refuses anything that the record doesn't list before reading it. A missing file isn't noticed
 * here, but makes the count in `verifyTeamPackage` differ.
 */
function readListedFiles(folder: string, listed: ReadonlyMap<string, HubFileEntry>): PackageFiles {
  const folders = parentFolders(listed.keys());
  const files = new Map<string, Buffer>();
  const walk = (parent: string) => {
    for (const name of readdirSync(join(folder, parent))) {
      // `posix.join` gives "/" on Windows too, as in the record's paths. For the top folder, the
      // empty parent leaves just the name.
      const path = checkPackagePath(posix.join(parent, name));
      // `lstatSync` doesn't follow links, so a symbolic link is neither a directory nor a file
      // here and fails below.
      const found = lstatSync(join(folder, path));
      if (found.isDirectory()) {
        demand(folders.has(path), '缓存含清单外目录');
        walk(path);
        continue;
      }
      // A link count above 1 means that the same file has another name elsewhere, through which
      // its content could change. Comparing the size first keeps an oversized file out of memory.
      demand(
        found.isFile() && found.nlink === 1 && listed.get(path)?.size === found.size,
        '缓存含链接、清单外文件或大小不符',
      );
      files.set(path, readFileSync(join(folder, path)));
    }
  };
  walk('');
  return files;
}

/**
 * Returns a sorted copy and leaves the caller's list as it is. Comparing with `<` doesn't depend
 * on the locale. Equal keys have no defined order, which is harmless while the keys of one
 * compared list are unique.
 */
function sortedBy<Key extends string, Item extends Record<Key, string>>(key: Key, items: readonly Item[]): Item[] {
  return items.toSorted((a, b) => (a[key] < b[key] ? -1 : 1));
}
