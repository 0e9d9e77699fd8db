import type { RequiredTeamMcp } from '@velmor/shared/actions/agent-team';
import type { AgentTeamVersion, HubDependency } from '@velmor/shared/hub';
import { sha256 } from '../hub/digest.ts';
import type { AgentDefinition } from './agent-definition.ts';

const ID_PART_LENGTH = 48;
const ID_DIGITS = 12;

/** "team.json": one installed version of a team. */
export interface AgentTeamRecord {
  schemaVersion: 1;
  slug: string;
  version: string;
  fingerprint: string;
  /** The entry agent's name in the agent configuration. */
  runtimeAgentId: string;
  /** Its name in the team. */
  entryAgentId: string;
  cacheDirectory: string;
  installedAt: string;
  members: TeamMember[];
  agentsSha256: string;
  requiredMcps: RequiredTeamMcp[];
  resources: ResourceRef[];
  packageFormat?: 'zip';
  packageManifest?: AgentTeamVersion;
  packageSource?: string | null;
}

export interface TeamMember {
  /** In a team package the member's id. */
  slug: string;
  version: string;
  agentId: string;
  description: string;
  skillPaths: string[];
}

export interface ResourceRef {
  kind: HubDependency['kind'];
  slug: string;
  version: string;
  sha256: string;
}

/** An agent, a skill or an MCP configuration, downloaded and checked. */
export interface ResolvedResource extends ResourceRef {
  manifest: AgentTeamVersion;
  bytes: Buffer;
  required: boolean;
}

/** `skills` are the absolute paths of "SKILL.md" files. */
export type TeamAgent = AgentDefinition & { skills: string[] };

/** "agents.json": the team's agents by `agentKey`. */
export type TeamAgentsFile = Record<string, TeamAgent>;

export function agentKey(slug: string, version: string): string {
  return `${slug}@${version}`;
}

export function resourceKey({ kind, slug, version }: Omit<ResourceRef, 'sha256'>): string {
  return `${kind}:${slug}@${version}`;
}

export function nativeFingerprint(resources: readonly ResolvedResource[]): string {
  const lines = resources.map((each) =>
    [resourceKey(each), each.sha256, JSON.stringify(each.manifest), each.required].join(':'),
  );
  return sha256(['adapter-v1', ...lines.sort()].join('\n'));
}

export function packageFingerprint(slug: string, version: string, archiveSha256: string): string {
  return sha256(`zip-adapter-v3\n${slug}@${version}:${archiveSha256}`);
}

// The writer of the global configuration keeps the agents whose names begin with "velmor-employee-".

export function runtimeAgentIdOf(slug: string, fingerprint: string): string {
  return `velmor-employee-team-${idPart(slug)}-${fingerprint.slice(0, ID_DIGITS)}`;
}

export function nativeMemberId(slug: string, version: string, fingerprint: string): string {
  return `velmor-employee-member-${idPart(slug)}-${idPart(version)}-${fingerprint.slice(0, ID_DIGITS)}`;
}

export function packageMemberId(id: string, fingerprint: string): string {
  return `velmor-employee-member-${idPart(id)}-${sha256(`${fingerprint}:${id}`).slice(0, ID_DIGITS)}`;
}

function idPart(text: string): string {
  return text
    .replace(/[^\w-]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, ID_PART_LENGTH);
}
