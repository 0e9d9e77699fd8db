import type { SystemServices } from '@velmor/desktop-shell';
import type { ServiceInfo } from '@velmor/shared/actions/halden';
import type { WorkspaceRecord } from '@velmor/shared/actions/workspace';
import { fieldsOf } from '@velmor/shared/is-record';
import type { RecoveryMessages } from '../agent-config/repair/recovery-messages.ts';
import { isPermissionMode } from '../agent-config/workspaces/permission-mode.ts';
import type { WorkspaceState } from '../agent-config/workspaces/workspace-state.ts';
import type { ModeRules } from '../agent-config/writer/permission-modes.ts';
import { messageOf } from '../core/base/error-message.ts';
import type { Logger } from '../core/base/host-logger.ts';
import { firstText, trimmedText } from '../core/base/json-texts.ts';
import type { ActionDispatcher } from '../core/channel/action-dispatcher.ts';
import { Refusal, success } from '../core/channel/action-results.ts';
import { serving } from '../core/channel/request-handlers.ts';
import type { AppSettings } from '../core/storage/app-settings.ts';
import { DisplaySleep } from './display-sleep.ts';
import type { EnvironmentRefresh } from './service/environment-refresh.ts';
import { connectionOf, type HaldenService } from './service/halden-service.ts';
import type { LoginRestart } from './service/login-restart.ts';
import type { WorkspaceConfiguration } from './service/workspace-configuration.ts';
import type { WorkspaceSharing } from './sharing/workspace-sharing.ts';
import type { WorkspaceRegistration } from './workspaces/workspace-registration.ts';

export interface AgentServerActionNeeds {
  service: HaldenService;
  workspaces: () => WorkspaceState;
  configuration: Pick<WorkspaceConfiguration, 'effectivePermissionMode' | 'readRules' | 'writeChosenMode'>;
  registration: Pick<WorkspaceRegistration, 'registerWorkspaceWithService'>;
  sharing: WorkspaceSharing;
  loginRestart: LoginRestart;
  refresh: Pick<EnvironmentRefresh, 'isPutOff' | 'restartNow'>;
  /** Asks when tasks run or wait for the user. */
  mayEndTasks(): Promise<boolean>;
  recoveryMessages: Pick<RecoveryMessages, 'resolveRecoveryRequest' | 'repeatForNewPage'>;
  applyPermissionMode(workspace: WorkspaceRecord, before: ModeRules): Promise<void>;
  settings: Pick<AppSettings, 'loadDesktopName' | 'saveDesktopName'>;
  system: SystemServices;
  log: Logger;
}

/** The actions whose names begin with "halden:". */
export function registerAgentServerActions(actions: ActionDispatcher, needs: AgentServerActionNeeds): void {
  registerServerActions(actions, needs);
  registerWorkspaceActions(actions, needs);
  registerSharingActions(actions, needs);
  registerRepairActions(actions, needs);
  registerDesktopActions(actions, needs);
}

function registerServerActions(actions: ActionDispatcher, needs: AgentServerActionNeeds): void {
  const { service, loginRestart, recoveryMessages, refresh, log } = needs;
  const serve = serving(actions, 'HaldenBridge', log);

  actions.on('user:loggedIn', () => loginRestart.onLoggedIn());
  serve('halden:start', '启动 Halden 服务失败', ({ workspacePath, port }) => {
    const path = required(workspacePath, 'workspacePath is required');
    return service.start(path, typeof port === 'number' ? port : undefined);
  });
  serve('halden:ensureStarted', '启动 Halden 服务失败', async ({ workspacePath }) => {
    await loginRestart.restartIfDue();
    recoveryMessages.repeatForNewPage();
    const path = firstText(workspacePath);
    if (path) return connectionOf(await service.start(path));
    return connectionOf((await service.waitForReady()) ?? (await startOnFirstWorkspace(needs)));
  });
  serve('halden:stop', '停止 Halden 服务失败', () => service.stop());
  actions.on('halden:getInfo', () => success(service.getServiceInfo()));
  actions.on('halden:restartEngine', async () => {
    log.info('[HaldenService] restartEngine requested by renderer (corrupted session recovery)');
    try {
      return { ok: true, info: await service.restart() };
    } catch (error) {
      log.error('[HaldenService] restartEngine failed:', error);
      return { ok: false, error: messageOf(error) };
    }
  });
  actions.on('halden:isKeyChangePostponed', () => success({ postponed: refresh.isPutOff() }));
  serve('halden:applyKeyChange', '重启 Halden 服务失败', async () => {
    if (await needs.mayEndTasks()) await refresh.restartNow();
  });
  actions.on('halden:closeWindow', () => success(null));
}

