import type { AgentInfo } from '../../../shell/agent-server/server-replies.ts';

const APP_AGENTS = ['halden', 'image-agent', 'velmor'];

/** The agents that the user or a preset has added to a workspace. */
export function ownAgents(agents: readonly AgentInfo[]): AgentInfo[] {
  return agents
    .filter(({ name, native, hidden }) => !native && !hidden && !APP_AGENTS.includes(name))
    .sort((a, b) => a.name.localeCompare(b.name, 'zh-CN'));
}
