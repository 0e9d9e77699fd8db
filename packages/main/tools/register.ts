import { mkdirSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import type { AgentConfigServices } from '../agent-config/register.ts';
import type { AgentServerServices } from '../agent-server/register.ts';
import { SessionApiClient } from '../agent-server/sessions/session-api-client.ts';
import { resolveSidecarExecutable } from '../core/base/resource-folders.ts';
import type { CoreServices } from '../core/register.ts';
import { registerCron } from './cron/register-cron.ts';
import { OstrelClient } from './hub/hub-client.ts';
import { registerMcp } from './register-mcp.ts';
import { registerOffice } from './register-office.ts';
import { registerSkillActions } from './skills/skill-actions.ts';
import { SkillManager } from './skills/skill-manager.ts';
import { registerAgentTeamActions } from './teams/agent-team-actions.ts';
import type { AgentTeamService } from './teams/agent-team-service.ts';

/** What later subsystems may use of the tools. */
export interface ToolServices {
  hub: OstrelClient;
  skillManager: SkillManager;
}

/** Builds what extends the agent: skills, MCP servers, agent teams and scheduled jobs. */
export function registerTools(
  core: CoreServices,
  config: AgentConfigServices,
  server: AgentServerServices,
): ToolServices {
  const hub = new OstrelClient(core.shell);
  const skillManager = registerSkills(core, hub);
  registerMcp(core, config, server, hub);
  registerTeams(core, config, server, hub);
  registerCron(core, config, server);
  registerOffice(core, server);
  return { hub, skillManager };
}

function registerSkills({ shell, actions, ready, log }: CoreServices, hub: OstrelClient): SkillManager {
  const skillManager = new SkillManager(hub, shell.paths, log);
  registerSkillActions(actions, skillManager);
  ready.add('app-context', () => {
    skillManager.loadLocalSkills();
    skillManager.recoverInterruptedInstalls().catch((error) => log.warn('[SkillManager] recovery failed:', error));
  });
  return skillManager;
}

function registerTeams(
  { shell, actions, settings, log }: CoreServices,
  { workspaces }: AgentConfigServices,
  { service, environment }: AgentServerServices,
  hub: OstrelClient,
): void {
  let teams: AgentTeamService | undefined;
  const server = {
    getServiceInfo: () => service.getServiceInfo(),
    // The user waits for the team, so a question about the repair that was refused before is repeated.
    repairConfigurationOf: (workspaceId: string) => service.repairConfigurationOf(workspaceId, true),
  };
  const getAgentTeamService = async () => {
    // Loaded on first use, and the YAML and version libraries with it.
    const [{ AgentTeamService }, { agentTeamRuntime }] = await Promise.all([
      import('./teams/agent-team-service.ts'),
      import('./teams/agent-team-runtime.ts'),
    ]);
    teams ??= new AgentTeamService({
      cacheRoot: join(realDataFolder(shell.paths.userData), 'agent-teams'),
      configDirectory: environment.getEngineLayout().configDir,
      scriptRuntime: resolveSidecarExecutable(shell),
      market: hub.agentMarketClient,
      runtime: agentTeamRuntime(server, new SessionApiClient(server, settings)),
      log,
    });
    return teams;
  };
  registerAgentTeamActions(actions, { getAgentTeamService, workspaces, log });
}

/** The team cache refuses links on its path, and a home folder is often one. */
function realDataFolder(userData: string): string {
  const folder = join(userData, 'velmor-data');
  mkdirSync(folder, { recursive: true });
  return realpathSync(folder);
}
