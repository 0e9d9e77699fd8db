import type { ActionResult } from './action-message.ts';

/** The answer of every hub call: `code` 0 with the data, or -1 with a text for the user. */
export interface OstrelResult<Data> extends ActionResult<Data> {
  /** Lists only: where the next page begins, null on the last one. */
  nextCursor?: string | null;
  /** Failures only: the status of the hub's answer, when one came. */
  httpStatus?: number;
}

/** Which of the hub's catalogues is asked: absent means Velmor's own, null all of them. */
export interface HubSource {
  source?: string | null;
}

export interface HubPaging extends HubSource {
  limit?: number;
  cursor?: string;
}

export interface HubSkillFilter extends HubPaging {
  q?: string;
  keyword?: string;
  page_size?: number;
  group?: string;
  labels?: string[];
}

export interface HubAgentFilter extends HubPaging {
  q?: string;
}

/** A group or a label of skills. */
export interface HubDictionaryItem {
  key: string;
  name: string;
  sortOrder: number;
}

export interface HubSkill {
  slug: string;
  name: string;
  description?: string;
  group?: { key: string; name: string } | null;
  labels?: unknown[];
  /** Absent while nothing is published. */
  latestVersion?: string;
  updatedAt?: string;
}

export interface HubSkillVersion {
  version: string;
  publishedAt?: string;
  changelog?: string;
}

export interface HubFileEntry {
  /** Relative, with "/" between its segments. */
  path: string;
  size: number;
  sha256: string;
}

/** The files that the archive of one skill version must hold. */
export interface SkillVersionManifest {
  version: string;
  files: HubFileEntry[];
}

export interface HubMcpItem {
  slug: string;
  name: string;
  description?: string;
  latestVersion?: string;
  group?: { name: string } | null;
  /** Only "zarn-v1" can be installed. */
  profile?: string;
  quickPrompts?: string[];
}

export interface HubAgentItem {
  slug: string;
  name: string;
  description?: string;
  latestVersion?: string;
  agentMode?: 'single' | 'team';
}

export interface HubDependency {
  kind: 'agent' | 'skill' | 'mcp';
  slug: string;
  versionRange: string;
  resolvedVersion?: string;
  required: boolean;
}

/** What the hub says about one version of an MCP server. Unchecked until an installer has validated it. */
export interface HubMcpVersion {
  version: string;
  profile: string;
  format: 'markdown' | 'json' | 'zip';
  files: HubFileEntry[];
  dependencies: HubDependency[];
}

/** The same for an agent or a team. Only the format "zip" has `archive` and `teamManifest`. */
export interface AgentTeamVersion extends HubMcpVersion {
  agentMode?: 'single' | 'team';
  archive?: { size: number; sha256: string };
  teamManifest?: unknown;
}
