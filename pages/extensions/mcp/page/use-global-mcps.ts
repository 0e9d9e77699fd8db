import type { McpServerListing, StoredMcpEntry } from '@velmor/shared/actions/mcp';
import type { HubMcpItem } from '@velmor/shared/hub';
import { isFeishuCliEntry } from '@velmor/shared/mcp-entry';
import { useState } from 'react';
import { useTranslation } from '../../../shell/base/translation.ts';
import { diagnoseWorkspace } from '../../../shell/host/workspace-host-client.ts';
import { toast } from '../../../shell/kit/toast.ts';
import { useHaldenStore } from '../../../shell/state/halden-context.ts';
import { dataOf, mcpClient } from '../../model/mcp/mcp-client.ts';
import { EMPTY_MCP_FORM, type McpForm } from '../../model/mcp/mcp-config-form.ts';
import { applyAndConnectMcp } from '../../model/mcp/mcp-connect.ts';
import { requiredTeamMcpRegistry } from '../../model/mcp/required-team-mcps.ts';
import { showSavedToast } from '../dialogs/saved-toast.ts';
import { useEntryTasks } from '../entries/use-entry-tasks.ts';
import { useMcpWorkspace } from '../entries/use-mcp-workspace.ts';
import { usePendingEntries } from '../entries/use-pending-entries.ts';
import { useReloadable } from '../entries/use-reloadable.ts';
import { useLoadedMcps } from '../workspace/use-loaded-mcps.ts';

type OpenDialog =
  /** `heldBack`: the form repairs a pending entry. */
  | { kind: 'entry'; form: McpForm; heldBack?: boolean }
  | { kind: 'auth' | 'credentials' | 'feishu'; name: string }
  | { kind: 'install'; item: HubMcpItem }
  | { kind: 'detail'; entry: McpServerListing };

const ENTER_AGAIN_SECONDS = 6;

export type GlobalMcps = ReturnType<typeof useGlobalMcps>;

const listInstalled = async () => (await dataOf(mcpClient.listGlobalMcp())) ?? [];

/**
 * What the MCP tab of the extensions page shows and does. Every change goes to the host first; then the selected
 * workspace is brought up to date, when there is one.
 * @param onAdded Brings a new entry into view.
 */
