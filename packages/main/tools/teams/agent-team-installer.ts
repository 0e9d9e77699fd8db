/*
 * Installs one exact version of a team, either from separate hub resources or from a single ZIP
 * package. Both ways derive a fingerprint, which picks the cache folder, and reuse that folder
 * when its copy still verifies. Otherwise they build the folder and verify the result before
 * returning the record. A request for the latest version is first turned into an exact one and
 * then installed like any other.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { AgentTeamVersion } from '@velmor/shared/hub';
import { jsonWithLineBreak } from '../../agent-config/files/config-file.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { sha256 } from '../hub/digest.ts';
import type { AgentMarketClient } from '../hub/hub-client.ts';
import { SKILL_FILE } from '../skills/skill-folders.ts';
import { parseAgentDefinition } from './agent-definition.ts';
import { AgentTeamResolver, reasonOf, type Source } from './agent-team-resolver.ts';
import { readManagedJson, writeManagedJson } from './managed-json.ts';
import { checkSlug, checkVersion } from './native-resource.ts';
import { demand, isLowerSha256, isSameJson, PROFILE } from './package-rules.ts';
import { readTeamZip } from './team-archive.ts';
import {
  AGENTS_FILE,
  PACKAGE_FOLDER,
  resourceFolder,
  TEAM_FILE,
  type TeamCache,
  verifyTeam,
  writeNewFile,
  writeResource,
} from './team-cache.ts';
import type { PackageMcp } from './team-manifest.ts';
import { type PackageFiles, packageFile, verifyTeamPackage } from './team-package.ts';
import { checkTeamVersionRecord, isAgentMode } from './team-package-files.ts';
import {
  type AgentTeamRecord,
  agentKey,
  nativeFingerprint,
  nativeMemberId,
  packageFingerprint,
  packageMemberId,
  type ResolvedResource,
  runtimeAgentIdOf,
  type TeamAgent,
  type TeamAgentsFile,
} from './team-record.ts';

type TeamIdentity = Pick<AgentTeamRecord, 'slug' | 'version' | 'fingerprint' | 'entryAgentId' | 'cacheDirectory'>;

/** An agent of a team. `agentId` is its name in the configuration when it is a member. */
interface NamedAgent {
  /**
   * For the entry agent this equals the team's entry agent ID, which is how it is told apart from
   * the members.
   */
  slug: string;
  version: string;
  agentId: string;
  definition: TeamAgent;
}

/** Downloads a version of a team from the hub into the cache and verifies it there. A changed copy is replaced. */
export class AgentTeamInstaller {
  /**
   * Running installations by request; an entry goes when its promise settles, so a failed
   * installation can be tried again.
   */
  private readonly installations = new Map<string, Promise<AgentTeamRecord>>();
  private readonly resolver: AgentTeamResolver;

  constructor(
    private readonly cache: TeamCache,
    private readonly market: AgentMarketClient,
    private readonly log: Logger,
  ) {
    this.resolver = new AgentTeamResolver(market);
  }

  /** Joins an identical installation in progress. */
  install(slug: string, version = 'latest', source?: Source): Promise<AgentTeamRecord> {
    // The source is part of the key, so the same version from two sources is not shared.
    const identity = JSON.stringify({ slug, version, source });
    const installation =
      this.installations.get(identity) ??
      this.installVersion(slug, version, source).finally(() => this.installations.delete(identity));
    // The cleanup runs only after the promise settles, hence after this line, so it cannot miss
    // the entry. Setting a joined promise again changes nothing.
    this.installations.set(identity, installation);
    return installation;
  }

  /**
   * Both the slug and an exact version are checked before the first request to the hub.
   */
  private async installVersion(slug: string, version: string, source: Source): Promise<AgentTeamRecord> {
    checkSlug(slug);
    if (version !== 'latest') checkVersion(version);
    const answer = await this.market.nativeManifest('agent', slug, version, { source });
    const record = answer.data;
    if (version === 'latest') {
      if (!record) throw new Error(reasonOf(answer, 'Agent 没有可用版本'));
      checkVersion(record.version);
      // Going through install again lets this request join a running installation of the same
      // exact version. The key now holds the number instead of "latest", so the promise does not
      // wait for itself.
      return this.install(slug, record.version, source);
    }
    if (!record) throw new Error(`agent:${slug}@${version} 清单不可用：${reasonOf(answer, '无法读取版本清单')}`);
    // The folder and the record are built from the requested version, so an answer for another one
    // would be filed under the wrong name.
    if (record.version !== version) throw new Error('Agent 返回版本与请求不一致');
    // Every format but "zip" takes the native way, which reads the manifest again through the
    // resolver.
    return record.format === 'zip' ? this.installZip(slug, record, source) : this.installNative(slug, version, source);
  }

