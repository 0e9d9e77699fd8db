import { existsSync, readFileSync, renameSync } from 'node:fs';
import { basename, resolve } from 'node:path';
import type { AgentWorkspace } from '@velmor/shared/agent-server/workspace';
import * as z from 'zod';
import { replaceFile } from '../files/replace-file.ts';
import { workspaceIdOf } from '../identifiers.ts';
import type { ServerLog } from '../log/server-log.ts';
import { Refusal } from '../refusal.ts';

const Entry = z.object({
  path: z.string(),
  name: z.string(),
  displayName: z.string().optional(),
  preset: z.string().optional(),
});
const RegistryFile = z.object({ workspaces: z.array(Entry) });

/** The registered folders. Kept on disk: after most restarts the host does not register them again. */
export class WorkspaceRegistry {
  private workspaces: AgentWorkspace[];

  /** `first` is registered and listed before the others, which makes it the active one for the host. */
  constructor(
    private readonly file: string,
    first: string,
    log: ServerLog,
  ) {
    const stored = readEntries(file, log).map(workspaceOf);
    const known = stored.find(({ path }) => path === first);
    this.workspaces = [known ?? newWorkspace(first), ...stored.filter((workspace) => workspace !== known)];
    if (!known) this.save(this.workspaces);
  }

  list(): readonly AgentWorkspace[] {
    return this.workspaces;
  }

  /** @throws Refusal `workspace_not_found` */
  get(id: string): AgentWorkspace {
    const workspace = this.workspaces.find((candidate) => candidate.id === id);
    if (!workspace) throw new Refusal('workspace_not_found', 'The workspace is not registered');
    return workspace;
  }

  /** A known folder keeps its place and takes the new name and preset. */
  register(folder: string, { name, preset }: { name?: string; preset?: string }): AgentWorkspace {
    const fresh = newWorkspace(resolve(folder));
    const before = this.workspaces.find(({ id }) => id === fresh.id) ?? fresh;
    const workspace = { ...before, name: name || before.name, preset: preset ?? before.preset };
    if (before === fresh) this.save([...this.workspaces, workspace]);
    else if (before.name !== workspace.name || before.preset !== workspace.preset) this.replace(before, workspace);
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

function newWorkspace(path: string): AgentWorkspace {
  return workspaceOf({ path, name: basename(path) || path });
}

function workspaceOf(entry: z.infer<typeof Entry>): AgentWorkspace {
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