async function startOnFirstWorkspace(needs: AgentServerActionNeeds): Promise<ServiceInfo> {
  const [first] = needs.workspaces().bootstrap().workspaces;
  if (!first) throw new Refusal('No workspaces available');
  const path = required(first.path, 'First workspace has no path');
  needs.log.info(`[HaldenBridge] No workspacePath provided, using first workspace: ${path}`);
  const info = await needs.service.start(path);
  if (await needs.registration.registerWorkspaceWithService(info, first)) {
    needs.log.info(`[HaldenBridge] Synchronously registered first workspace: ${first.name}`);
  } else {
    needs.log.warn(`[HaldenBridge] Failed to register first workspace: ${first.name}`);
  }
  return info;
}

function registerWorkspaceActions(actions: ActionDispatcher, needs: AgentServerActionNeeds): void {
  const { service, workspaces, configuration, applyPermissionMode, log } = needs;
  const serve = serving(actions, 'HaldenBridge', log);

  serve('halden:getPermissionMode', '获取权限模式失败', ({ workspaceId }) => {
    const workspace = workspaces().getWorkspace(required(workspaceId, 'workspaceId is required'));
    if (!workspace) throw new Refusal('Workspace not found', 404);
    return { permissionMode: configuration.effectivePermissionMode(workspace) };
  });
  serve('halden:updatePermissionMode', '更新权限模式失败', async ({ workspaceId, mode: permissionMode }) => {
    const id = required(workspaceId, 'workspaceId is required');
    if (!isPermissionMode(permissionMode)) throw new Refusal('mode must be allow|smart|ask|deny');
    const workspace = workspaces().getWorkspace(id);
    if (!workspace?.path) throw new Refusal('Workspace path not found', 404);
    // Its file would come back with the old mode.
    await service.waitForReady();
    if (service.isAway(workspace.path)) throw new Refusal(`项目文件夹不存在：${workspace.path}`, 409);
    const before = configuration.readRules(workspace);
    workspaces().updatePermissionMode(id, permissionMode);
    try {
      await applyPermissionMode({ ...workspace, permissionMode }, before);
    } catch (error) {
      // Otherwise the pages would show a mode that the agent does not follow.
      workspaces().updatePermissionMode(id, workspace.permissionMode);
      configuration.writeChosenMode(workspace.path, before);
      throw error;
    }
    log.info(`[HaldenBridge] Permission mode updated: workspace=${workspace.name}, mode=${permissionMode}`);
    return { permissionMode };
  });

  serve('halden:pinSession', '置顶失败', ({ title, timeUpdated, ...ids }) => {
    const [workspaceId, sessionId] = sessionOf(ids);
    if (typeof title !== 'string' || typeof timeUpdated !== 'number') {
      throw new Refusal('title and timeUpdated are required');
    }
    return changePins(() => workspaces().pinSession(workspaceId, { sessionId, title, timeUpdated }));
  });
  serve('halden:unpinSession', '取消置顶失败', (ids) => {
    const session = sessionOf(ids);
    return changePins(() => workspaces().unpinSession(...session));
  });
  serve('halden:patchPinnedSnapshot', '同步快照失败', ({ title, timeUpdated, ...ids }) => {
    workspaces().patchPinnedSnapshot(...sessionOf(ids), {
      title: typeof title === 'string' ? title : undefined,
      timeUpdated: typeof timeUpdated === 'number' ? timeUpdated : undefined,
    });
    return null;
  });
}

function sessionOf({ workspaceId, sessionId }: Record<string, unknown>): [workspaceId: string, sessionId: string] {
  const missing = 'workspaceId and sessionId are required';
  return [required(workspaceId, missing), required(sessionId, missing)];
}

function changePins<Workspaces>(change: () => { workspaces: Workspaces }): { workspaces: Workspaces } {
  try {
    return { workspaces: change().workspaces };
  } catch (error) {
    const message = messageOf(error);
    if (/limit/i.test(message)) throw new Refusal(message, 409);
    throw /not found/i.test(message) ? new Refusal(message, 404) : error;
  }
}

