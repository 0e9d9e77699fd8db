/*
 * Collects what the composer can offer: files, agents, commands, skills and MCP servers. Each
 * function takes its scope as a parameter and keeps no state. Without a client or workspace id the
 * result is empty, except that files in a local folder can still be found through the host. A
 * failed server call gives an empty list for files, agents and commands, while skills and the MCP
 * list pass the error on to the caller.
 */
import type { AgentServerClient } from '../../../shell/agent-server/agent-server-client.ts';
import { i18n } from '../../../shell/base/translation.ts';
import { callHost, SILENT } from '../../../shell/host/page-bridge.ts';
import { rendererLogger } from '../../../shell/host/page-logger.ts';
import { isEmployeeAgent } from '../prompt/agent-choice.ts';
import { enrichSkillDisplayMetadata } from '../prompt/skill-display.ts';

export interface CatalogueScope {
  client: AgentServerClient | null;
  workspaceId: string;
  /** The session's working folder. */
  directory: string | undefined;
  /** The folder is on another machine, so the host cannot search it. */
  remote: boolean;
}

export async function searchFiles({ client, workspaceId, directory, remote }: CatalogueScope, query: string) {
  // The host is asked first. If it succeeds, its answer is final even when nothing was found; only
  // a failure leads on to the server.
  if (directory && !remote) {
    const { code, data, msg } = await callHost('searchLocalWorkspaceFiles', { path: directory, query }, SILENT);
    if (code === 0) return Array.isArray(data) ? data : [];
    rendererLogger.warn('[SessionSurface] Local file mention search failed', msg);
  }
  if (!client || !workspaceId) return [];
  return client.searchWorkspaceFiles(workspaceId, query, directory).catch((error) => {
    rendererLogger.warn('[SessionSurface] File mention search failed', error);
    return [];
  });
}

/** The agents that a user can talk to, the primary ones first. None when the server cannot say. */
export async function listAgents({ client, workspaceId, directory }: CatalogueScope) {
  if (!client || !workspaceId) return [];
  const agents = await client.listAgents(workspaceId, directory).catch(() => []);
  // Filtering makes a new array, so the sort does not reorder the client's answer. The sort is
  // stable: agents of equal rank stay in the server's order.
  return agents
    .filter(({ name, mode, hidden }) => !hidden && mode !== 'subagent' && !isEmployeeAgent(name))
    .sort((a, b) => Number(b.mode === 'primary') - Number(a.mode === 'primary'))
    .map(({ name, description }) => ({
      name,
      displayName: i18n.t(`halden.agents.names.${name}`, { defaultValue: name }),
      description,
    }));
}

/** Empty when the server does not know. */
export async function listCommands({ client, workspaceId }: CatalogueScope) {
  if (!client || !workspaceId) return [];
  const { items } = await client.listCommands(workspaceId, 'workspace').catch(() => ({ items: [] }));
  return items.map(({ name, description }) => ({ name, description }));
}

export async function listSkills({ client, workspaceId }: Pick<CatalogueScope, 'client' | 'workspaceId'>) {
  if (!client || !workspaceId) return [];
  const { items } = await client.listSkills(workspaceId, { includeGlobal: true });
  const skills = await enrichSkillDisplayMetadata(items);
  // An empty Chinese description also falls back to the general one.
  return skills.map(({ name, displayName, description, descriptionZh }) => ({
    name,
    displayName,
    description: descriptionZh || description,
  }));
}

export async function listMcps({ client, workspaceId, directory }: CatalogueScope) {
  if (!client || !workspaceId) return [];
  const [{ items }, live] = await Promise.all([
    client.listMcp(workspaceId),
    // Without a live status, use the one in the list.
    client.listMcpStatus(workspaceId, directory).catch(() => null),
  ]);
  return items.map(({ name, config, status, statusCode }) => {
    // The live status wins over the listed one. A server missing from the live answer keeps its
    // listed status.
    const current = live?.data.find((each) => each.name === name)?.status.status ?? status;
    // Only an explicit false disables a server; a missing setting counts as enabled.
    const unavailable = config.enabled === false || current !== 'connected';
    // The status code comes from the list, not from the live answer. A server listed as
    // "needs_consent" that is connected by now is therefore not reported as waiting.
    return { name, unavailable, awaitsConsent: unavailable && statusCode === 'needs_consent' };
  });
}
