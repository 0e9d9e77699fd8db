/*
 * Builds the host by passing results down a chain: the core comes first, later register calls take
 * objects that earlier ones returned, and the core's host goes back to the caller. So a call can
 * move up only as far as its arguments allow.
 */
import type { DesktopShell } from '@velmor/desktop-shell';
import { registerAgentConfig } from './agent-config/register.ts';
import { registerAgentServer } from './agent-server/register.ts';
import { registerAppContext } from './app-context.ts';
import { registerBrowser } from './browser/register.ts';
import { type Host, registerCore } from './core/register.ts';
import { registerDigitalEmployees } from './digital-employee/register.ts';
import { registerTools } from './tools/register.ts';

/** The host's subsystems, in the order in which they register their actions and steps. Nothing runs yet. */
export function registerModules(shell: DesktopShell): Host {
  const core = registerCore(shell);
  const config = registerAgentConfig(core);
  const server = registerAgentServer(core, config);
  const tools = registerTools(core, config, server);
  registerBrowser(core, config, server);
  registerDigitalEmployees(core, config, server, tools);
  registerAppContext(core, config, tools);
  return core.host;
}
