import { setTimeout as sleep } from 'node:timers/promises';
import type { WorkspaceRecord } from '@velmor/shared/actions/workspace';
import type { ConfigRecovery } from '../../agent-config/repair/config-recovery.ts';
import type { WorkspaceState } from '../../agent-config/workspaces/workspace-state.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import type { HaldenService } from '../service/halden-service.ts';
import { requestServer, route, type ServerAccess } from '../service/server-request.ts';
import type { LifecycleListener } from '../service/service-bus.ts';
import type { WorkspaceConfiguration } from '../service/workspace-configuration.ts';
import { listWorkspaces } from '../service/workspace-connections.ts';

/** Registration starts later, so that a new server answers the user's first requests without delay. */
const HEAD_START_MS = 1500;
const PAUSE_MS = 150;
/** How often we look for the folders that were away when the server started. */
const RETURN_CHECK_MS = 5000;

export interface RegistrationNeeds {
  service: Pick<HaldenService, 'ensureWorkspacesFresh' | 'isAway'>;
  workspaces: () => Pick<WorkspaceState, 'bootstrap' | 'getWorkspace' | 'takeUp' | 'takeLostList'>;
  configuration: Pick<WorkspaceConfiguration, 'bringUpToDate' | 'modeWithoutRecord' | 'settleLostRecords'>;
  recovery: Pick<ConfigRecovery, 'isRepairing'>;
  /** Called with the kept copy when the host's list was damaged and the server could not replace it. */
  notifyListLost(copy: string): void;
  log: Logger;
}

/**
 * The steps that follow the registration after every start of the server, in this order. Other subsystems provide them.
 */
export interface RegistrationFollowUps {
  /** Gets the local workspaces. */
  injectPresets?(workspaces: WorkspaceRecord[]): unknown;
  /** The upgrade check of a workspace with the preset "science". It may wait for the user, so it is not awaited. */
  checkAndPrompt?(workspaceId: string): Promise<unknown>;
  /** Not awaited. */
  restoreSharingWorkspaces?(): Promise<unknown>;
  startScheduler?(): Promise<unknown>;
}

/**
 * Keeps the lists of the host and the agent server the same, in the background after every start of a server. The server
 * gets the workspaces that only the host knows. One that only the server knows has lost its record, and gets a new one,
 * unless the user has removed it.
 */
export class WorkspaceRegistration implements LifecycleListener {
  private readonly registeredIds = new Set<string>();
  private readonly removedIds = new Set<string>();
  private running = new AbortController();
  private followUps: RegistrationFollowUps = {};
  private readonly earlySteps: (() => Promise<unknown>)[] = [];

  constructor(private readonly needs: RegistrationNeeds) {}

  addFollowUps(followUps: RegistrationFollowUps): void {
    this.followUps = { ...this.followUps, ...followUps };
  }

  /**
   * Adds a step that does not wait for the registration, which takes half a minute for 200 workspaces: a server knows
   * most of them from its own list. Follow-ups do the rest.
   */
  addEarlyStep(step: () => Promise<unknown>): void {
    this.earlySteps.push(step);
  }

  /** The service's hook after every start. */
  async registerWorkspacesAfterStart(server: ServerAccess): Promise<void> {
    this.running = new AbortController();
    const { signal } = this.running;
    try {
      await this.registerAll(server, signal);
    } catch (error) {
      // The next server repeats all steps.
      if (!signal.aborted) throw error;
    }
  }

  onStop(): void {
    this.running.abort();
    this.registeredIds.clear();
  }

  /** Returns whether the server now knows the workspace. Never rejects. */
  async registerWorkspaceWithService(server: ServerAccess, workspace: WorkspaceRecord): Promise<boolean> {
    const { log } = this.needs;
    const { signal } = this.running;
    const { id, name, path, displayName, preset = 'default' } = workspace;
    if (!isLocal(workspace)) return false;
    if (this.registeredIds.has(id)) return true;
    try {
      const shownName = displayName || name || path.split('/').findLast(Boolean) || 'Workspace';
      const body = { folderPath: path, name: shownName, preset };
      const response = await requestServer(server, '/workspaces/local?list=false', { body });
      if (response.ok) log.info(`[Halden] Registered workspace: ${name || path}`);
      else log.warn(`[Halden] Failed to register workspace ${name}: ${response.status}`);
      if (response.ok) this.removedIds.delete(id);
      if (response.ok && !signal.aborted) this.registeredIds.add(id);
      return response.ok;
    } catch (error) {
      log.warn(`[Halden] Error registering workspace ${name}:`, error);
      return false;
    }
  }

  /**
   * Call it when the user removes a workspace. A page removes it from the server too, so it must be registered again
   * later. A server that was last used in it registers it by itself at its next start.
   */
  forget(id: string): void {
    this.registeredIds.delete(id);
    this.removedIds.add(id);
  }

