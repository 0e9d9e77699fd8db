/*
 * Lists, creates, changes and deletes local workspaces for the task pages, and joins each record
 * with its description from the task history. Creating and forgetting go as POST requests to the
 * host "workspace", while a new name goes to the agent server and then to the stored state.
 * Lookups by id go through listed, so a workspace that is not local or has no path is refused as
 * unknown.
 */
import type { WorkTaskWorkspace } from '@velmor/shared/actions/work-task';
import type { ListedWorkspace } from '@velmor/shared/actions/workspace';
import { fieldsOf } from '@velmor/shared/is-record';
import { defaultWorkspaceFolder } from '../../agent-config/workspaces/default-workspace.ts';
import type { WorkspaceState } from '../../agent-config/workspaces/workspace-state.ts';
import { firstText, jsonOf } from '../../core/base/json-texts.ts';
import { Refusal } from '../../core/channel/action-results.ts';
import type { LocalAppInterface } from '../../core/channel/local-app-interface.ts';
import type { TaskHistory } from './task-history.ts';
import type { TaskServer } from './task-server.ts';

export interface TaskWorkspaceNeeds {
  workspaces: () => WorkspaceState;
  /** Its host "workspace" creates and forgets workspaces for all pages, with all checks. */
  localInterface: Pick<LocalAppInterface, 'handle'>;
  history: Pick<TaskHistory, 'descriptionOf' | 'describe'>;
  server: Pick<TaskServer, 'prepare' | 'renameWorkspace' | 'forgetWorkspace'>;
  home: string;
}

/** The user's workspaces as the task pages see them. */
export class TaskWorkspaces {
  constructor(private readonly needs: TaskWorkspaceNeeds) {}

  listed(): ListedWorkspace[] {
    return this.needs
      .workspaces()
      .listWorkspaces()
      .filter(({ workspaceType, path }) => workspaceType === 'local' && path);
  }

  require(id: string): ListedWorkspace {
    const workspace = this.listed().find((each) => each.id === id);
    if (!workspace) throw new Refusal('工作区不存在', 404);
    return workspace;
  }

  default(): ListedWorkspace {
    const { workspaces, home } = this.needs;
    // Without a workspace in the default folder the first listed one stands in. It is not marked
    // as default by that, because isDefault compares with the default folder's workspace alone.
    const workspace = workspaces().getDefaultLocalWorkspace(defaultWorkspaceFolder(home)) ?? this.listed()[0];
    if (!workspace) throw new Refusal('没有可用的工作区，请先新建工作区', 404);
    return workspace;
  }

  /** The default one first. */
  list(): WorkTaskWorkspace[] {
    // Number turns the flags into 1 and 0, so a default b against an ordinary a gives 1 and moves
    // b forward. The sort is stable, so the others keep their stored order.
    return this.listed()
      .map((workspace) => this.recordOf(workspace))
      .sort((a, b) => Number(b.isDefault) - Number(a.isDefault));
  }

  async create(path: string, name: string, description: string): Promise<WorkTaskWorkspace> {
    const { workspaces, history, server } = this.needs;
    const known = workspaces().getWorkspaceByPath(path);
    // Refused before the request is made, so that the existing workspace keeps its name and
    // description.
    if (known) throw new Refusal(`该目录已是工作区“${known.displayName || known.name}”`, 409);
    await this.ask('/create', { path, name });
    // ask returns nothing, so the new record, whose id the description needs, is looked up by its
    // path.
    const created = workspaces().getWorkspaceByPath(path);
    if (!created) throw new Error('创建工作区失败');
    history.describe(created.id, description);
    await server.prepare(created);
    return this.recordOf(created);
  }

  async update(id: string, name: string, description: string): Promise<WorkTaskWorkspace> {
    const { workspaces, history, server } = this.needs;
    const workspace = this.require(id);
    // Compares with the name that the pages show. If displayName is empty and name is "site",
    // sending "site" again causes no rename and no request.
    if (name !== (workspace.displayName || workspace.name)) {
      // The server comes first: if it fails, the stored name and the description stay as they
      // were.
      await server.renameWorkspace(workspace, name);
      workspaces().updateDisplayName(id, name);
    }
    history.describe(id, description);
    return this.recordOf(this.require(id));
  }

  async delete(id: string): Promise<void> {
    const { history, server } = this.needs;
    const workspace = this.require(id);
    if (this.isDefault(workspace)) throw new Refusal('默认工作区不能删除');
    // If this fails, the local record and the description stay, and the deletion can be repeated.
    await server.forgetWorkspace(workspace);
    await this.ask('/forget', { workspaceId: id });
    history.describe(id, '');
  }

  private async ask(path: string, content: object): Promise<void> {
    const request = {
      method: 'POST',
      host: 'workspace',
      path,
      query: new URLSearchParams(),
      body: JSON.stringify(content),
    };
    const { status, body } = await this.needs.localInterface.handle(request);
    if (status === 200) return;
    // A reply can carry a readable message beside a short code such as
    // cloud_sync_path_not_supported, so message is taken before error.
    const { message, error } = fieldsOf(jsonOf(String(body)));
    throw new Refusal(firstText(message, error), status);
  }

  private recordOf(workspace: ListedWorkspace): WorkTaskWorkspace {
    const { id, name, displayName, path } = workspace;
    const description = this.needs.history.descriptionOf(id);
    return { id, name: displayName || name, path, description, isDefault: this.isDefault(workspace) };
  }

  private isDefault({ id }: ListedWorkspace): boolean {
    const { workspaces, home } = this.needs;
    return workspaces().getDefaultLocalWorkspace(defaultWorkspaceFolder(home))?.id === id;
  }
}
