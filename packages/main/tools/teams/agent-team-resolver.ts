/*
 * Resolves an agent's dependency tree against the hub and returns each resource with its manifest,
 * bytes and digest. A queue starts with the entry agent's dependencies and grows as new resources
 * bring their own; a version is chosen for each, and a resource reached twice is downloaded once.
 * Versions, digests and the roles of agents are checked on the way, so one failure of a required
 * part ends the whole resolution.
 */
import type { HubDependency, HubSource, OstrelResult } from '@velmor/shared/hub';
import { hubPages } from '@velmor/shared/hub-pages';
import satisfies from 'semver/functions/satisfies.js';
import maxSatisfying from 'semver/ranges/max-satisfying.js';
import validRange from 'semver/ranges/valid.js';
import type { AgentMarketClient } from '../hub/hub-client.ts';
import type { NativeKind } from '../hub/hub-downloads.ts';
import {
  checkDigest,
  checkMcpPayload,
  checkNativeRecord,
  checkSlug,
  checkVersion,
  MAX_RESOURCES,
} from './native-resource.ts';
import { isResourceVersion, PROFILE } from './package-rules.ts';
import { isAgentMode } from './team-package-files.ts';
import { type ResolvedResource, resourceKey } from './team-record.ts';

/**
 * Together with the page limit this allows up to 10,000 versions per dependency.
 */
const VERSIONS_PER_PAGE = 100;
const MAX_VERSION_PAGES = 100;
const PAGING_FAULT = '依赖版本分页异常';

export type Source = HubSource['source'];

interface NativeTeam {
  /** The entry agent first. */
  resources: ResolvedResource[];
  /** Per agent, the skills that its own dependencies resolved to. */
  skillsOf: Map<ResolvedResource, ResolvedResource[]>;
}

/** Downloads the resources of a team from the hub. It writes nothing. */
export class AgentTeamResolver {
  constructor(private readonly market: AgentMarketClient) {}

  /** An agent of one file with all that it depends on, breadth first. */
  async resolveNativeTeam(slug: string, version: string, source: Source): Promise<NativeTeam> {
    // The entry agent is downloaded first and its role checked before any dependency is requested.
    const root = await this.exactNative('agent', slug, version, source);
    checkEntryAgent(root);
    // Keyed by kind, slug and chosen version, so two versions of one skill are two resources.
    // Insertion order keeps the entry agent first.
    const resolved = new Map([[resourceKey(root), root]]);
    const skillsOf: NativeTeam['skillsOf'] = new Map();
    const queue = dependenciesOf(root);
    // The array grows while it is walked: resources found below push their dependencies to its
    // end, and the loop reaches those too.
    for (const { owner, dependency, required } of queue) {
      // The entry agent counts towards the limit, which is checked before the next dependency
      // causes a request.
      if (resolved.size >= MAX_RESOURCES) throw new Error('Agent 资源依赖超过 64 项');
      // Only the slug is compared, so another version of the entry agent is refused as well.
      if (dependency.kind === 'agent' && dependency.slug === slug) throw new Error('Agent 依赖形成循环');
      const chosen = await this.selectDependency(dependency, source);
      if (!chosen) {
        // This looks at the dependency's own flag, not at the path: one that its owner requires
        // stops the resolution even when the owner is optional.
        if (!dependency.required) continue;
        throw new Error(`必需依赖不可用：${dependency.kind} ${dependency.slug} ${dependency.versionRange}`);
      }
      const key = resourceKey({ ...dependency, version: chosen });
      let resource = resolved.get(key);
      if (!resource) {
        // The download reports itself as required; the flag of the path replaces that before the
        // dependencies inherit it.
        resource = { ...(await this.downloadDependency(dependency, chosen, source)), required };
        resolved.set(key, resource);
        queue.push(...dependenciesOf(resource));
      }
      // A second, required path turns an optional resource into a required one, never the reverse.
      // If A needs a skill optionally and B requires it, it ends up required.
      resource.required ||= required;
      // Recorded for a repeated skill too, so each agent that shares it gets it, though it was
      // downloaded once.
      if (resource.kind === 'skill') skillsOf.set(owner, [...(skillsOf.get(owner) ?? []), resource]);
    }
    return { resources: [...resolved.values()], skillsOf };
  }

  /**
   * Slug and version are checked before they go into a request, and the manifest before its file
   * is downloaded. The result is marked required; callers with a weaker dependency overwrite that.
   */
  async exactNative(kind: NativeKind, slug: string, version: string, source: Source): Promise<ResolvedResource> {
    checkSlug(slug);
    checkVersion(version);
    const key = resourceKey({ kind, slug, version });
    const answer = await this.market.nativeManifest(kind, slug, version, { source });
    const manifest = answer.data;
    if (!manifest) throw new Error(`依赖不可用：${key}；${reasonOf(answer, '无法读取版本清单')}`);
    if (manifest.version !== version) throw new Error(`${slug} 返回的版本与请求不一致`);
    checkNativeRecord(kind, manifest);
    const { data: download, msg } = await this.market.nativeDownload(kind, slug, manifest, { source });
    if (!download) throw new Error(`${key} 下载失败：${msg}`);
    // The bytes are checked against both the checksum of the download and the first file of the
    // manifest.
    const sha256 = checkDigest(download.bytes, download.checksum, manifest.files[0]);
    if (kind === 'mcp') checkMcpPayload(download.bytes, manifest, slug);
    return { kind, slug, version, manifest, bytes: download.bytes, sha256, required: true };
  }

