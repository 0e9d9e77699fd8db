import type { AgentConfigServices } from '../agent-config/register.ts';
import type { AgentServerServices } from '../agent-server/register.ts';
import type { CoreServices } from '../core/register.ts';

/** Builds what extends the agent: skills, MCP servers, agent teams and scheduled jobs. */
export function registerTools(_core: CoreServices, _config: AgentConfigServices, _server: AgentServerServices): void {}
