import { proxySettingsOf, withoutTimeouts } from '@velmor/shared/proxy-settings';
import { Dispatcher, EnvHttpProxyAgent, setGlobalDispatcher } from 'undici';
import type { Engine } from './http/server-parts.ts';
import { createMcpServers } from './mcp/mcp-servers.ts';
import { createRunManager } from './run/run-manager.ts';
import type { RunNeeds } from './run/run-scope.ts';

/** The parts that call out: to models, MCP servers and the web. They load at first use, so that the start is quick. */
export function createEngine(needs: Omit<RunNeeds, 'mcp'>): Engine {
  followSystemProxy(needs);
  const mcp = createMcpServers(needs);
  return { mcp, runs: createRunManager({ ...needs, mcp }) };
}

/** The timeouts are off because every caller sets its own. */
function followSystemProxy({ variables, log }: Pick<RunNeeds, 'variables' | 'log'>): void {
  const proxy = proxySettingsOf(variables, (name) => log.warn('proxy', `Ignoring ${name}: not a usable proxy address`));
  const agent = new EnvHttpProxyAgent(proxy);
  const dispatch = withoutTimeouts(agent.dispatch.bind(agent));
  setGlobalDispatcher(Object.assign(new Dispatcher(), { dispatch }));
}
