/*
 * Answers the pages' requests to read the list of workspaces and to add, select, activate, rename
 * or forget one. A table maps method and path to a handler; the short handlers act on the
 * workspace state directly, while create and activate also bring in the configuration, and
 * activate the registration and the server. Missing ids and paths are answered with badRequest
 * before anything is changed. The host itself keeps one piece of state, the flag that admits one
 * activation at a time.
 */
import { statSync } from 'node:fs';
import { basename } from 'node:path';
import type { PresetRegistry } from '../../agent-config/presets/preset-registry.ts';
import { isPermissionMode } from '../../agent-config/workspaces/permission-mode.ts';
import { createProjectFolder, refuseFolder } from '../../agent-config/workspaces/project-folder.ts';
import { WorkspaceState } from '../../agent-config/workspaces/workspace-state.ts';
import { trimmedText } from '../../core/base/json-texts.ts';
import { badRequest, bodyOf, jsonHost, type LocalHandler, LocalReply } from '../../core/channel/local-app-interface.ts';
import { CLOUD_SYNC_NAMES, detectCloudSyncFolder, isRefused } from '../../core/local-files/cloud-sync-folder.ts';
import type { HaldenService } from '../service/halden-service.ts';
import type { WorkspaceConfiguration } from '../service/workspace-configuration.ts';
import type { WorkspaceRegistration } from './workspace-registration.ts';

type Body = Record<string, unknown>;

export interface WorkspaceHostNeeds {
  workspaces: () => WorkspaceState;
  service: Pick<HaldenService, 'getServiceInfo' | 'start'>;
  configuration: Pick<WorkspaceConfiguration, 'injectWorkspaceConfig' | 'effectivePermissionMode' | 'isLinked'>;
  registration: Pick<WorkspaceRegistration, 'registerWorkspaceWithService' | 'forget'>;
  presetRegistry: Pick<PresetRegistry, 'listAvailablePresets'>;
  home: string;
}

/** "app://workspace": the pages read and change the list of workspaces. */
export function workspaceHost(needs: WorkspaceHostNeeds): LocalHandler {
  const { workspaces, registration, presetRegistry, home } = needs;
  // Shared by all requests to this host. An activation waits for the server between choosing a
  // workspace and a possible return to the earlier one, so two at once could undo each other's
  // choice.
  let activating = false;

  return jsonHost({
    'GET /bootstrap': () => workspaces().bootstrap(),
    'GET /list-presets': () => ({
      presets: presetRegistry
        .listAvailablePresets()
        .map(({ preset, entry: { version, display, deprecated } }) => ({ preset, version, display, deprecated })),
    }),
    'POST /create-project-folder': (request) => createProjectFolder(home, trimmedText(bodyOf(request).name)),
    'POST /create': (request) => {
      try {
        // create is synchronous, so this try catches what it throws. If it became async, the
        // return would need an await, as in the activate route.
        return create(needs, bodyOf(request));
      } catch (error) {
        return refuseFolder(error);
      }
    },

    'POST /select': (request) => {
      const id = trimmedText(bodyOf(request).workspaceId);
      return id ? workspaces().setSelected(id) : badRequest('workspaceId is required');
    },
    'POST /activate': async (request) => {
      if (activating) return new LocalReply(409, { error: 'Another workspace activation is in progress' });
      activating = true;
      try {
        // The await holds the flag until the activation has settled. Returning the bare promise
        // would run the finally block at once and let a second activation in.
        return await activate(needs, bodyOf(request));
      } finally {
        activating = false;
      }
    },
    'POST /update-display-name': (request) => {
      const { workspaceId, displayName } = bodyOf(request);
      const id = trimmedText(workspaceId);
      if (!id) return badRequest('workspaceId is required');
      try {
        // A displayName that is not a string is passed on as null and not refused.
        return workspaces().updateDisplayName(id, typeof displayName === 'string' ? displayName : null);
      } catch (error) {
        return new LocalReply(404, { error: String(error) });
      }
    },
    'POST /forget': (request) => {
      const body = bodyOf(request);
      const path = trimmedText(body.path);
      // The id wins over the path. With a path alone the id is generated from it, so a page can
      // forget a folder without knowing its id.
      const id = trimmedText(body.workspaceId) || (path && WorkspaceState.generateId(path));
      if (!id) return badRequest('workspaceId or path is required');
      registration.forget(id);
      return workspaces().forget(id);
    },
  });
}

