import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import {
  agentVersion,
  type Dependency,
  type HubPackage,
  type HubVersion,
  mcpVersion,
  type PackageFiles,
  skillVersion,
  type TeamManifest,
  teamVersion,
} from './hub-packages.ts';

/** What a package's "listing.json" says beside its files. */
interface Listing {
  name?: string;
  description?: string;
  group?: string;
  labels?: string[];
  quickPrompts?: string[];
  /** Oldest first. */
  versions: { version: string; publishedAt: string; changelog: string; dependencies?: Dependency[] }[];
}

/**
 * The packages of the folder "published", which holds one folder for each package and in it one for each version:
 * a skill's files, an MCP server's "server.json", an agent's "agent.md", or a whole team with its "team.json".
 */
export function publishedPackages(): HubPackage[] {
  const folder = publishedFolder();
  return [
    ...packagesIn(join(folder, 'skills'), 'skill', (_slug, { version }, files) => skillVersion(version, files)),
    ...packagesIn(join(folder, 'mcps'), 'mcp', (slug, { version }, files) =>
      mcpVersion(version, slug, JSON.parse(textOf(files, 'server.json'))),
    ),
    ...packagesIn(join(folder, 'agents'), 'agent', (slug, { version, dependencies }, files) => {
      const { 'team.json': team, ...carried } = files;
      if (!team) return agentVersion(version, slug, textOf(files, 'agent.md'), dependencies);
      return teamVersion(version, slug, JSON.parse(team.toString()) as TeamManifest, carried);
    }),
  ];
}

/** Beside the sources, and one folder above the built program. */
function publishedFolder(): string {
  const places = ['./published', '../published'].map((place) => fileURLToPath(new URL(place, import.meta.url)));
  const found = places.find((place) => existsSync(place));
  if (!found) throw new Error(`The hub's packages are missing: there is no folder ${places.join(' or ')}.`);
  return found;
}

function packagesIn(
  folder: string,
  kind: HubPackage['kind'],
  build: (slug: string, version: Listing['versions'][number], files: PackageFiles) => HubVersion,
): HubPackage[] {
  return readdirSync(folder)
    .sort()
    .map((slug) => {
      const listing: Listing = JSON.parse(readFileSync(join(folder, slug, 'listing.json'), 'utf8'));
      const built = listing.versions.map((version) => {
        const files = filesIn(join(folder, slug, version.version));
        const { publishedAt, changelog } = version;
        return { files, version: { ...build(slug, version, files), publishedAt, changelog } };
      });
      const latest = built.at(-1)?.files ?? {};
      const { display_name, description = '' } = frontMatter(latest['SKILL.md'] ?? latest['agent.md'] ?? '');
      return {
        kind,
        slug,
        name: listing.name ?? display_name ?? slug,
        description: listing.description ?? description,
        group: listing.group,
        labels: listing.labels,
        quickPrompts: listing.quickPrompts,
        versions: built.map(({ version }) => version),
      };
    });
}

function filesIn(folder: string): PackageFiles {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const paths = files.map((file) => join(file.parentPath, file.name)).sort();
  return Object.fromEntries(
    paths.map((path) => [path.slice(folder.length + 1).replaceAll('\\', '/'), readFileSync(path)]),
  );
}

function textOf(files: PackageFiles, path: string): string {
  const content = files[path];
  if (content === undefined) throw new Error(`The package has no file "${path}".`);
  return content.toString();
}

/** The plain "key: value" lines between the first two "---" lines, which is all that our own files use. */
function frontMatter(content: string | Uint8Array): Record<string, string> {
  const [, block = ''] = /^---\n([\s\S]*?)\n---\n/.exec(content.toString()) ?? [];
  return Object.fromEntries([...block.matchAll(/^(\w+): (.+)$/gm)].map(([, key, value]) => [key, value]));
}
