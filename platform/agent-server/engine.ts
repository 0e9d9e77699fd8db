import type { Engine } from './http/server-parts.ts';
import { createMcpServers } from './mcp/mcp-servers.ts';
import { Refusal } from './refusal.ts';

export function createEngine(
  needs: Parameters<typeof createMcpServers>[0] & { store: unknown; journal: unknown },
): Engine {
  const refuse = () => {
    throw new Refusal('not_implemented', 'This agent server cannot run the agent yet');
  };
  return {
    mcp: createMcpServers(needs),
    runs: {
      prompt: refuse,
      retry: refuse,
      answerQuestion: refuse,
      rejectQuestion: refuse,
      abort: async () => undefined,
      answerPermission: () => undefined,
      forgetAnswers: () => undefined,
      openQuestions: () => [],
      stop: async () => [],
    },
  };
}
