import { existsSync, mkdirSync, readFileSync, renameSync } from 'node:fs';
import { basename, resolve } from 'node:path';
import type { AgentWorkspace } from '@velmor/shared/agent-server/workspace';
import { isAway, isMountPoint } from '@velmor/shared/away-folder';
import * as z from 'zod';
import type { ServerSettings } from '../environment/server-settings.ts';
import { replaceFile } from '../files/replace-file.ts';
import { workspaceIdOf } from '../identifiers.ts';
import type { ServerLog } from '../log/server-log.ts';
import { folderMissing, Refusal } from '../refusal.ts';

const Entry = z.object({
  path: z.string(),
  name: z.string(),
  displayName: z.string().optional(),
  preset: z.string().optional(),
  /** Another file system was mounted there when the folder was registered. */
  isMountPoint: z.boolean().optional(),
});
const RegistryFile = z.object({ workspaces: z.array(Entry) });

const CHANGEABLE = ['name', 'preset', 'isMountPoint'] as const;

type Registered = AgentWorkspace & Pick<z.infer<typeof Entry>, 'isMountPoint'>;

/** The registered folders. Kept on disk: after most restarts the host does not register them again. */
export class WorkspaceRegistry {
  private workspaces: Registered[];

  /** `workspace` is registered and listed before the others, which makes it the active one for the host. */
  constructor(
    private readonly file: string,
    private readonly settings: Pick<ServerSettings, 'workspace' | 'defaultFolder'>,
    log: ServerLog,
  ) {
    const { workspace: first } = settings;
    const stored = readEntries(file, log).map(workspaceOf);
    const known = stored.find(({ path }) => path === first);
    this.workspaces = [known ?? newWorkspace(first), ...stored.filter((workspace) => workspace !== known)];
    if (!known) this.save(this.workspaces);
  }

  list(): readonly AgentWorkspace[] {
    return this.workspaces;
  }

  /** @throws Refusal `workspace_not_found` */
  get(id: string): Registered {
    const workspace = this.workspaces.find((candidate) => candidate.id === id);
    if (!workspace) throw new Refusal('workspace_not_found', 'The workspace is not registered');
    return workspace;
  }

  /**
   * Call it before something works in the folder. One on which its drive is not mounted is there, but empty, and what is
   * written into it would be in the way of the drive.
   * @throws Refusal `folder_missing`
   */
  requireFolder(id: string): void {
    const { path, isMountPoint: hadDrive = false } = this.get(id);
    if (path === this.settings.defaultFolder) mkdirSync(path, { recursive: true });
    if (isAway(path, hadDrive)) throw folderMissing(path);
  }

  /** A known folder keeps its place and takes the new name and preset. */
  register(folder: string, { name, preset }: { name?: string; preset?: string }): AgentWorkspace {
    const fresh = newWorkspace(resolve(folder));
    const before = this.workspaces.find(({ id }) => id === fresh.id) ?? fresh;
    const workspace = {
      ...before,
      name: name || before.name,
      preset: preset ?? before.preset,
      isMountPoint: isMountPoint(fresh.path) || (before.isMountPoint && isAway(fresh.path, true)) || undefined,
    };
    if (before === fresh) this.save([...this.workspaces, workspace]);
    else if (CHANGEABLE.some((field) => before[field] !== workspace[field])) this.replace(before, workspace);
    return workspace;
  }

  setDisplayName(id: string, displayName: string | undefined): void {
    const before = this.get(id);
    this.replace(before, { ...before, displayName });
  }

  /** The folder's files and sessions stay, and are there again when it is registered anew. */
  remove(id: string): void {
    const removed = this.get(id);
    this.save(this.workspaces.filter((workspace) => workspace !== removed));
  }

  private replace(before: AgentWorkspace, after: AgentWorkspace): void {
    this.save(this.workspaces.map((workspace) => (workspace === before ? after : workspace)));
  }

  private save(workspaces: AgentWorkspace[]): void {
    replaceFile(this.file, `${JSON.stringify(RegistryFile.parse({ workspaces }), null, 2)}\n`);
    this.workspaces = workspaces;
  }
}

function newWorkspace(path: string): Registered {
  return workspaceOf({ path, name: basename(path) || path });
}

function workspaceOf(entry: z.infer<typeof Entry>): Registered {
  const directory = entry.path;
  return { id: workspaceIdOf(directory), ...entry, directory, workspaceType: 'local', zarn: { directory } };
}

/** A damaged file must not keep the app from starting; it is put aside, not overwritten. */
function readEntries(file: string, log: ServerLog): z.infer<typeof Entry>[] {
  if (!existsSync(file)) return [];
  const text = readFileSync(file, 'utf8');
  try {
    return RegistryFile.parse(JSON.parse(text)).workspaces;
  } catch {
    renameSync(file, `${file}.damaged`);
    log.warn('workspaces', `The list of workspaces could not be read and was kept as ${file}.damaged`);
    return [];
  }
}
