import { fieldsOf } from '@velmor/shared/is-record';
import type { AgentServerClient } from '../../shell/agent-server/agent-server-client.ts';
import { i18n, type MessageKey } from '../../shell/base/translation.ts';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { createProjectFolder, createWorkspaceEntry } from '../../shell/host/workspace-host-client.ts';

/** The host's messages for a folder that cannot become a workspace. */
const FOLDER_REFUSALS = new Map<unknown, MessageKey>([
  ['Folder does not exist', 'halden.createProject.folderMissing'],
  ['Path is not a directory', 'halden.createProject.folderMissing'],
  ['folder_not_writable', 'halden.createProject.folderNotWritable'],
  ['agent_folder_is_file', 'halden.createProject.agentFolderIsFile'],
]);

/**
 * Creates a workspace for a folder, or for a new folder with the project's name, and resolves to its id. Without a
 * client only the host is informed, and it tells the agent server at its next start. The message of a failure is for
 * `CreateProjectDialog`.
 */
export async function createProject(
  client: Pick<AgentServerClient, 'createLocalWorkspace'> | null,
  name: string,
  chosenFolder: string | null,
): Promise<string> {
  try {
    const folder = chosenFolder ?? (await createProjectFolder(name));
    // Ask the host first: a folder that it refuses must not stay on the agent server's list without a configuration.
    const { workspace } = await createWorkspaceEntry(folder, name, 'default');
    // A folder that is a project already keeps its name there, and the agent server would take the new one until the next
    // start.
    await client?.createLocalWorkspace({ folderPath: folder, name: workspace.name, preset: 'default' });
    dispatchWindowEvent('halden:projectCreated', workspace.id);
    return workspace.id;
  } catch (error) {
    throw error instanceof Error ? new Error(reasonOf(error), { cause: error }) : error;
  }
}

function reasonOf(failure: Error): string {
  const { error = failure.message, message = error } = fieldsOf(failure.cause);
  const known = FOLDER_REFUSALS.get(error);
  return known ? i18n.t(known) : String(message);
}
