/*
 * Stores installed team versions on disk and checks later that they are unchanged. A build is
 * filled in a hidden folder beside its final place and becomes visible by a rename to its
 * fingerprint. Verification goes from the team's record to the package, the agents file and each
 * resource, and compares them with the recorded digests and manifests. The running builds are
 * known in memory to one TeamCache object, so builds under the same root have to share it.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import type { AgentTeamVersion } from '@velmor/shared/hub';
import { readIfPresent } from '../../agent-config/files/config-file.ts';
import { sha256 } from '../hub/digest.ts';
import { extractSkillZip, verifySkillFiles } from '../skills/skill-archive.ts';
import { readManagedJson, refuseLinks, writeManagedJson } from './managed-json.ts';
import { checkDigest, checkSlug, checkVersion } from './native-resource.ts';
import { isLowerSha256, MANIFEST_FILE } from './package-rules.ts';
import { verifyCachedTeamPackage } from './team-package.ts';
import type { AgentTeamRecord, ResolvedResource, ResourceRef } from './team-record.ts';

export const TEAM_FILE = 'team.json';
export const AGENTS_FILE = 'agents.json';
export const PACKAGE_FOLDER = 'package';

/**
 * No fingerprint contains a dot, so versionFolders never lists a build.
 */
const BUILD_PREFIXES = { native: '.install-', zip: '.zip-install-' };

/** The installed versions of teams, each in "teams/<slug>/<fingerprint>". */
export class TeamCache {
  /**
   * Spares running builds from the removal of leftovers, so that two installs of one team can go
   * on side by side.
   */
  private readonly activeBuilds = new Set<string>();

  constructor(private readonly cacheRoot: string) {}

  versionFolder(slug: string, fingerprint: string): string {
    return refuseLinks(join(this.cacheRoot, 'teams', slug, fingerprint));
  }

  /** Fills a hidden folder and renames it, so that a version's folder is complete from its first moment. */
  async build(folder: string, format: keyof typeof BUILD_PREFIXES, fill: (build: string) => Promise<void>) {
    const parent = dirname(folder);
    mkdirSync(parent, { recursive: true, mode: 0o700 });
    this.removeInterruptedBuilds(parent);
    // Made in the parent of the final folder, so that the rename stays within one file system.
    const build = mkdtempSync(join(parent, BUILD_PREFIXES[format]));
    this.activeBuilds.add(build);
    try {
      await fill(build);
      // An install of the same content from another source may have finished first.
      if (!existsSync(folder)) renameSync(build, folder);
    } finally {
      // After the rename this path is gone, and "force" lets the removal pass. After a failure, or
      // when another install was first, it clears the unused build.
      this.activeBuilds.delete(build);
      rmSync(build, { recursive: true, force: true });
    }
  }

  /** The folders of all installed versions of a team. */
  versionFolders(slug: string): string[] {
    const parent = join(this.cacheRoot, 'teams', slug);
    // Throws when the team has no folder yet, so it is meant for teams with an install behind
    // them.
    return readdirSync(parent)
      .filter(isLowerSha256)
      .map((fingerprint) => join(parent, fingerprint));
  }

  /** For a version that has failed its check. What a crash leaves of it fails the check too. */
  discard(folder: string): void {
    rmSync(folder, { recursive: true, force: true });
  }

  /**
   * A build folder that is not active was left by a run that ended before its cleanup, as in a
   * crash. Both prefixes are cleared, whichever format the new build has.
   */
  private removeInterruptedBuilds(parent: string): void {
    for (const name of readdirSync(parent)) {
      const isBuild = Object.values(BUILD_PREFIXES).some((prefix) => name.startsWith(prefix));
      if (isBuild && !this.activeBuilds.has(join(parent, name)))
        rmSync(join(parent, name), { recursive: true, force: true });
    }
  }
}

/**
 * A skill "notes" in version 1.2.0 is in "resources/skill/notes/1.2.0". Slug and version become
 * folder names, so verifyResource checks them before it builds the path.
 */
export function resourceFolder(versionFolder: string, { kind, slug, version }: ResourceRef): string {
  return join(versionFolder, 'resources', kind, slug, version);
}

/**
 * The manifest is stored beside the content, because verifyResource later reads the version and
 * the file entries from it. A skill is unpacked into "files", while other kinds stay one file
 * named "payload".
 */
export async function writeResource(build: string, resource: ResolvedResource): Promise<void> {
  const folder = resourceFolder(build, resource);
  writeManagedJson(join(folder, MANIFEST_FILE), resource.manifest);
  if (resource.kind === 'skill') await extractSkillZip(resource.bytes, join(folder, 'files'), resource.manifest);
  else writeNewFile(join(folder, 'payload'), resource.bytes);
}

export function writeNewFile(path: string, content: Buffer): void {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  // The flag "wx" makes the write fail if the file exists, so nothing is overwritten unnoticed.
  writeFileSync(path, content, { flag: 'wx', mode: 0o600 });
}

/** Throws when a file of an installed version differs from the downloaded one. */
export async function verifyTeam(record: AgentTeamRecord): Promise<void> {
  const folder = refuseLinks(record.cacheDirectory);
  if (record.packageFormat === 'zip') {
    if (!record.packageManifest) throw new Error('Agent ZIP 缓存缺少版本清单');
    verifyCachedTeamPackage(join(folder, PACKAGE_FOLDER), record.packageManifest, record.slug);
  }
  const agents = readIfPresent(refuseLinks(join(folder, AGENTS_FILE)));
  // A missing agents file fails in the same way as a changed one.
  if (!agents || sha256(agents) !== record.agentsSha256) throw new Error('Agent 缓存配置校验失败，请重新召唤');
  for (const resource of record.resources) await verifyResource(folder, resource);
}

async function verifyResource(versionFolder: string, resource: ResourceRef): Promise<void> {
  checkSlug(resource.slug);
  checkVersion(resource.version);
  const folder = resourceFolder(versionFolder, resource);
  const manifest = readManagedJson<AgentTeamVersion>(join(folder, MANIFEST_FILE));
  // A missing manifest has no version and fails here too, so the checks below can rely on it.
  if (manifest?.version !== resource.version) throw new Error('Agent 缓存版本不匹配');
  if (resource.kind === 'skill') await verifySkillFiles(refuseLinks(join(folder, 'files')), manifest);
  else checkDigest(readFileSync(refuseLinks(join(folder, 'payload'))), resource.sha256, manifest.files[0]);
}
