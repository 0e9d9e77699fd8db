import { EnvHttpProxyAgent, setGlobalDispatcher } from 'undici';
import type { Variables } from './environment/server-environment.ts';
import type { Engine } from './http/server-parts.ts';
import { createMcpServers } from './mcp/mcp-servers.ts';
import { createRunManager } from './run/run-manager.ts';
import type { RunNeeds } from './run/run-scope.ts';

/** The parts that call out: to models, MCP servers and the web. They load at first use, so that the start is quick. */
export function createEngine(needs: Omit<RunNeeds, 'mcp'>): Engine {
  followSystemProxy(needs.variables);
  const mcp = createMcpServers(needs);
  return { mcp, runs: createRunManager({ ...needs, mcp }) };
}

/** Loopback calls carry tokens and never go to a proxy. Every caller has its own time limits. */
function followSystemProxy(variables: Variables): void {
  const noProxy = `127.0.0.1,localhost,::1,${variables.no_proxy ?? variables.NO_PROXY ?? ''}`;
  setGlobalDispatcher(new EnvHttpProxyAgent({ headersTimeout: 0, bodyTimeout: 0, noProxy }));
}