  /**
   * Resolves and downloads everything even when a cached copy exists, because the fingerprint
   * depends on the resources that the dependencies resolve to.
   */
  private async installNative(slug: string, version: string, source: Source): Promise<AgentTeamRecord> {
    const { resources, skillsOf } = await this.resolver.resolveNativeTeam(slug, version, source);
    const fingerprint = nativeFingerprint(resources);
    const folder = this.cache.versionFolder(slug, fingerprint);
    // The resources also hold skills and MCP entries; only agents get a definition.
    const agents = resources
      .filter(({ kind }) => kind === 'agent')
      .map((agent): NamedAgent => {
        // The paths name the final folder, not the build folder, since they are stored in the
        // definitions and must hold after the build. The lookup is by object, so the resolver's
        // resources have to be used uncopied.
        const skills = (skillsOf.get(agent) ?? []).map((skill) =>
          join(resourceFolder(folder, skill), 'files', SKILL_FILE),
        );
        const definition = { ...parseAgentDefinition(agent.bytes, agent.manifest, agent.slug), skills };
        const agentId = nativeMemberId(agent.slug, agent.version, fingerprint);
        return { slug: agent.slug, version: agent.version, agentId, definition };
      });

    const identity = { slug, version, fingerprint, entryAgentId: slug, cacheDirectory: folder };
    const team = teamRecord(identity, agents, resources);
    // The definitions are computed afresh, so the cached agents file is compared with them before
    // the rest is verified. A mismatch is thrown, which makes verifiedCopy delete the folder.
    const cached = await this.verifiedCopy(folder, () => {
      if (!isSameJson(readManagedJson(join(folder, AGENTS_FILE)), agentsFileOf(agents))) {
        throw new Error('Agent 缓存配置与版本清单不符');
      }
      return team;
    });
    if (!cached) {
      await this.cache.build(folder, 'native', (build) => writeContent(build, agents, resources));
      await verifyTeam(team);
    }
    // Written for a reused copy too, so its installation time is renewed. It comes last, after
    // either copy has passed verification.
    writeManagedJson(join(folder, TEAM_FILE), team);
    return team;
  }

  /**
   * The fingerprint needs only the slug, the version and the archive digest, so a valid cached
   * copy is returned without a download.
   */
  private async installZip(slug: string, record: AgentTeamVersion, source: Source): Promise<AgentTeamRecord> {
    const { version, profile, agentMode, archive } = record;
    // A manifest without an archive fails here as well, so the digest can be read below without a
    // further check.
    if (profile !== PROFILE || !isAgentMode(agentMode) || !isLowerSha256(archive?.sha256)) {
      throw new Error('Agent ZIP 版本清单不兼容');
    }
    const fingerprint = packageFingerprint(slug, version, archive.sha256);
    const folder = this.cache.versionFolder(slug, fingerprint);
    const cached = await this.verifiedCopy(folder, () => {
      // Unlike the native way, the record comes from disk, because without the package its members
      // are unknown.
      const stored = readManagedJson<AgentTeamRecord>(join(folder, TEAM_FILE));
      const same = stored?.packageFormat === 'zip' && stored.packageManifest?.archive?.sha256 === archive.sha256;
      // The stored record holds absolute skill paths, so it is valid only in the folder that it
      // was written for.
      if (!same || stored.cacheDirectory !== folder) throw new Error('Agent ZIP 缓存版本不匹配');
      return stored;
    });
    if (cached) return cached;

    const files = await this.downloadPackage(slug, record, source);
    const manifest = verifyTeamPackage(files, record, slug);
    // Agents in a package have no version of their own; each takes that of the team.
    const agents = manifest.agents.map(({ id, entry, skills }): NamedAgent => {
      const definition = {
        ...parseAgentDefinition(packageFile(files, entry), { format: 'markdown' }, id),
        skills: skills.map((skill) => join(folder, PACKAGE_FOLDER, skill, SKILL_FILE)),
      };
      return { slug: id, version, agentId: packageMemberId(id, fingerprint), definition };
    });
    const mcps: ResolvedResource[] = [];
    // One at a time, in the order of the manifest, which is also their order in the record.
    for (const dependency of manifest.dependencies) mcps.push(await this.packageMcp(dependency, files, source));

    const identity = { slug, version, fingerprint, entryAgentId: manifest.entryAgentId, cacheDirectory: folder };
    const team: AgentTeamRecord = {
      ...teamRecord(identity, agents, mcps),
      packageFormat: 'zip',
      packageManifest: record,
      packageSource: source,
    };
    // The record is written inside the build, together with the content it describes, because a
    // later start reads it to recognise the copy.
    await this.cache.build(folder, 'zip', async (build) => {
      for (const [path, bytes] of files) writeNewFile(join(build, PACKAGE_FOLDER, path), bytes);
      await writeContent(build, agents, mcps);
      writeManagedJson(join(build, TEAM_FILE), team);
    });
    await verifyTeam(team);
    return team;
  }