export function useGlobalMcps(onAdded: () => void) {
  const { t } = useTranslation();
  const halden = useHaldenStore();
  const { client, workspaceId, workspacePath } = useMcpWorkspace();
  const required = requiredTeamMcpRegistry.get(workspaceId) ?? [];
  const installed = useReloadable<McpServerListing[]>(listInstalled, []);
  const loaded = useLoadedMcps(required.length > 0);
  const pending = usePendingEntries(workspacePath, 'global');
  const [dialog, setDialog] = useState<OpenDialog | null>(null);
  /** By the entry's name. One may hold the address of a sign-in, so it stays until the next attempt. */
  const [failures, setFailures] = useState<Readonly<Record<string, string>>>({});
  const noteFailure = (message: string, name: string) => setFailures((known) => ({ ...known, [name]: message }));
  const connecting = useEntryTasks(noteFailure);
  const removing = useEntryTasks();
  const installing = useEntryTasks();
  const unbinding = useEntryTasks();

  async function reload(): Promise<void> {
    await Promise.all([installed.reload(), loaded.reload()]);
  }

  /** The list cannot be read when the configuration is broken, so this offers its repair first. */
  async function repairAndReload(): Promise<void> {
    if (workspacePath) await diagnoseWorkspace(workspacePath, true);
    await reload();
  }

  async function apply(name: string) {
    noteFailure('', name);
    return client && applyAndConnectMcp(client, workspaceId, name, 'config.global').finally(() => void reload());
  }

  /** After a slow connection the user may be typing in another dialog. The row still says what is missing. */
  function offerAuthorization(name: string): void {
    noteFailure(t('halden.mcp.needsOwnKey'), name);
    setDialog((open) => open ?? { kind: 'auth', name });
  }

  async function syncOrWarn(warning: string): Promise<void> {
    await client?.syncEngineConfig(workspaceId).then(loaded.reload, () => toast.warning(warning));
  }

  async function save(name: string, config: StoredMcpEntry): Promise<void> {
    const { form, heldBack = false } = dialog?.kind === 'entry' ? dialog : { form: EMPTY_MCP_FORM };
    const edited = form.name !== '';
    // The list of the page may be old.
    const present = (await listInstalled()).map((entry) => entry.name);
    if (!edited && present.includes(name)) throw new Error(t('halden.mcp.nameTaken'));
    if (heldBack && !(await pending.mayRestore(name, present))) return;
    await dataOf(mcpClient.installGlobalMcp({ name, config }), t('halden.mcp.addFailed'));
    const isCli = isFeishuCliEntry(name, config);
    setDialog(isCli ? { kind: 'feishu', name } : null);
    if (!installed.data.some((entry) => entry.name === name)) onAdded();
    void reload();
    // An entry that was added under the name of a pending one is another one.
    if (heldBack) await pending.dropRepaired(name);
    if (isCli) return;
    const applySaved = async () => {
      if ((await apply(name)) === 'needs-auth') offerAuthorization(name);
      else if (await lacksCredentials(name)) {
        toast.warning(t('halden.mcp.credentials.enterAgain'), ENTER_AGAIN_SECONDS);
        setDialog((open) => open ?? { kind: 'credentials', name });
      } else showSavedToast(t(edited ? 'halden.mcp.mcpUpdated' : 'halden.mcp.mcpAdded'));
    };
    // The row shows the progress, since a server's first start can take a minute.
    if (connecting.runsFor(name)) await applySaved();
    else connecting.start(name, applySaved);
  }

  /**
   * The host hands typed credentials only to the server that they were typed for, so an edited command or address needs
   * them again. A running agent server keeps the old ones until it restarts.
   */
  async function lacksCredentials(name: string): Promise<boolean> {
    const { data } = await mcpClient.listMcpInputs({ name, workspacePath });
    return data?.some(({ managed, configured }) => managed && !configured) ?? false;
  }

  async function connect(name: string): Promise<void> {
    const outcome = await apply(name);
    if (outcome === 'needs-auth') offerAuthorization(name);
    else toast.success(t(outcome === 'disabled' ? 'halden.mcp.entryDisabled' : 'halden.mcp.connected'));
  }

  async function uninstall(name: string): Promise<void> {
    const answer = await dataOf(mcpClient.removeGlobalMcp({ name }), t('halden.mcp.uninstallFailed'));
    connecting.forget(name);
    await reload();
    toast.success(t('halden.mcp.uninstalled'));
    if (answer) toast.warning(t('halden.mcp.feishu.loginLeft', { reason: answer.loginLeft }));
    await syncOrWarn(t('halden.mcp.uninstalledNotSynced'));
  }

  async function unbind({ name, cli }: McpServerListing): Promise<void> {
    const { code, data, msg } = await (cli
      ? mcpClient.disconnectMcpCli(name)
      : mcpClient.revokeMcpAuth(name, workspacePath));
    // Also after a failure: the Feishu entry is switched off before its logout is tried.
    await reload();
    if (code !== 0) throw new Error(msg || t('halden.mcp.revokeFailed'));
    setDialog((open) => (open?.kind === 'detail' && open.entry.name === name ? null : open));
    toast.success(t(data?.revoked ? 'halden.mcp.revoked' : 'halden.mcp.nothingToRevoke'));
    if (data && 'restartRequired' in data) toast.warning(msg);
    if (!cli) await disconnectEverywhere(name);
  }

  /** An open connection would continue to use its old token. */
  async function disconnectEverywhere(name: string): Promise<void> {
    const { client: server, workspaces } = halden.getState();
    const local = workspaces.filter(({ workspaceType }) => workspaceType !== 'remote');
    const outcomes = await Promise.allSettled(local.map(({ id }) => server?.disconnectMcp(id, name)));
    if (outcomes.some(({ status }) => status === 'rejected')) toast.warning(t('halden.mcp.revokedNotSynced'));
  }

  async function install({ slug, name, latestVersion = '' }: HubMcpItem): Promise<void> {
    const answer = await dataOf(mcpClient.installMarketMcp(slug, latestVersion), t('halden.mcp.market.installFailed'));
    setDialog(null);
    onAdded();
    await reload();
    toast.success(t('halden.mcp.installSuccess', { name }));
    if (answer?.cli) setDialog({ kind: 'feishu', name: slug });
    else if (answer?.oauth && workspacePath) setDialog({ kind: 'auth', name: slug });
    else await syncOrWarn(t('halden.mcp.market.installedNotSynced'));
  }

  /** The last step of a dialog, which shows what this throws. */
  async function connectWithCredentials(name: string): Promise<void> {
    if (!client) throw new Error(t('halden.mcp.startWorkspaceFirst'));
    const outcome = await apply(name);
    // The credentials may be those of the client that asks for the authorisation.
    if (outcome === 'needs-auth') setDialog({ kind: 'auth', name });
    else if (outcome !== 'connected') throw new Error(t('halden.mcp.credentialsNotReadyCheck'));
  }

  async function connectAuthorized(name: string): Promise<void> {
    if (!client) throw new Error(t('halden.mcp.authSavedStartWorkspace'));
    if ((await apply(name)) !== 'connected') throw new Error(t('halden.mcp.authSavedCheckService'));
  }

  return {
    installed,
    pending,
    required,
    loaded,
    reload,
    repairAndReload,
    dialog,
    setDialog,
    connecting,
    failures,
    removing,
    installing,
    save,
    connect: (name: string) => connecting.start(name, () => connect(name)),
    uninstall: (name: string) => removing.start(name, () => uninstall(name)),
    unbind: (entry: McpServerListing) => unbinding.start(entry.name, () => unbind(entry)),
    install: (item: HubMcpItem) => installing.start(item.slug, () => install(item)),
    connectWithCredentials,
    connectAuthorized,
  };
}
