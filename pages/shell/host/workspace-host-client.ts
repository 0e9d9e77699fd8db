import type { ServiceConnectionInfo } from '@velmor/shared/actions/halden';
import type {
  ListedWorkspace,
  PermissionMode,
  PinnedSession,
  WorkspaceListResult,
  WorkspacePreset,
} from '@velmor/shared/actions/workspace';
import { fieldsOf } from '@velmor/shared/is-record';
import { callHost, SILENT } from './page-bridge.ts';

type PinSnapshot = Pick<PinnedSession, 'title' | 'timeUpdated'>;

const WORKSPACE_ID = /^ws_[a-zA-Z0-9]+$/;

export async function ensureHaldenStarted(workspacePath?: string): Promise<ServiceConnectionInfo | null> {
  const { code, data } = await callHost('halden:ensureStarted', { workspacePath });
  return code === 0 ? data : null;
}

/** Returns null if the host does not know the mode. The user has then seen the reason. */
export async function getPermissionMode(workspaceId: string): Promise<PermissionMode | null> {
  const { code, data } = await callHost('halden:getPermissionMode', { workspaceId });
  return code === 0 && data ? data.permissionMode : null;
}

export async function updatePermissionMode(workspaceId: string, mode: PermissionMode): Promise<boolean> {
  return (await callHost('halden:updatePermissionMode', { workspaceId, mode })).code === 0;
}

/**
 * Repairs the workspace's agent configuration. Returns whether the host has repaired something.
 * @param asked The user waits for the result. Otherwise a question that was refused before is not repeated.
 */
export async function diagnoseWorkspace(workspacePath: string, asked: boolean): Promise<boolean> {
  const { data } = await callHost('halden:diagnoseWorkspace', { workspacePath, asked }, SILENT);
  return data?.wasFixed === true;
}

/** Shows no toast, because the sidebar has its own message for too many pins. */
export async function pinSession(workspaceId: string, sessionId: string, { title, timeUpdated }: PinSnapshot) {
  const params = { workspaceId, sessionId, title, timeUpdated };
  const { code, msg, data } = await callHost('halden:pinSession', params, SILENT);
  return { ok: code === 0, code, msg, workspaces: data?.workspaces };
}

export async function unpinSession(workspaceId: string, sessionId: string) {
  const { code, msg, data } = await callHost('halden:unpinSession', { workspaceId, sessionId }, SILENT);
  return { ok: code === 0, msg, workspaces: data?.workspaces };
}

export async function patchPinnedSnapshot(
  workspaceId: string,
  sessionId: string,
  { title, timeUpdated }: Partial<PinSnapshot>,
): Promise<void> {
  await callHost('halden:patchPinnedSnapshot', { workspaceId, sessionId, title, timeUpdated }, SILENT);
}

export async function fetchWorkspaceBootstrap(): Promise<WorkspaceListResult> {
  const response = await fetch('app://workspace/bootstrap');
  if (!response.ok) throw new Error(`bootstrap failed: ${response.status}`);
  return response.json();
}

/** A failure has the host's answer as its `cause`. */
export async function createWorkspaceEntry(
  path: string,
  name: string,
  preset: WorkspacePreset = 'default',
  permissionMode?: PermissionMode,
): Promise<WorkspaceListResult & { workspace: ListedWorkspace }> {
  const response = await post('create', { path, name, preset, permissionMode });
  if (response.ok) return response.json();
  const refusal: unknown = await response
    .clone()
    .json()
    .catch(() => null);
  throw new Error(`create failed: ${response.status} ${await textOf(response)}`, { cause: refusal });
}

/** Gives the new folder's path. Fails with the host's word for the reason: "invalid_name", "already_exists". */
export async function createProjectFolder(name: string): Promise<string> {
  const response = await post('create-project-folder', { name });
  if (response.ok) return (await response.json()).folder;
  const { error } = fieldsOf(await response.json().catch(() => null));
  throw new Error(typeof error === 'string' && error !== '' ? error : `create failed: ${response.status}`);
}

export async function selectWorkspace(workspaceId: string): Promise<WorkspaceListResult> {
  const response = await post('select', { workspaceId });
  if (!response.ok) throw new Error(`select failed: ${response.status}`);
  return response.json();
}

export async function renameWorkspaceEntry(
  workspaceId: string,
  displayName: string | null,
): Promise<WorkspaceListResult> {
  const response = await post('update-display-name', { workspaceId, displayName });
  if (!response.ok) throw new Error(`update-display-name failed: ${response.status} ${await textOf(response)}`);
  return response.json();
}

/** Takes a workspace off the list, by its id or by its folder. The folder itself stays. */
export async function forgetWorkspace(target: string): Promise<WorkspaceListResult> {
  const response = await post('forget', WORKSPACE_ID.test(target) ? { workspaceId: target } : { path: target });
  if (!response.ok) throw new Error(`forget failed: ${response.status}`);
  return response.json();
}

function post(route: string, body: object): Promise<Response> {
  return fetch(`app://workspace/${route}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
  });
}

const textOf = (response: Response) => response.text().catch(() => '');