  private async registerAll(server: ServerAccess, signal: AbortSignal): Promise<void> {
    const { service, workspaces, configuration, recovery, log } = this.needs;
    await sleep(HEAD_START_MS, null, { signal });
    for (const step of this.earlySteps) step().catch((error) => log.warn('[Halden] An early step failed:', error));
    await this.matchServerList(server).catch((error) => log.warn('[Halden] Failed to match the lists:', error));
    signal.throwIfAborted();
    const all = workspaces().bootstrap().workspaces;
    const local = all.filter(isLocal);
    log.info(`[Halden] Registering ${all.length} workspaces (skip inject)...`);
    const away = local.filter(({ path }) => service.isAway(path));
    for (const { name, path } of away) log.info(`[Halden] The folder of ${name} is away: ${path}`);
    // The user may remove a workspace while the others are registered.
    const isListed = ({ id }: WorkspaceRecord) => workspaces().getWorkspace(id) !== undefined;
    for (const workspace of local.filter((each) => !away.includes(each))) {
      if (!isListed(workspace)) continue;
      // Update the file first, so that the server never uses a configuration that came with the folder. One in repair
      // cannot be used, and the server restarts after the repair.
      if (!recovery.isRepairing(workspace.path)) configuration.bringUpToDate(workspace);
      await this.registerWorkspaceWithService(server, workspace);
      await sleep(PAUSE_MS, null, { signal });
    }
    log.info('[Halden] Workspace registration complete');
    await this.runFollowUps(local.filter(isListed), signal);
    await this.awaitFolders(server, away, signal);
  }

  private async matchServerList(server: ServerAccess): Promise<void> {
    const { workspaces, configuration, notifyListLost, log } = this.needs;
    workspaces().bootstrap();
    const lostList = workspaces().takeLostList();
    let tookUp = false;
    for (const { id, name, directory } of await listWorkspaces(server)) {
      if (workspaces().getWorkspace(id)) continue;
      if (this.removedIds.has(id)) {
        await requestServer(server, route`/workspaces/${id}`, { method: 'DELETE' });
      } else {
        workspaces().takeUp(directory, name, configuration.modeWithoutRecord(directory));
        tookUp = true;
        log.warn(`[Halden] Workspace "${name}" had lost its record: ${directory}`);
      }
    }
    configuration.settleLostRecords();
    if (lostList && !tookUp) notifyListLost(lostList);
  }

  /** Does for the folders that come back what the start of the server could not. */
  private async awaitFolders(server: ServerAccess, away: WorkspaceRecord[], signal: AbortSignal): Promise<void> {
    const { service, workspaces, configuration, log } = this.needs;
    let missing = away;
    while (missing.length > 0) {
      await sleep(RETURN_CHECK_MS, null, { signal, ref: false });
      missing = missing.filter(({ id }) => workspaces().getWorkspace(id));
      const back = missing.filter(({ path }) => !service.isAway(path));
      if (back.length === 0) continue;
      missing = missing.filter((workspace) => !back.includes(workspace));
      for (const workspace of back) {
        log.info(`[Halden] The folder of ${workspace.name} is back: ${workspace.path}`);
        configuration.bringUpToDate(workspace);
        await this.registerWorkspaceWithService(server, workspace);
      }
      await this.runFollowUps(back, signal);
    }
  }

  private async runFollowUps(workspaces: WorkspaceRecord[], signal: AbortSignal): Promise<void> {
    const { service, log } = this.needs;
    const { injectPresets, checkAndPrompt, restoreSharingWorkspaces, startScheduler } = this.followUps;
    const attempt = async (run: () => unknown, failure: string, level: 'warn' | 'error' = 'warn') => {
      if (signal.aborted) return;
      try {
        await run();
      } catch (error) {
        log[level](`[Halden] ${failure}:`, error);
      }
    };

    await attempt(() => injectPresets?.(workspaces), 'Preset injection loop failed');
    for (const { id, name } of workspaces.filter(({ preset }) => preset === 'science')) {
      void attempt(() => checkAndPrompt?.(id), `Preset upgrade check failed for ${name}`);
    }
    log.info('[Halden] Refreshing workspace connections after registration...');
    await attempt(() => service.ensureWorkspacesFresh(), 'Failed to refresh workspace connections');
    if (restoreSharingWorkspaces) {
      log.info('[Halden] Restoring sharing workspaces after registration...');
      void attempt(restoreSharingWorkspaces, 'Failed to restore sharing workspaces');
    }
    if (startScheduler) {
      log.info('[Halden] Starting cron scheduler after workspace registration...');
      await attempt(startScheduler, 'Failed to start cron scheduler', 'error');
    }
  }
}

function isLocal({ workspaceType, path }: WorkspaceRecord): boolean {
  return workspaceType === 'local' && Boolean(path);
}
