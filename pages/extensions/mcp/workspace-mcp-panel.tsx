/*
 * Draws the panel from a single state object. `useWorkspaceMcps` is called once at the top, and
 * the list and the dialogs receive its result as `panel`. Rows and sections do not render dialogs
 * themselves: they put a value into the shared `dialog` slot, and `OpenDialog` turns it into at
 * most one dialog. The dialogs hand their results back to functions of `panel`, which connect the
 * server and refresh the list.
 */
import { Boxes, CircleX } from 'lucide-react';
import { useState } from 'react';
import type { McpServerInfo } from '../../shell/agent-server/server-replies.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { CenteredSpinner } from '../../shell/kit/centered-spinner.tsx';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import { PageShell } from '../../shell/kit/page-shell.tsx';
import { formOfEntry } from '../model/mcp/mcp-config-form.ts';
import { originOf } from '../model/mcp/mcp-entry-rules.ts';
import { requiredTeamMcpRegistry } from '../model/mcp/required-team-mcps.ts';
import { McpAuthDialog } from './dialogs/mcp-auth-dialog.tsx';
import { McpCredentialsDialog } from './dialogs/mcp-credentials-dialog.tsx';
import { McpEntryDialog } from './dialogs/mcp-entry-dialog.tsx';
import { ErrorLine, FoldedList } from './entries/entry-list.tsx';
import { PendingList } from './entries/pending-list.tsx';
import { useMcpWorkspace } from './entries/use-mcp-workspace.ts';
import { RequiredConnections } from './workspace/required-connections.tsx';
import { useWorkspaceMcps } from './workspace/use-workspace-mcps.ts';
import { WorkspaceMcpRow } from './workspace/workspace-mcp-row.tsx';

/**
 * Derived from the hook's return type, so that a change to what the hook returns reaches both
 * inner components.
 */
type Panel = { panel: ReturnType<typeof useWorkspaceMcps> };

const FOLDED_ROWS = 5;

/** The MCP tab of the settings: the servers that the selected workspace has loaded, its own and the global ones. */
export function WorkspaceMcpPanel() {
  const { t } = useTranslation();
  const { workspaceId, workspacePath } = useMcpWorkspace();
  const panel = useWorkspaceMcps();
  const { items, pending, setDialog } = panel;
  // A plain lookup in each render. A workspace without an entry gives an empty list, which leaves
  // the whole section out.
  const required = requiredTeamMcpRegistry.get(workspaceId) ?? [];

  // The target built here for a required server has no `scope`, and `connectAuthorized` reads a
  // missing scope as the global configuration.
  return (
    <PageShell description={t('halden.extensions.mcpToolsDesc')}>
      <div className="flex flex-col gap-5">
        {required.length > 0 && (
          <RequiredConnections
            required={required}
            items={items}
            loading={panel.loading}
            reload={panel.reload}
            onAuthorize={(name) => setDialog({ kind: 'auth', target: { name, workspacePath } })}
            onFailure={panel.showError}
          />
        )}
        {pending.items.length > 0 && (
          <section>
            <h2 className="mb-2.5 font-semibold text-ui">{`${t('halden.mcp.pending')} (${pending.items.length})`}</h2>
            <PendingList
              pending={pending}
              onEdit={({ name, config }) => setDialog({ kind: 'entry', form: formOfEntry(name, config) })}
            />
          </section>
        )}
        {items.length > 0 && <ErrorLine text={panel.error} />}
        <ServerList panel={panel} />
      </div>
      <OpenDialog panel={panel} />
    </PageShell>
  );
}

/**
 * The load error has one place at a time: with rows it is the line above this list, without rows
 * it is the failed empty state with its retry button.
 */
function ServerList({ panel }: Panel) {
  const { t } = useTranslation();
  const [showAll, setShowAll] = useState(false);
  const { names, error, setDialog, targetOf } = panel;
  // Folded in, the list must not hide what waits for the user.
  const items = panel.items.toSorted((a, b) => Number(awaitsConsent(b)) - Number(awaitsConsent(a)));

  // The row count is tested before `loading`, so a reload does not replace rows that are already
  // there with a spinner.
  if (items.length === 0) {
    if (panel.loading) return <CenteredSpinner />;
    if (!error) return <EmptyState icon={Boxes} title={t('halden.mcp.noLocalTools')} />;
    return (
      <EmptyState failed icon={CircleX} title={t('halden.employeePlatform.loadFailed')} description={error}>
        <Button onClick={() => void panel.reload()}>{t('common.retry')}</Button>
      </EmptyState>
    );
  }
  return (
    <FoldedList limit={FOLDED_ROWS} showAll={showAll} onShowAll={setShowAll}>
      {items.map((item) => (
        <WorkspaceMcpRow
          key={item.name}
          item={item}
          origin={originOf(item, names)}
          reconnecting={panel.reconnecting}
          removing={panel.removing}
          onCredentials={() => setDialog({ kind: 'credentials', target: targetOf(item), shown: item.config })}
          onAuthorize={() => setDialog({ kind: 'auth', target: targetOf(item), shown: item.config })}
          onReconnect={() => panel.reconnect(item)}
          onRemove={() => panel.remove(item.name)}
        />
      ))}
    </FoldedList>
  );
}

/**
 * Serves as a sort key: true counts as 1, and `b - a` puts the ones first. The sort is stable, so
 * a, b, c with only b waiting becomes b, a, c.
 */
function awaitsConsent({ statusCode }: McpServerInfo): boolean {
  return statusCode === 'needs_consent';
}

function OpenDialog({ panel }: Panel) {
  const { dialog } = panel;
  const close = () => panel.setDialog(null);
  /** The agent server may have restarted without a credential, which no list shows yet. */
  function closeAndReload(): void {
    // Closing comes first and the reload is not awaited, so the dialog goes away at once even if
    // the server answers slowly.
    close();
    void panel.reload();
  }

  if (!dialog) return null;
  if (dialog.kind === 'entry')
    return <McpEntryDialog initial={dialog.form} onSave={panel.saveRepaired} onClose={close} />;
  // The early return above leaves only the two kinds that carry `target` and `shown`.
  const { kind, target, shown } = dialog;
  // The key gives the authorisation dialog fresh state when its target changes to another server
  // while it is open.
  return kind === 'auth' ? (
    <McpAuthDialog
      key={target.name}
      target={target}
      onSuccess={() => panel.connectAuthorized(target, shown)}
      onClose={closeAndReload}
    />
  ) : (
    <McpCredentialsDialog
      target={target}
      onConnected={() => panel.connectWithCredentials(target, shown)}
      onClose={closeAndReload}
    />
  );
}
