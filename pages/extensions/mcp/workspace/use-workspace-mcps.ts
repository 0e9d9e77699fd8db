/*
 * Holds the panel's state and carries out its actions on servers. Reconnecting and removing run as
 * tasks under the server's name; the functions for the dialogs are plain async functions whose
 * errors go back to the caller. The connecting actions share `applyAndConnectMcp` and decide by
 * its outcome whether to reload, to ask for authorisation or to throw.
 */
import type { McpInputTarget, StoredMcpEntry } from '@velmor/shared/actions/mcp';
import { useState } from 'react';
import type { McpServerInfo } from '../../../shell/agent-server/server-replies.ts';
import { useTranslation } from '../../../shell/base/translation.ts';
import { toast } from '../../../shell/kit/toast.ts';
import { dataOf, mcpClient } from '../../model/mcp/mcp-client.ts';
import type { McpForm } from '../../model/mcp/mcp-config-form.ts';
import { applyAndConnectMcp } from '../../model/mcp/mcp-connect.ts';
import { originOf } from '../../model/mcp/mcp-entry-rules.ts';
import { showSavedToast } from '../dialogs/saved-toast.ts';
import { useEntryTasks } from '../entries/use-entry-tasks.ts';
import { useMcpWorkspace } from '../entries/use-mcp-workspace.ts';
import { usePendingEntries } from '../entries/use-pending-entries.ts';
import { useLoadedMcps } from './use-loaded-mcps.ts';

type Shown = McpServerInfo['config'];
type OpenDialog =
  | { kind: 'entry'; form: McpForm }
  | { kind: 'auth' | 'credentials'; target: McpInputTarget /** The entry as its row shows it. */; shown?: Shown };

/** The state and the actions of the workspace's MCP panel. */
export function useWorkspaceMcps() {
  const { t } = useTranslation();
  const { client, workspaceId, workspacePath } = useMcpWorkspace();
  const loaded = useLoadedMcps();
  const pending = usePendingEntries(workspacePath, 'workspace');
  const [dialog, setDialog] = useState<OpenDialog | null>(null);
  const [actionError, setActionError] = useState('');
  const reconnecting = useEntryTasks(setActionError);
  const removing = useEntryTasks((message) => toast.error(message || t('halden.mcp.deleteFailed')));

  // Clears the last action's error first, so that it does not stay above a list that is newer than
  // the failure.
  function reload(): Promise<void> {
    setActionError('');
    return loaded.reload();
  }

  // The scope is set only for an entry that is not inherited. The connect functions below turn it
  // into the source: 'workspace' gives 'config.project', undefined gives 'config.global'.
  function targetOf(item: McpServerInfo): McpInputTarget {
    return { name: item.name, workspacePath, scope: originOf(item, loaded.names).inherited ? undefined : 'workspace' };
  }

  /** After a slow connection the user may be typing in another dialog. The row still offers the authorisation. */
  function offerAuthorization(target: McpInputTarget, shown?: Shown): void {
    // The updater form reads the dialog that is open now, not the one that was open when the
    // connection began.
    setDialog((open) => open ?? { kind: 'auth', target, shown });
  }

  // `reload` clears the error line before a rejection travels on to the task runner, so the
  // message of this attempt is the one that remains.
  async function reconnect(item: McpServerInfo): Promise<void> {
    if (!client) return;
    // Also after a failure: the attempt has changed the entry's state.
    const outcome = await applyAndConnectMcp(client, workspaceId, item.name, undefined, item.config).finally(
      () => void reload(),
    );
    if (outcome === 'needs-auth') offerAuthorization(targetOf(item), item.config);
  }

  async function remove(name: string): Promise<void> {
    try {
      const answer = await dataOf(mcpClient.removeWorkspaceMcp(workspacePath, name));
      // An answer without `removed` means that nothing was deleted, so it is treated as a failure
      // and not as success.
      if (!answer?.removed) throw new Error(t('halden.mcp.workspaceMcpMissing'));
      reconnecting.forget(name);
      await client?.syncEngineConfig(workspaceId);
    } finally {
      // Also after an error: the entry may already be gone from the file when the sync fails.
      await reload();
    }
    toast.success(t('halden.mcp.workspaceMcpDeleted'));
  }

  async function saveRepaired(name: string, config: StoredMcpEntry): Promise<void> {
    // Read anew instead of taken from `loaded.names`, since the file may have changed after the
    // last load.
    const names = await dataOf(mcpClient.listMcpConfigNames(workspacePath));
    if (!(await pending.mayRestore(name, names?.workspace ?? []))) return;
    // Stored before the dialog closes and the pending entry is dropped. If storing fails, both are
    // still there and the input is not lost.
    await dataOf(mcpClient.installWorkspaceMcp({ workspacePath, name, config }), t('halden.mcp.addFailed'));
    setDialog(null);
    await pending.dropRepaired(name);
    const outcome = client && (await applyAndConnectMcp(client, workspaceId, name).finally(() => void reload()));
    // Works only because the dialog was closed above: `offerAuthorization` gives way to any dialog
    // that is open.
    if (outcome === 'needs-auth') offerAuthorization({ name, workspacePath, scope: 'workspace' });
    else showSavedToast(t('halden.mcp.mcpUpdated'));
  }

  // Sets the authorisation dialog directly, because the credentials dialog is still open and
  // `offerAuthorization` would yield to it.
  async function connectWithCredentials(target: McpInputTarget, shown?: Shown): Promise<void> {
    const { name, scope } = target;
    if (!client) throw new Error(t('halden.mcp.startWorkspaceFirst'));
    const outcome = await applyAndConnectMcp(
      client,
      workspaceId,
      name,
      scope ? 'config.project' : 'config.global',
      shown,
    );
    // The credentials may be those of the client that asks for the authorisation.
    if (outcome === 'needs-auth') setDialog({ kind: 'auth', target, shown });
    else if (outcome !== 'connected') throw new Error(t('halden.mcp.credentialsNotReady'));
    await reload();
  }

  async function connectAuthorized({ name, scope }: McpInputTarget, shown?: Shown): Promise<void> {
    if (!client) throw new Error(t('halden.mcp.authSavedStartWorkspace'));
    const source = scope ? 'config.project' : 'config.global';
    const outcome = await applyAndConnectMcp(client, workspaceId, name, source, shown);
    // Here 'needs-auth' is a failure as well; the user has just authorised, and asking again could
    // go round in circles.
    if (outcome !== 'connected') throw new Error(t('halden.mcp.authSavedCheckService'));
    await reload();
  }

  // `loaded` is spread first, so that `error` and `reload` below replace its own versions.
  return {
    ...loaded,
    error: actionError || loaded.error,
    reload,
    showError: setActionError,
    pending,
    dialog,
    setDialog,
    targetOf,
    reconnecting,
    removing,
    reconnect: (item: McpServerInfo) => reconnecting.start(item.name, () => reconnect(item)),
    remove: (name: string) => removing.start(name, () => remove(name)),
    saveRepaired,
    connectWithCredentials,
    connectAuthorized,
  };
}
