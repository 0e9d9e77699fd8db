import type { PermissionMode, WorkspaceRecord } from '@velmor/shared/actions/workspace';
import type { PermissionResponse } from '@velmor/shared/agent-server/permission';
import type { ModeRules } from '../../agent-config/writer/permission-modes.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import type { AgentEvents } from '../events/agent-events.ts';
import type { EnvironmentRefresh } from '../service/environment-refresh.ts';
import type { HaldenService } from '../service/halden-service.ts';
import type { WorkspaceConfiguration } from '../service/workspace-configuration.ts';
import type { WorkspaceRegistration } from './workspace-registration.ts';

/** The automatic answer of each mode to open requests. Under the other modes they keep waiting for the user. */
const ANSWERS: Partial<Record<PermissionMode, PermissionResponse>> = { allow: 'always', deny: 'reject' };

export interface ModeChangeNeeds {
  service: Pick<
    HaldenService,
    'isRunning' | 'waitForReady' | 'reloadWorkspaceEngine' | 'restart' | 'postPermissionReply'
  >;
  refresh: Pick<EnvironmentRefresh, 'restartOrPutOff'>;
  events: Pick<AgentEvents, 'pendingPermissionStore' | 'alwaysAllowStore'>;
  configuration: Pick<WorkspaceConfiguration, 'writeChosenMode'>;
  registration: Pick<WorkspaceRegistration, 'registerWorkspaceWithService'>;
  log: Logger;
}

/** Applies the permission mode that was just stored in a workspace's record. `before` is what the workspace had. */
export async function reinjectWorkspacePermission(
  needs: ModeChangeNeeds,
  workspace: WorkspaceRecord,
  before: ModeRules,
): Promise<void> {
  const { service, refresh, events, configuration, log } = needs;
  try {
    // First, because any other write of the configuration would take a stricter mode of the old file for the user's.
    if (!configuration.writeChosenMode(workspace.path, before))
      throw new Error(`无法写入工作区配置: ${workspace.path}`);
    await autoReplyPendingPermissionsForMode(needs, workspace);
    events.alwaysAllowStore.clearDirectory(workspace.path);
    if (await reloadEngine(needs, workspace)) return;
    // The runs of other workspaces go on: the server reads the changed file before each run.
    if (service.isRunning()) await refresh.restartOrPutOff();
    else await service.restart();
    log.info(`[HaldenService] Engine restarted with permission mode="${workspace.permissionMode}"`);
  } catch (error) {
    log.error(`[HaldenService] reinjectWorkspacePermission failed for ${workspace.path}:`, error);
    throw error;
  }
}

async function reloadEngine({ service, registration, log }: ModeChangeNeeds, workspace: WorkspaceRecord) {
  const { id, permissionMode } = workspace;
  try {
    const server = await service.waitForReady();
    if (!server) return false;
    // Register the workspace first: otherwise the reload fails, and the restart would interrupt the runs of all the
    // others.
    await registration.registerWorkspaceWithService(server, workspace);
    await service.reloadWorkspaceEngine(id);
    log.info(`[HaldenService] Engine reloaded for workspace=${id} with permission mode="${permissionMode}"`);
    return true;
  } catch (error) {
    log.warn('[HaldenService] Engine reload failed, falling back to restart:', error);
    return false;
  }
}

async function autoReplyPendingPermissionsForMode(
  { service, events, log }: ModeChangeNeeds,
  { id, path, permissionMode }: WorkspaceRecord,
): Promise<void> {
  const answer = ANSWERS[permissionMode];
  const open = events.pendingPermissionStore.listByDirectory(path);
  if (!answer || open.length === 0) return;
  log.info(
    `[HaldenService] auto-replying ${open.length} pending permissions for workspace=${id} mode=${permissionMode}`,
  );
  await Promise.all(
    open.map(({ sessionID, permission }) =>
      service.postPermissionReply(id, sessionID, permission.id, answer).catch((error: unknown) => {
        log.warn(`[HaldenService] auto-reply failed (session=${sessionID}, id=${permission.id}):`, error);
      }),
    ),
  );
}
