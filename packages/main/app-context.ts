import type { ShellWindow } from '@velmor/desktop-shell';
import type { UserManager } from './agent-config/account/user-manager.ts';
import type { ChatServices } from './agent-config/chat/chat-actions.ts';
import type { GlobalManager } from './agent-config/cloud/global-manager.ts';
import type { AgentConfigServices } from './agent-config/register.ts';
import type { LogManager } from './core/log/log-manager.ts';
import type { CoreServices } from './core/register.ts';
import type { ToolServices } from './tools/register.ts';
import type { SkillManager } from './tools/skills/skill-manager.ts';

/** What every host module may reach without being handed it. */
interface AppContext extends ChatServices {
  /** The main window of the moment; null while there is none. */
  readonly win: ShellWindow | null;
  readonly userManager: UserManager;
  readonly globalManager: GlobalManager;
  readonly skillManager: SkillManager;
  readonly logManager: LogManager | undefined;
}

declare global {
  /** Absent until the host is ready. */
  var velmor: AppContext | undefined;
  /** Writes a text into the log of the main window's page, for debugging the host. */
  var logAtWeb: ((message: string) => void) | undefined;
}

export function registerAppContext(
  core: CoreServices,
  { userManager, globalManager, chat }: AgentConfigServices,
  { skillManager }: ToolServices,
): void {
  core.ready.add('app-context', () => {
    globalThis.velmor = {
      ...chat,
      userManager,
      globalManager,
      skillManager,
      logManager: core.logManager(),
      get win() {
        return core.mainWindow.current;
      },
    };
    globalThis.logAtWeb = (message) => core.pages.sendToMainWindow('logAtWeb', { message });
  });
}
