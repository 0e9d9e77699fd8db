import { readdirSync, readFileSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { z } from 'zod';
import {
  agentVersion,
  Dependency,
  type Download,
  mcpVersion,
  type PackageFiles,
  PackageKind,
  skillVersion,
  Team,
  teamVersion,
} from './package-formats.ts';

/** The description of a package in the market. */
export const Listing = z.object({
  kind: PackageKind,
  slug: z.string(),
  name: z.string().optional(),
  description: z.string().optional(),
  /** The key of its group; none for an ungrouped package. */
  group: z.string().optional(),
  labels: z.array(z.string()).default([]),
  quickPrompts: z.array(z.string()).default([]),
});
type Listing = z.infer<typeof Listing>;

const Version = z.object({ version: z.string(), publishedAt: z.string(), changelog: z.string() });
const Term = z.object({ key: z.string(), name: z.string(), sortOrder: z.number() });
const Entry = Listing.extend({ versions: z.array(Version.extend({ dependencies: z.array(Dependency).optional() })) });
const Catalogue = z.object({ groups: z.array(Term), labels: z.array(Term), packages: z.array(Entry) });

export interface HubPackage extends Listing {
  /** Oldest first. */
  versions: (z.infer<typeof Version> & Download)[];
}

interface Published {
  groups: z.infer<typeof Term>[];
  labels: z.infer<typeof Term>[];
  packages: HubPackage[];
}

/**
 * The packages on offer: those of its folder, packed at the first request so that the start does not wait for it,
 * and until the next start those that a test adds.
 */
export class Hub {
  private current: Published | undefined;

  constructor(private readonly folder: string) {}

  published(): Published {
    this.current ??= readFolder(this.folder);
    return this.current;
  }

  /** Becomes the package's latest version. Nothing is checked: tests publish what the program must refuse. */
  add(listing: Listing, version: string, download: Download): void {
    const { packages } = this.published();
    const added = { version, publishedAt: new Date().toISOString(), changelog: '', ...download };
    const known = packages.find(({ kind, slug }) => kind === listing.kind && slug === listing.slug);
    if (known) known.versions = [...known.versions.filter((each) => each.version !== version), added];
    else packages.push({ ...listing, versions: [added] });
  }

  forgetAdded(): void {
    this.current = undefined;
  }
}

/** "catalogue.json" lists all packages. The files of each version are in "<kind>s/<slug>/<version>". */
function readFolder(folder: string): Published {
  const catalogue = Catalogue.parse(JSON.parse(readFileSync(join(folder, 'catalogue.json'), 'utf8')));
  const packages = catalogue.packages.map((entry) => {
    const home = join(folder, `${entry.kind}s`, entry.slug);
    const read = entry.versions.map((listed) => ({ listed, files: filesIn(join(home, listed.version)) }));
    const versions = read.map(({ listed, files }) => ({ ...listed, ...packed(entry, listed, files) }));
    return { ...selfDescription(read.at(-1)?.files ?? {}), ...entry, versions };
  });
  return { ...catalogue, packages };
}

function packed(
  { kind, slug }: Listing,
  { version, dependencies }: { version: string; dependencies?: Dependency[] },
  files: PackageFiles,
): Download {
  const { 'server.json': server, 'agent.md': agent, 'team.json': team, ...rest } = files;
  if (kind === 'skill') return skillVersion(version, files);
  if (kind === 'mcp' && server) return mcpVersion(version, slug, JSON.parse(server));
  if (agent) return agentVersion(version, slug, agent, dependencies);
  if (team) return teamVersion(version, slug, Team.parse(JSON.parse(team)), rest);
  throw new Error(`The folder of ${slug} ${version} holds no server.json, agent.md or team.json.`);
}

function filesIn(folder: string): PackageFiles {
  const paths = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((file) => join(file.parentPath, file.name))
    .sort();
  return Object.fromEntries(
    paths.map((path) => [relative(folder, path).replaceAll(sep, '/'), readFileSync(path, 'utf8')]),
  );
}

/** Reads name and description from the front matter. The packages of this hub have each value in one line. */
function selfDescription(files: PackageFiles): Pick<Listing, 'name' | 'description'> {
  const text = files['SKILL.md'] ?? files['agent.md'] ?? '';
  return { name: /^display_name: (.+)$/m.exec(text)?.[1], description: /^description: (.+)$/m.exec(text)?.[1] };
}
