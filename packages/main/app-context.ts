import type { ShellWindow } from '@velmor/desktop-shell';
import type { UserManager } from './agent-config/account/user-manager.ts';
import type { GlobalManager } from './agent-config/cloud/global-manager.ts';
import type { LogManager } from './core/log/log-manager.ts';

/** What every host module may reach without being handed it. */
export interface AppContext {
  /** The main window of the moment; null while there is none. */
  readonly win: ShellWindow | null;
  readonly userManager: UserManager;
  readonly globalManager: GlobalManager;
  readonly logManager: LogManager;
}

declare global {
  /** Absent until the host is ready. */
  var velmor: AppContext | undefined;
  /** For whoever debugs the host: writes a text into the log of the main window's page. */
  var logAtWeb: ((message: string) => void) | undefined;
}

export function publishAppContext(context: AppContext): void {
  globalThis.velmor = context;
}