function registerSharingActions(actions: ActionDispatcher, { sharing, log }: AgentServerActionNeeds): void {
  const serve = serving(actions, 'HaldenBridge', log);

  serve('halden:getWorkspacesWithProxy', '获取工作区列表失败', () => sharing.getWorkspacesWithProxyState());
  serve('halden:enableMobileProxy', '启用移动端代理失败', (params) => sharing.enableMobileProxy(workspaceOf(params)));
  serve('halden:disableMobileProxy', '停止移动端代理失败', (params) => sharing.disableMobileProxy(workspaceOf(params)));
  serve('halden:getMobileProxyInfo', '获取移动端代理信息失败', (params) =>
    sharing.getMobileProxyInfo(workspaceOf(params)),
  );
  serve('halden:regenerateMobileToken', '重新生成 Token 失败', async (params) => {
    const mobileToken = await sharing.regenerateMobileToken(workspaceOf(params));
    if (!mobileToken) throw new Refusal('该工作区的移动端代理未启用', 500);
    return { mobileToken };
  });
  serve('halden:enableRemoteAccess', '启用远程访问失败', (params) => sharing.enableRemoteAccess(workspaceOf(params)));
  serve('halden:disableRemoteAccess', '禁用远程访问失败', (params) => sharing.disableRemoteAccess(workspaceOf(params)));
  serve('halden:getRemoteAccessStatus', '获取远程访问状态失败', (params) =>
    sharing.getRemoteAccessStatus(workspaceOf(params)),
  );
  serve('halden:revokeRemoteSessions', '吊销远程会话失败', (params) =>
    sharing.revokeRemoteSessions(workspaceOf(params)),
  );
}

function workspaceOf({ workspaceId }: { workspaceId?: unknown }): string {
  if (typeof workspaceId !== 'string') throw new Refusal('workspaceId is required', 500);
  return workspaceId;
}

function registerRepairActions(actions: ActionDispatcher, needs: AgentServerActionNeeds): void {
  const { service, recoveryMessages, log } = needs;

  actions.on('halden:diagnoseWorkspace', async (params) => {
    const { workspacePath, asked } = fieldsOf(params);
    const path = trimmedText(workspacePath);
    if (!path) return { code: 400, data: { wasFixed: false }, msg: 'workspacePath 不能为空' };
    return success({ wasFixed: await service.validateAndAutoFixWorkspace(path, asked === true) });
  });

  // The page gets no reply to these actions, so invalid parameters are only logged.
  const onChoice =
    (resolve: (requestId: string, choice: string) => void) =>
    ({ params }: { params: unknown }) => {
      const requestId = trimmedText(fieldsOf(params).requestId);
      const choice = trimmedText(fieldsOf(params).choice);
      if (requestId && choice) resolve(requestId, choice);
      else log.warn('[HaldenBridge] requestId 和 choice 不能为空');
    };
  actions.on(
    'halden:configErrorResolve',
    onChoice((requestId, choice) => recoveryMessages.resolveRecoveryRequest(requestId, choice)),
  );
  actions.on(
    'halden:presetUpgradeResolve',
    onChoice((requestId, choice) => service.getPresetUpgrader().resolveUpgradeRequest(requestId, choice)),
  );
  actions.on('halden:presetUpgradeRetry', ({ params }) => {
    const id = trimmedText(fieldsOf(params).workspaceId);
    if (!id) return log.warn('[HaldenBridge] workspaceId 不能为空');
    service
      .getPresetUpgrader()
      .retryUpgrade(id)
      .catch((error) => log.warn('[HaldenBridge] preset upgrade retry failed:', error));
  });
}

function registerDesktopActions(actions: ActionDispatcher, { settings, system, log }: AgentServerActionNeeds): void {
  const serve = serving(actions, 'HaldenBridge', log);
  const displaySleep = new DisplaySleep(system, log);

  serve('halden:preventDisplaySleep', '启动屏幕常亮失败', () => displaySleep.prevent());
  serve('halden:allowDisplaySleep', '释放屏幕常亮失败', () => displaySleep.allow());
  actions.on('halden:getDesktopName', () => success(settings.loadDesktopName()));
  serve('halden:setDesktopName', '保存设备名称失败', ({ name }) => settings.saveDesktopName(firstText(name)));
  actions.on('halden:openConfigFile', async ({ params }) => {
    const path = trimmedText(fieldsOf(params).filePath);
    if (!path) return log.warn('[HaldenBridge] filePath 不能为空');
    log.info(`[HaldenBridge] openConfigFile: ${path} → ${(await system.openPath(path)) || 'ok'}`);
  });
}

function required(value: unknown, missing: string): string {
  if (typeof value !== 'string' || value === '') throw new Refusal(missing);
  return value;
}