function create({ workspaces, configuration }: WorkspaceHostNeeds, body: Body): object {
  const path = trimmedText(body.path);
  if (!path) return badRequest('path is required');
  // With this option a missing path gives undefined. Other errors, such as a denied access, are
  // still thrown and reach refuseFolder in the route.
  const found = statSync(path, { throwIfNoEntry: false });
  if (!found) return badRequest('Folder does not exist');
  if (!found.isDirectory()) return badRequest('Path is not a directory');
  const cloudFolder = detectCloudSyncFolder(path);
  if (isRefused(cloudFolder)) {
    const message = `${CLOUD_SYNC_NAMES[cloudFolder.kind]} 同步盘目录不被支持，请选择本地目录`;
    return badRequest('cloud_sync_path_not_supported', { cloudFolder, message });
  }

  // Without a name the last part of the path is used: "/work/site" becomes "site".
  const name = trimmedText(body.name) || basename(path);
  const preset = trimmedText(body.preset);
  const wanted = trimmedText(body.permissionMode);
  // A missing or unknown mode counts as 'allow'. This is only the wish; effectivePermissionMode
  // settles what is stored.
  const chosenMode = isPermissionMode(wanted) ? wanted : 'allow';
  // A folder that was a project before, or that is shared with others, may have a stricter mode of its own.
  const mode = configuration.effectivePermissionMode({ path, permissionMode: chosenMode });
  // Has to be read before createWorkspace, since afterwards a new folder could not be told from
  // one that was listed already.
  const listed = workspaces().getWorkspaceByPath(path);
  const result = workspaces().createWorkspace(path, name, preset, mode);
  // A listed folder is judged by its stored mode, a new one by the chosen mode. If 'deny' is
  // stored and 'allow' is requested, 'deny' counts, and a failed write below is an error.
  const neededMode = listed?.permissionMode ?? chosenMode;
  // A failed write is accepted for 'allow' and for a linked folder. In the remaining cases a
  // record added by this call is removed again, while one that was listed before stays.
  if (configuration.injectWorkspaceConfig(path) || neededMode === 'allow' || configuration.isLinked(path))
    return result;
  // The folder's own configuration would stay in use, with all MCP servers and agents that it names.
  if (!listed) workspaces().forget(result.workspace.id);
  throw new Error(`无法写入工作区配置: ${path}`);
}

async function activate({ workspaces, service, configuration, registration }: WorkspaceHostNeeds, body: Body) {
  const workspaceId = trimmedText(body.workspaceId);
  const path = trimmedText(body.workspacePath);
  if (!workspaceId || !path) return badRequest('workspaceId and workspacePath are required');
  const state = workspaces();
  // Selected and active workspace move together, both here and on the way back after a failure.
  const choose = (id: string) => {
    state.setSelected(id);
    state.setRuntimeActive(id);
  };
  // Must be read before choose replaces it, because the catch block returns to it.
  const { selectedId: before } = state.bootstrap();
  choose(workspaceId);

  try {
    configuration.injectWorkspaceConfig(path);
    const running = service.getServiceInfo();
    const workspace = state.getWorkspace(workspaceId);
    // Skipped if no server runs yet or the id has no record; start then gets just the path.
    if (running && workspace) await registration.registerWorkspaceWithService(running, workspace);
    const { baseUrl, token, hostToken, workspaceUrl } = await service.start(path);
    return { ok: true, workspaceId, baseUrl, token, hostToken, workspaceUrl };
  } catch (error) {
    // The earlier workspace may have been forgotten during the wait, so it is chosen again only if
    // it still has a record.
    if (state.getWorkspace(before)) choose(before);
    return new LocalReply(500, { error: `Failed to activate workspace: ${error}` });
  }
}