  /** The pinned version, else the highest that the range allows; null when there is none. */
  async selectDependency(dependency: HubDependency, source: Source): Promise<string | null> {
    const { slug, versionRange, resolvedVersion } = dependency;
    checkSlug(slug);
    if (typeof versionRange !== 'string' || !validRange(versionRange)) throw new Error(`${slug} 的依赖版本范围无效`);
    // For ^1.2.0 and the versions 1.2.0, 1.9.1 and 2.0.0 this gives 1.9.1. An empty list gives
    // null, which the caller treats as unavailable.
    if (!resolvedVersion) return maxSatisfying(await this.publishedVersions(dependency, source), versionRange);
    checkVersion(resolvedVersion);
    // A pinned version does not bypass the range: 2.0.0 pinned for ^1.2.0 is an error, not a
    // fallback to the highest match.
    if (!satisfies(resolvedVersion, versionRange)) throw new Error(`${slug} 锁定版本不符合依赖范围`);
    return resolvedVersion;
  }

  private async publishedVersions({ kind, slug }: HubDependency, source: Source): Promise<string[]> {
    // The first page is requested without a cursor. Skills have an endpoint of their own; the
    // other kinds share one.
    const request = (cursor?: string) => {
      const paging = { cursor, limit: VERSIONS_PER_PAGE, source };
      return kind === 'skill'
        ? this.market.skillVersions(slug, paging)
        : this.market.nativeVersions(kind, slug, paging);
    };
    const pages: string[][] = [];
    for await (const { data, msg, nextCursor } of hubPages(request, PAGING_FAULT)) {
      if (!data) throw new Error(msg);
      // Versions that the package rules do not accept are dropped here, so they are never
      // candidates.
      pages.push(data.map(({ version }) => version).filter(isResourceVersion));
      // Exactly 100 pages are accepted; the error comes only when the hundredth still names a next
      // one.
      if (nextCursor && pages.length >= MAX_VERSION_PAGES) throw new Error(PAGING_FAULT);
    }
    return pages.flat();
  }

  private async downloadDependency({ kind, slug }: HubDependency, version: string, source: Source) {
    if (kind === 'skill') return this.exactSkill(slug, version, source);
    const resource = await this.exactNative(kind, slug, version, source);
    // Applies to agents reached as dependencies; the entry agent has its own check.
    if (kind === 'agent') checkMember(resource);
    return resource;
  }

  private async exactSkill(slug: string, version: string, source: Source): Promise<ResolvedResource> {
    const answer = await this.market.skillManifest(slug, version, { source });
    // Missing data has no version and so fails this comparison too.
    if (answer.data?.version !== version) {
      throw new Error(`依赖不可用：skill:${slug}@${version}；${reasonOf(answer, '清单不匹配')}`);
    }
    const { data: download, msg } = await this.market.skillDownload(slug, version, { source });
    if (!download) throw new Error(msg || `${slug} 下载失败`);
    // The skill's manifest is completed with the fields that native resources have. Its empty
    // dependency list ends the walk at the skill.
    return {
      kind: 'skill',
      slug,
      version,
      manifest: { ...answer.data, profile: PROFILE, format: 'markdown', dependencies: [] },
      bytes: download.bytes,
      sha256: checkDigest(download.bytes, download.checksum),
      required: true,
    };
  }
}

/** The hub's message for a failure. A successful answer with invalid content has none. */
export function reasonOf({ code, msg }: OstrelResult<unknown>, fallback: string): string {
  return (code !== 0 && msg) || fallback;
}

/** A dependency is required only when everything on the path to it is. */
function dependenciesOf(owner: ResolvedResource) {
  return owner.manifest.dependencies.map((dependency) => ({
    owner,
    dependency,
    required: owner.required && dependency.required,
  }));
}

function checkEntryAgent({ manifest }: ResolvedResource): void {
  // A manifest without a mode counts as a single agent.
  const mode = manifest.agentMode ?? 'single';
  const members = manifest.dependencies.filter(({ kind }) => kind === 'agent');
  if (!isAgentMode(mode)) throw new Error('Agent 类型不兼容');
  // Optional members alone do not make a team, since all of them could be unavailable.
  if (mode === 'team' && !members.some(({ required }) => required)) throw new Error('Agent 没有必需成员');
  if (mode === 'single' && members.length > 0) throw new Error('单专家不能声明其他 Agent 成员');
}

/**
 * Keeps a team one level deep: members may bring skills and MCP entries, but no further agents.
 */
function checkMember({ slug, manifest }: ResolvedResource): void {
  if ((manifest.agentMode ?? 'single') !== 'single') throw new Error(`成员必须是单个专家：${slug}`);
  if (manifest.dependencies.some(({ kind }) => kind === 'agent')) throw new Error(`单个专家不能再依赖 Agent：${slug}`);
}
