// The four forms of a package, each as the program accepts it.
import { createHash } from 'node:crypto';
import { z } from 'zod';
import { type ArchiveEntry, zipArchive } from './zip-archive.ts';

export const PackageKind = z.enum(['skill', 'mcp', 'agent']);

export const Dependency = z.object({
  kind: PackageKind,
  slug: z.string(),
  versionRange: z.string(),
  resolvedVersion: z.string().optional(),
  required: z.boolean(),
});
export type Dependency = z.infer<typeof Dependency>;

/** The part of a team's manifest that is written by hand. */
export const Team = z.object({
  entryAgentId: z.string(),
  agents: z.array(z.object({ id: z.string(), entry: z.string(), skills: z.array(z.string()) })),
  dependencies: z.array(
    z.object({
      kind: z.literal('mcp'),
      slug: z.string(),
      version: z.string(),
      required: z.boolean(),
      path: z.string().optional(),
    }),
  ),
});
export type Team = z.infer<typeof Team>;

/** One version of a package as the program gets it. */
export interface Download {
  /** The hub's description of the version. The program compares the content with it. */
  record: { version: string; [field: string]: unknown };
  content: Uint8Array;
  contentType: string;
  /** The digest that travels with the content; none when empty. */
  checksum: string;
}

/** Texts by their path in the package. */
export type PackageFiles = Record<string, string>;

const PROFILE = 'zarn-v1';

/** Packs the entries of a package. A test hands in one that spoils them. */
export type Packer = (entries: ArchiveEntry[]) => Uint8Array;

export function skillVersion(version: string, files: PackageFiles, pack: Packer = zipArchive): Download {
  const entries = entriesOf(files);
  return download({ version, files: entries.map(listed) }, pack(entries), 'application/zip');
}

export function mcpVersion(version: string, slug: string, entry: object): Download {
  const content = jsonBytes({ mcp: { [slug]: entry } });
  const files = [listed({ path: `${slug}.json`, content })];
  return download({ version, profile: PROFILE, format: 'json', files, dependencies: [] }, content, 'application/json');
}

/** An agent of one Markdown file. With a required dependency on another agent it leads a team. */
export function agentVersion(
  version: string,
  slug: string,
  markdown: string,
  dependencies: Dependency[] = [],
): Download {
  const content = Buffer.from(markdown);
  const record = {
    version,
    profile: PROFILE,
    format: 'markdown',
    agentMode: dependencies.some(({ kind, required }) => kind === 'agent' && required) ? 'team' : 'single',
    files: [listed({ path: `${slug}.md`, content })],
    dependencies,
  };
  return download(record, content, 'text/markdown');
}

/** An agent with its members, their skills and their MCP servers in one archive. */
export function teamVersion(
  version: string,
  slug: string,
  team: Team,
  files: PackageFiles,
  pack: Packer = zipArchive,
): Download {
  const carried = entriesOf(files);
  const manifest = {
    schemaVersion: 2,
    kind: 'agent',
    slug,
    version,
    profile: PROFILE,
    ...team,
    files: carried.map(listed),
  };
  const entries = [{ path: 'manifest.json', content: jsonBytes(manifest) }, ...carried];
  const archive = pack(entries);
  const record = {
    version,
    profile: PROFILE,
    agentMode: team.agents.length > 1 ? 'team' : 'single',
    format: 'zip',
    archive: { size: archive.length, sha256: sha256(archive) },
    files: entries.map(listed),
    teamManifest: manifest,
    // What is missing in the archive is downloaded from the hub, in exactly this version.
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
  return download(record, archive, 'application/zip');
}

function entriesOf(files: PackageFiles): ArchiveEntry[] {
  return Object.entries(files).map(([path, content]) => ({ path, content: Buffer.from(content) }));
}

function listed({ path, content }: ArchiveEntry) {
  return { path, size: content.length, sha256: sha256(content) };
}

function sha256(content: Uint8Array): string {
  return createHash('sha256').update(content).digest('hex');
}

function jsonBytes(value: unknown): Uint8Array {
  return Buffer.from(`${JSON.stringify(value, null, 2)}\n`);
}

function download(record: Download['record'], content: Uint8Array, contentType: string): Download {
  return { record, content, contentType, checksum: sha256(content) };
}