  /** Null when the folder has to be built. A copy that fails a check is deleted whole. */
  private async verifiedCopy(folder: string, readRecord: () => AgentTeamRecord): Promise<AgentTeamRecord | null> {
    if (!existsSync(folder)) return null;
    try {
      const team = readRecord();
      // Must be awaited inside the try block; a returned promise would reject past the catch and
      // leave the changed folder in place.
      await verifyTeam(team);
      return team;
    } catch (error) {
      this.log.warn(`[AgentTeam] ${folder} has changed and is installed again:`, error);
      this.cache.discard(folder);
      return null;
    }
  }

  private async downloadPackage(slug: string, record: AgentTeamVersion, source: Source): Promise<PackageFiles> {
    const { data: download, msg } = await this.market.nativeDownload('agent', slug, record, { source });
    if (!download) throw new Error(`agent:${slug}@${record.version} ZIP 下载失败：${msg}`);
    const { bytes } = download;
    checkTeamVersionRecord(record, slug);
    // Without an archive the size is undefined and the comparison ends there, before the digest is
    // read.
    demand(bytes.length === record.archive?.size && sha256(bytes) === record.archive.sha256, '整包摘要或大小不匹配');
    return readTeamZip(bytes);
  }

  /**
   * An MCP entry with a path is taken from the package itself; one without is downloaded from the
   * hub.
   */
  private async packageMcp(dependency: PackageMcp, files: PackageFiles, source: Source): Promise<ResolvedResource> {
    const { slug, version, required, path } = dependency;
    // The resolver marks what it downloads as required, so the flag of the dependency has to
    // replace that.
    if (!path) return { ...(await this.resolver.exactNative('mcp', slug, version, source)), required };
    const bytes = packageFile(files, path);
    const file = { path, size: bytes.length, sha256: sha256(bytes) };
    // A bundled entry has no hub manifest, so one is made with its single file, giving it the same
    // shape as a downloaded resource.
    const manifest: AgentTeamVersion = { version, profile: PROFILE, format: 'json', dependencies: [], files: [file] };
    return { kind: 'mcp', slug, version, manifest, bytes, sha256: file.sha256, required };
  }
}

async function writeContent(build: string, agents: NamedAgent[], resources: ResolvedResource[]): Promise<void> {
  for (const resource of resources) await writeResource(build, resource);
  writeManagedJson(join(build, AGENTS_FILE), agentsFileOf(agents));
}

/**
 * Serves the written file, the comparison with a cached copy and the digest in the record, so all
 * three see the same content.
 */
function agentsFileOf(agents: NamedAgent[]): TeamAgentsFile {
  return Object.fromEntries(agents.map(({ slug, version, definition }) => [agentKey(slug, version), definition]));
}

function teamRecord(identity: TeamIdentity, agents: NamedAgent[], resources: ResolvedResource[]): AgentTeamRecord {
  // The entry agent is left out here; it is configured under the runtime ID.
  const members = agents.filter(({ slug }) => slug !== identity.entryAgentId);
  const requiredMcps = resources.filter(({ kind, required }) => kind === 'mcp' && required);
  // The digest of the agents file is taken from the text in memory, with the line break of the
  // managed files, not read back from disk. Members keep their slug, version and agent ID but lose
  // the definition, of which only the description and skill paths remain.
  return {
    schemaVersion: 1,
    ...identity,
    runtimeAgentId: runtimeAgentIdOf(identity.slug, identity.fingerprint),
    installedAt: new Date().toISOString(),
    members: members.map(({ definition: { description, skills }, ...member }) => ({
      ...member,
      description,
      skillPaths: skills,
    })),
    agentsSha256: sha256(jsonWithLineBreak(agentsFileOf(agents))),
    requiredMcps: requiredMcps.map(({ slug, version }) => ({ slug, version })),
    resources: resources.map(({ kind, slug, version, sha256 }) => ({ kind, slug, version, sha256 })),
  };
}
