import { setTimeout as sleep } from 'node:timers/promises';
import type { WorkspaceRecord } from '@velmor/shared/actions/workspace';
import type { WorkspaceState } from '../../agent-config/workspaces/workspace-state.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import type { HaldenService } from '../service/halden-service.ts';
import { requestServer, type ServerAccess } from '../service/server-request.ts';
import type { LifecycleListener } from '../service/service-bus.ts';
import type { WorkspaceConfiguration } from '../service/workspace-configuration.ts';

/** The first requests to a new server are the user's. */
const HEAD_START_MS = 1500;
const PAUSE_MS = 150;

export interface RegistrationNeeds {
  service: Pick<HaldenService, 'refreshWorkspaceConnections'>;
  workspaces: () => Pick<WorkspaceState, 'bootstrap'>;
  configuration: Pick<WorkspaceConfiguration, 'bringUpToDate'>;
  log: Logger;
}

/** Tells every new agent server of the user's workspaces, in the background. */
export class WorkspaceRegistration implements LifecycleListener {
  private readonly registeredIds = new Set<string>();
  private running = new AbortController();

  constructor(private readonly needs: RegistrationNeeds) {}

  onStart(server: ServerAccess): void {
    this.running = new AbortController();
    const { signal } = this.running;
    this.registerWorkspacesAfterStart(server, signal).catch((error: unknown) => {
      if (!signal.aborted) this.needs.log.warn('[HaldenService] postStartHook failed:', error);
    });
  }

  onStop(): void {
    this.running.abort();
    this.registeredIds.clear();
  }

  /** Tells whether the server knows the workspace now. Never fails. */
  async registerWorkspaceWithService(server: ServerAccess, workspace: WorkspaceRecord): Promise<boolean> {
    const { log } = this.needs;
    const { signal } = this.running;
    const { id, name, path, displayName, preset = 'default' } = workspace;
    if (!isLocal(workspace)) return false;
    if (this.registeredIds.has(id)) return true;
    try {
      const shownName = displayName || name || path.split('/').findLast(Boolean) || 'Workspace';
      const body = { folderPath: path, name: shownName, preset };
      const response = await requestServer(server, '/workspaces/local', { body });
      if (response.ok) log.info(`[Halden] Registered workspace: ${name || path}`);
      else log.warn(`[Halden] Failed to register workspace ${name}: ${response.status}`);
      if (response.ok && !signal.aborted) this.registeredIds.add(id);
      return response.ok;
    } catch (error) {
      log.warn(`[Halden] Error registering workspace ${name}:`, error);
      return false;
    }
  }

  /** A page has the server forget it too, so that it must be registered again when it comes back. */
  forget(id: string): void {
    this.registeredIds.delete(id);
  }

  private async registerWorkspacesAfterStart(server: ServerAccess, signal: AbortSignal): Promise<void> {
    const { service, workspaces, configuration, log } = this.needs;
    await sleep(HEAD_START_MS, null, { signal });
    const all = workspaces().bootstrap().workspaces;
    const local = all.filter(isLocal);
    log.info(`[Halden] Registering ${all.length} workspaces (skip inject)...`);
    for (const workspace of local) {
      // Before the server hears of it: a folder without a configuration would run with full access.
      configuration.bringUpToDate(workspace);
      await this.registerWorkspaceWithService(server, workspace);
      await sleep(PAUSE_MS, null, { signal });
    }
    log.info('[Halden] Workspace registration complete');
    await service.refreshWorkspaceConnections();
  }
}

function isLocal({ workspaceType, path }: WorkspaceRecord): boolean {
  return workspaceType === 'local' && Boolean(path);
}
