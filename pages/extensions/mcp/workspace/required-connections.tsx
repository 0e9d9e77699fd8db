/*
 * Shows each required server with its state in the workspace, and an install button for those that
 * are not loaded. A click runs `prepare` as a task under the server's slug: install, connect,
 * reload. The rows keep no state of their own; once the reloaded `items` contain the slug, the
 * button gives way to a status text.
 */
import type { RequiredTeamMcp } from '@velmor/shared/actions/agent-team';
import { useId } from 'react';
import type { McpServerInfo } from '../../../shell/agent-server/server-replies.ts';
import { cn } from '../../../shell/base/class-names.ts';
import { useTranslation } from '../../../shell/base/translation.ts';
import { Button } from '../../../shell/kit/button.tsx';
import { ExtensionList } from '../../list/extension-list-row.tsx';
import { dataOf, mcpClient } from '../../model/mcp/mcp-client.ts';
import { applyAndConnectMcp } from '../../model/mcp/mcp-connect.ts';
import { useEntryTasks } from '../entries/use-entry-tasks.ts';
import { useMcpWorkspace } from '../entries/use-mcp-workspace.ts';

interface RequiredConnectionsProps {
  required: RequiredTeamMcp[];
  /** The servers that the workspace has loaded. */
  items: McpServerInfo[];
  loading: boolean;
  reload(): Promise<unknown>;
  /** Opens the authorisation dialog for a global entry. */
  onAuthorize(name: string): void;
  onFailure(message: string): void;
}

/** The servers that an agent team lacked at its summon, each to be installed in exactly the version that it names. */
export function RequiredConnections({
  required,
  items,
  loading,
  reload,
  onAuthorize,
  onFailure,
}: RequiredConnectionsProps) {
  const { t } = useTranslation();
  const { client, workspaceId } = useMcpWorkspace();
  const preparing = useEntryTasks(onFailure);
  const heading = useId();

  // Without a client, `outcome` is null and only the installation takes place. Outcomes other than
  // the two handled below pass silently, and the reloaded status tells the user how it went.
  async function prepare({ slug, version }: RequiredTeamMcp): Promise<void> {
    try {
      const installed = await dataOf(mcpClient.installMarketMcp(slug, version));
      // Connecting is left until the user has authorised the server. The `finally` block still
      // runs after this return, so the new entry appears in the list behind the dialog.
      if (installed?.oauth) return onAuthorize(slug);
      // The project may have brought an entry of the same name, which this must not allow.
      const outcome = client && (await applyAndConnectMcp(client, workspaceId, slug, 'config.global'));
      if (outcome === 'needs-auth') onAuthorize(slug);
      else if (outcome === 'disabled') throw new Error(t('halden.mcp.entryDisabled'));
    } finally {
      // Awaited as part of the task, so that the install buttons stay disabled until the new list
      // has arrived.
      await reload();
    }
  }

  return (
    <section aria-labelledby={heading}>
      <h2 id={heading} className="font-semibold text-ui">
        {t('halden.agentTeams.requiredConnections')}
      </h2>
      <p className="mb-2.5 text-ink-3 text-row">{t('halden.agentTeams.connectionHint')}</p>
      <ExtensionList>
        {required.map((mcp) => {
          const item = items.find(({ name }) => name === mcp.slug);
          // A loaded server that is not connected gets the pending text and no button here,
          // because its own row in the server list offers the next step.
          const ready = item?.status === 'connected';
          // While the list loads, a missing item proves nothing, so installing is blocked. A
          // running task blocks the buttons of all slugs, but only its own button shows the
          // preparing text.
          return (
            <li key={mcp.slug} className="flex min-h-13 flex-wrap items-center justify-between gap-x-3 px-4 py-2">
              <span className="text-ui">{`${mcp.slug} · v${mcp.version}`}</span>
              {item ? (
                <span className={cn('text-row', ready ? 'text-ok' : 'text-warn')}>
                  {t(ready ? 'halden.agentTeams.connectionReady' : 'halden.agentTeams.connectionPending')}
                </span>
              ) : (
                <Button
                  size="small"
                  disabled={loading || preparing.anyRuns || !client}
                  onClick={() => preparing.start(mcp.slug, () => prepare(mcp))}
                >
                  {t(
                    preparing.runsFor(mcp.slug)
                      ? 'halden.agentTeams.preparing'
                      : 'halden.agentTeams.installExactConnection',
                  )}
                </Button>
              )}
            </li>
          );
        })}
      </ExtensionList>
    </section>
  );
}
