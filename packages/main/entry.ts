import type { DesktopShell } from '@velmor/desktop-shell';
import { registerAgentConfig } from './agent-config/register.ts';
import { registerAgentServer } from './agent-server/register.ts';
import { registerAppContext } from './app-context.ts';
import { type Host, registerCore } from './core/register.ts';

/** The host's subsystems, in the order in which they register their actions and steps. Nothing runs yet. */
export function registerModules(shell: DesktopShell): Host {
  const core = registerCore(shell);
  const config = registerAgentConfig(core);
  registerAgentServer(core, config);
  registerAppContext(core, config);
  return core.host;
}
