import { resolve } from 'node:path';
import { isAway } from '@velmor/shared/away-folder';
import { fieldsOf } from '@velmor/shared/is-record';
import { firstText, trimmedText } from '../../core/base/json-texts.ts';
import { requestServer, type ServerAccess } from './server-request.ts';

export interface WorkspaceBasics {
  id: string;
  name: string;
  directory: string;
  /** Another file system was mounted there when the folder was registered. */
  isMountPoint?: boolean;
}

/** The ids and folders of the workspaces that the agent server knows. */
export class WorkspaceConnections {
  private readonly known = new Map<string, WorkspaceBasics>();

  /** Reads the list of a new server. Returns the id of the workspace that it was started on, which comes first. */
  async load(server: ServerAccess): Promise<string> {
    const listed = await listWorkspaces(server);
    if (listed.length > 0) this.known.clear();
    this.add(listed);
    return listed[0]?.id ?? '';
  }

  /** Only adds entries, so the ids that callers hold stay valid. */
  async refresh(server: ServerAccess): Promise<void> {
    this.add(await listWorkspaces(server));
  }

  findWorkspaceIdByPath(path: string): string | null {
    return [...this.known.values()].find(({ directory }) => directory === resolve(path))?.id ?? null;
  }

  getWorkspaceDirectory(id: string): string | undefined {
    return this.known.get(id)?.directory;
  }

  /** Whether a workspace's folder is missing or lacks its drive. Only the server remembers drives. */
  isAway(folder: string): boolean {
    const known = this.known.get(this.findWorkspaceIdByPath(folder) ?? '');
    return isAway(folder, known && known.isMountPoint === true);
  }

  list(): WorkspaceBasics[] {
    return [...this.known.values()].map((workspace) => ({ ...workspace }));
  }

  private add(listed: WorkspaceBasics[]): void {
    for (const workspace of listed) if (!this.known.has(workspace.id)) this.known.set(workspace.id, workspace);
  }
}

/** The workspaces that the server lists now; empty when it refuses. */
export async function listWorkspaces(server: ServerAccess): Promise<WorkspaceBasics[]> {
  const { ok, text } = await requestServer(server, '/workspaces');
  if (!ok) return [];
  const { items, workspaces } = fieldsOf(JSON.parse(text));
  const listed = items ?? workspaces;
  return (Array.isArray(listed) ? listed : []).map(fieldsOf).flatMap((item) => {
    const id = trimmedText(item.id);
    const directory = firstText(fieldsOf(item.zarn).directory, item.path);
    if (!id || !directory) return [];
    const isMountPoint = item.isMountPoint === true;
    return [{ id, name: trimmedText(item.name) || id, directory, ...(isMountPoint && { isMountPoint }) }];
  });
}
