import type { DesktopShell } from '@velmor/desktop-shell';
import type { WorkspaceState } from '../agent-config/workspaces/workspace-state.ts';
import type { Logger } from './base/host-logger.ts';
import type { ActionDispatcher } from './channel/action-dispatcher.ts';
import type { LocalAppInterface } from './channel/local-app-interface.ts';
import type { PageAddressing } from './channel/page-addressing.ts';
import type { NetworkRecovery } from './life-cycle/network-recovery.ts';
import type { PowerEvents } from './life-cycle/power-events.ts';
import type { ProcessLifecycleCleanup } from './life-cycle/process-lifecycle-cleanup.ts';
import type { ReadySequence } from './life-cycle/ready-sequence.ts';
import type { AppSettings } from './storage/app-settings.ts';
import type { ClosePolicy } from './windows/close-policy.ts';
import type { TaskNotifier } from './windows/task-notifier.ts';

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
