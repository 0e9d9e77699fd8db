import type { McpJobBinding } from './project-config.ts';

/** One way to build and release a project, kept in its "velmor.delivery.json". */
export interface DeliveryScheme {
  id: string;
  name: string;
  /** For an MCP job: "MCP:" and the job's name. */
  command: string;
  mcp?: McpJobBinding;
  /** Relative to the workspace folder. */
  workingDirectory?: string;
  artifactPatterns: string[];
  /** The page asks this before it runs the scheme. */
  confirmation?: string;
}

/** The code that refuses to run a scheme which differs from the one that the page shows. */
export const SCHEME_CHANGED = 409;

/** A workspace's packaging run as the pages see it. */
export interface PackageStatus {
  workspaceId: string;
  /** "UNKNOWN": an MCP job may still be going on. The next run of its scheme follows it. */
  status: 'IDLE' | 'RUNNING' | 'SUCCEEDED' | 'FAILED' | 'UNKNOWN';
  schemeId: string | null;
  schemeName: string | null;
  command: string | null;
  workingDirectory: string | null;
  startedAt: string | null;
  finishedAt: string | null;
  outputDir: string | null;
  artifactPath: string | null;
  lastLine: string | null;
  error: string | null;
  logs: string[];
}
