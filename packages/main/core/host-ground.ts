import type { DesktopShell } from '@velmor/desktop-shell';
import type { AppSettings } from '../agent-config/app-settings.ts';
import type { WorkspaceState } from '../agent-config/workspace-state.ts';
import type { ActionDispatcher } from './action-dispatcher.ts';
import type { ClosePolicy } from './close-policy.ts';
import type { Logger } from './host-logger.ts';
import type { LocalAppInterface } from './local-app-interface.ts';
import type { NetworkRecovery } from './network-recovery.ts';
import type { PageAddressing } from './page-addressing.ts';
import type { PowerEvents } from './power-events.ts';
import type { ProcessLifecycleCleanup } from './process-lifecycle-cleanup.ts';
import type { ReadySequence } from './ready-sequence.ts';
import type { TaskNotifier } from './task-notifier.ts';

/** What the core offers to every subsystem: the places where it registers, and the things that all of them use. */
export interface HostGround {
  shell: DesktopShell;
  actions: ActionDispatcher;
  localInterface: LocalAppInterface;
  ready: ReadySequence;
  cleanup: ProcessLifecycleCleanup;
  recovery: NetworkRecovery;
  powerEvents: PowerEvents;
  closePolicy: ClosePolicy;
  taskNotifier: TaskNotifier;
  pages: PageAddressing;
  settings: AppSettings;
  /** Opens the list at the first call, which must not come before the ready sequence. */
  workspaces: () => WorkspaceState;
  log: Logger;
}
