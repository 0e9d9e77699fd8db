import { join } from 'node:path';
import { hostLogger } from '../../../packages/main/core/base/host-logger.ts';
import { OstrelClient } from '../../../packages/main/tools/hub/hub-client.ts';
import { SkillManager } from '../../../packages/main/tools/skills/skill-manager.ts';
import type { AgentTeamRuntime } from '../../../packages/main/tools/teams/agent-team-runtime.ts';
import { AgentTeamService } from '../../../packages/main/tools/teams/agent-team-service.ts';

/** An agent server that accepts everything and has no MCP servers. The id of a session is its title. */
const AGREEING_RUNTIME: AgentTeamRuntime = {
  ensureMcp: async () => {},
  ensureAgent: async () => {},
  createSession: async (_workspaceId, title) =>
    ({ id: title }) as Awaited<ReturnType<AgentTeamRuntime['createSession']>>,
  sendPrompt: async () => {},
  mcpStatus: async () => [],
};

/** The host's installers, with all their files in one folder and a real hub. Retries do not wait. */
export function hubInstallers(folder: string, origin: string, apiKey: string, runtime?: Partial<AgentTeamRuntime>) {
  const paths = { app: folder, executable: '', userData: folder, home: folder, applicationData: folder };
  const env = { VELMOR_HUB_ORIGIN: origin, SKILL_API_KEY: apiKey };
  const hub = new OstrelClient({ packaged: false, version: '1.0.0', paths }, env, async () => {});
  const teams = new AgentTeamService({
    cacheRoot: join(folder, 'agent-teams'),
    configDirectory: join(folder, 'config'),
    scriptRuntime: process.execPath,
    market: hub.agentMarketClient,
    runtime: { ...AGREEING_RUNTIME, ...runtime },
    log: hostLogger,
  });
  return { hub, teams, skills: new SkillManager(hub, paths, hostLogger) };
}
