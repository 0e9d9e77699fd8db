/*
 * Turns calls about a workspace's setup into requests on the given connection, and keeps no state
 * of its own. Most operations only build a path, in which `route` encodes each inserted value so
 * that a slash in a name cannot add a path segment, and hand back the server's reply as it is.
 * `listAgents` alone works on the reply. Agents, providers and their authentication live under
 * `/w/…/zarn`, the rest under `/workspace` or the server-wide skill paths.
 */
import { type Abortable, query, route, type ServerConnection } from './server-connection.ts';
import type { AgentInfo, CommandInfo, SkillInfo } from './server-replies.ts';

/**
 * An agent whose mode is not listed here never reaches the callers of `listAgents`.
 */
const AGENT_MODES = ['primary', 'subagent', 'all'];

/**
 * Reading sends the scope in the query, writing sends it in the body.
 */
type ConfigScope = 'project' | 'global';
type WithGlobal = { includeGlobal?: boolean };
type HubRepository = { owner?: string; repo?: string; ref?: string };

/**
 * False and undefined give the same request, without the parameter. The result starts with "?", so
 * it can only follow a path that has no query yet.
 */
const globalQuery = ({ includeGlobal }: WithGlobal) => (includeGlobal ? '?includeGlobal=true' : '');

/** What a workspace is set up with: configuration, plugins, skills, commands, jobs, agents and providers. */
export const configurationOperations = (server: ServerConnection) => ({
  getConfig: (ws: string) => server.get(route`/workspace/${ws}/config`),
  patchConfig: (ws: string, body: unknown) => server.send('PATCH', route`/workspace/${ws}/config`, body),
  // The reply is either the bare text or an object around it, so a caller has to handle both.
  readZarnConfigFile: (ws: string, scope: ConfigScope = 'project') =>
    server.get<string | { content: string }>(route`/workspace/${ws}/zarn-config?scope=${scope}`),
  writeZarnConfigFile: (ws: string, scope: ConfigScope, content: string) =>
    server.post(route`/workspace/${ws}/zarn-config`, { scope, content }),
  // `since: 0` is sent, while undefined leaves the parameter out. As a queued request it may wait
  // for a free slot before it starts.
  listReloadEvents: (ws: string, { since, signal }: Abortable & { since?: number } = {}) =>
    server.get(route`/workspace/${ws}/events` + query({ since }), { useQueue: true, signal }),
  // The undefined body keeps the options in third place. The limit is 90 seconds because the
  // default of 10 seconds applies to the wait for an answer.
  syncEngineConfig: (ws: string) => server.post(route`/workspace/${ws}/engine/sync`, undefined, { timeoutMs: 90_000 }),
  reloadEngine: (ws: string) => server.post(route`/workspace/${ws}/engine/reload`),
  listAudit: (ws: string, limit = 50) => server.get(route`/workspace/${ws}/audit?limit=${limit}`),

  listPlugins: (ws: string, options: WithGlobal = {}) =>
    server.get(route`/workspace/${ws}/plugins` + globalQuery(options)),
  addPlugin: (ws: string, spec: string) => server.post(route`/workspace/${ws}/plugins`, { spec }),
  removePlugin: (ws: string, name: string) => server.send('DELETE', route`/workspace/${ws}/plugins/${name}`),

  listSkills: (ws: string, options: Abortable & WithGlobal = {}) =>
    server.get<{ items: SkillInfo[] }>(route`/workspace/${ws}/skills` + globalQuery(options), {
      useQueue: true,
      signal: options.signal,
    }),
  listGlobalSkills: () => server.get<{ items: SkillInfo[] }>('/skills/global', { useQueue: true }),
  // The parts are trimmed first, so a blank field becomes "" and is left out of the query like a
  // missing one.
  listHubSkills: ({ repo }: { repo?: HubRepository } = {}) =>
    server.get(`/hub/skills${query({ owner: repo?.owner?.trim(), repo: repo?.repo?.trim(), ref: repo?.ref?.trim() })}`),
  // `overwrite: false` becomes undefined, which JSON drops: without a repository the body is `{}`.
  installHubSkill: (
    ws: string,
    name: string,
    { overwrite, repo }: { overwrite?: boolean; repo?: HubRepository } = {},
  ) => server.post(route`/workspace/${ws}/skills/hub/${name}`, { overwrite: overwrite || undefined, repo }),
  getSkill: (ws: string, name: string, options: WithGlobal = {}) =>
    server.get(route`/workspace/${ws}/skills/${name}` + globalQuery(options)),
  upsertSkill: (ws: string, body: unknown) => server.post(route`/workspace/${ws}/skills`, body),
  deleteSkill: (ws: string, name: string) => server.send('DELETE', route`/workspace/${ws}/skills/${name}`),

  // The scope is always in the query, also when it is the default.
  listCommands: (ws: string, scope: 'workspace' | 'global' = 'workspace') =>
    server.get<{ items: CommandInfo[] }>(route`/workspace/${ws}/commands?scope=${scope}`),
  upsertCommand: (ws: string, body: unknown) => server.post(route`/workspace/${ws}/commands`, body),
  deleteCommand: (ws: string, name: string) => server.send('DELETE', route`/workspace/${ws}/commands/${name}`),

  listScheduledJobs: (ws: string) => server.get(route`/workspace/${ws}/scheduler/jobs`),
  deleteScheduledJob: (ws: string, id: string) => server.send('DELETE', route`/workspace/${ws}/scheduler/jobs/${id}`),

  /** Leaves out agents in subfolders and those of an unknown mode. */
  async listAgents(ws: string, directory?: string): Promise<AgentInfo[]> {
    // An empty folder counts as none. "s/x" is sent as `?directory=s%2Fx`.
    const path = route`/w/${ws}/zarn/agent` + (directory ? route`?directory=${directory}` : '');
    // An empty response body arrives as null and becomes an empty list below.
    const agents = await server.get<AgentInfo[] | null>(path);
    return (agents ?? []).filter(({ name, mode }) => !name.includes('/') && AGENT_MODES.includes(mode));
  },
  listProviders: (ws: string) => server.get(route`/w/${ws}/zarn/config/providers`),
  authList: (ws: string) => server.get(route`/w/${ws}/zarn/auth`),
  authSet: (ws: string, provider: string, body: unknown) =>
    server.send('PUT', route`/w/${ws}/zarn/auth/${provider}`, body),
  authRemove: (ws: string, provider: string) => server.send('DELETE', route`/w/${ws}/zarn/auth/${provider}`),
});
