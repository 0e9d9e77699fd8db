import { createHash } from 'node:crypto';
import { zipArchive } from './zip-archive.ts';

/** What the hub offers under one name, and the forms in which the program accepts it. */

export type PackageKind = 'skill' | 'mcp' | 'agent';

export interface HubPackage {
  kind: PackageKind;
  slug: string;
  name: string;
  description: string;
  /** The key of its group; none for an ungrouped package. */
  group?: string | undefined;
  labels?: string[] | undefined;
  quickPrompts?: string[] | undefined;
  /** Oldest first. */
  versions: HubVersion[];
}

export interface HubVersion {
  version: string;
  publishedAt: string;
  changelog: string;
  /** What the hub says about the version; the program holds the download against it. */
  record: VersionRecord;
  content: Uint8Array;
  contentType: 'application/zip' | 'application/json' | 'text/markdown';
  /** The digest that travels with the download, when it is not that of the content. */
  checksum?: string | undefined;
}

export interface VersionRecord {
  version: string;
  files: FileEntry[];
  [field: string]: unknown;
}

export interface FileEntry {
  path: string;
  size: number;
  sha256: string;
}

export interface Dependency {
  kind: PackageKind;
  slug: string;
  versionRange: string;
  resolvedVersion?: string;
  required: boolean;
}

export interface TeamManifest {
  entryAgentId: string;
  agents: { id: string; entry: string; skills: string[] }[];
  dependencies: { kind: 'mcp'; slug: string; version: string; required: boolean; path?: string }[];
}

/** Files by their path in the package. */
export type PackageFiles = Record<string, string | Uint8Array>;

const PROFILE = 'opencode-v1';

export function skillVersion(version: string, files: PackageFiles): HubVersion {
  const entries = Object.entries(files).map(([path, content]) => ({ path, content: bytesOf(content) }));
  const record = { version, files: entries.map(({ path, content }) => fileEntry(path, content)) };
  return release(record, zipArchive(entries), 'application/zip');
}

export function mcpVersion(version: string, slug: string, entry: object): HubVersion {
  const content = jsonBytes({ mcp: { [slug]: entry } });
  const files = [fileEntry(`${slug}.json`, content)];
  return release({ version, profile: PROFILE, format: 'json', files, dependencies: [] }, content, 'application/json');
}

/** An agent of one file. With a required dependency on another agent it leads a team. */
export function agentVersion(
  version: string,
  slug: string,
  definition: string | object,
  dependencies: Dependency[] = [],
): HubVersion {
  const markdown = typeof definition === 'string';
  const content = markdown ? bytesOf(definition) : jsonBytes({ agent: { [slug]: definition } });
  const record = {
    version,
    profile: PROFILE,
    format: markdown ? 'markdown' : 'json',
    agentMode: dependencies.some(({ kind, required }) => kind === 'agent' && required) ? 'team' : 'single',
    files: [fileEntry(markdown ? `${slug}.md` : `${slug}.json`, content)],
    dependencies,
  };
  return release(record, content, markdown ? 'text/markdown' : 'application/json');
}

/** An agent with its members, their skills and their MCP servers in one archive. */
export function teamVersion(version: string, slug: string, team: TeamManifest, files: PackageFiles): HubVersion {
  const carried = Object.entries(files)
    .map(([path, content]) => ({ path, content: bytesOf(content) }))
    .sort((a, b) => (a.path < b.path ? -1 : 1));
  const manifest = {
    schemaVersion: 2,
    kind: 'agent',
    slug,
    version,
    profile: PROFILE,
    ...team,
    files: carried.map(({ path, content }) => fileEntry(path, content)),
  };
  const entries = [{ path: 'manifest.json', content: jsonBytes(manifest) }, ...carried];
  const archive = zipArchive(entries);
  const record = {
    version,
    profile: PROFILE,
    agentMode: team.agents.length > 1 ? 'team' : 'single',
    format: 'zip',
    archive: { size: archive.length, sha256: sha256(archive) },
    files: entries.map(({ path, content }) => fileEntry(path, content)),
    teamManifest: manifest,
    // What the archive does not carry is fetched from the hub, in exactly that version.
    dependencies: team.dependencies
      .filter(({ path }) => path === undefined)
      .map(({ kind, slug, version, required }) => ({
        kind,
        slug,
        versionRange: version,
        resolvedVersion: version,
        required,
      })),
  };
  return release(record, archive, 'application/zip');
}

export function fileEntry(path: string, content: Uint8Array): FileEntry {
  return { path, size: content.length, sha256: sha256(content) };
}

export function sha256(content: Uint8Array): string {
  return createHash('sha256').update(content).digest('hex');
}

export function bytesOf(content: string | Uint8Array): Uint8Array {
  return typeof content === 'string' ? Buffer.from(content) : content;
}

export function jsonBytes(value: unknown): Uint8Array {
  return Buffer.from(`${JSON.stringify(value, null, 2)}\n`);
}

function release(record: VersionRecord, content: Uint8Array, contentType: HubVersion['contentType']): HubVersion {
  return { version: record.version, publishedAt: '2026-01-05T08:00:00Z', changelog: '', record, content, contentType };
}
