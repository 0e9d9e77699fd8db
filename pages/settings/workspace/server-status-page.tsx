/*
 * Shows what the agent server says about itself and about its capabilities. The two come from
 * separate queries that load, fail and refresh on their own, and `content` decides from both which
 * view to show. Status is the leading one: without it an error takes over the page, while missing
 * capabilities merely leave out their section.
 */
import { CircleX, RefreshCw } from 'lucide-react';
import type { ReactNode } from 'react';
import type { ServerCapabilities, ServerStatus } from '../../shell/agent-server/server-replies.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Badge } from '../../shell/kit/badge.tsx';
import { Button } from '../../shell/kit/button.tsx';
import { CenteredSpinner } from '../../shell/kit/centered-spinner.tsx';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import { PageShell } from '../../shell/kit/page-shell.tsx';
import { SettingsCard } from '../frame/settings-card.tsx';
import { formatUptime } from '../model/display-texts.ts';
import { useClientQuery } from './use-client-query.ts';

/**
 * Pairs of shown name and reply field, in display order. `as const` keeps the fields as literal
 * types, which lets `capabilities[key]` be checked by the compiler.
 */
const CAPABILITIES = [
  ['Skills', 'skills'],
  ['Plugins', 'plugins'],
  ['MCP', 'mcp'],
  ['Commands', 'commands'],
  ['Config', 'config'],
] as const;

/** The status that the agent server reports. */
export function ServerStatusPage() {
  const { t } = useTranslation();
  const status = useClientQuery((client) => client.status());
  const capabilities = useClientQuery((client) => client.capabilities());
  // When both queries fail, the status error is the one shown.
  const error = status.error ?? capabilities.error;

  // With no client or no selected workspace the queries stay idle, with neither data nor error,
  // and the page body is empty.
  function content() {
    // The spinner is for the time when there is nothing to show. A refresh keeps the earlier data
    // in place while it runs, so the sections do not flicker.
    if ((status.loading || capabilities.loading) && !status.data && !capabilities.data) return <CenteredSpinner />;
    // A failed refresh drops that query's earlier data, so a status shown before gives way to the
    // error. If only the capabilities fail, the status section stays and their error is not
    // displayed.
    if (error !== null && !status.data) {
      return <EmptyState failed icon={CircleX} title={t('halden.settingsPage.loadFailed')} description={error} />;
    }
    return (
      <div className="space-y-6">
        {status.data && <StatusSection status={status.data} />}
        {capabilities.data && <CapabilitiesSection capabilities={capabilities.data} />}
      </div>
    );
  }

  // Both requests start together. A failed request ends up in its query's `error` instead of
  // rejecting here.
  const refresh = () => void Promise.all([status.refresh(), capabilities.refresh()]);
  return (
    <PageShell
      description={t('halden.settingsPage.description')}
      actions={
        <Button look="text" size="small" icon={<RefreshCw size={14} />} onClick={refresh}>
          {t('halden.settingsPage.refresh')}
        </Button>
      }
    >
      {content()}
    </PageShell>
  );
}

function StatusSection({ status }: { status: ServerStatus }) {
  const { t } = useTranslation();
  // Labels serve as React keys and must stay distinct; the rows appear in the order written here.
  // The values are all strings because each is also the tooltip of its truncated cell. The timeout
  // is rounded to whole seconds: 90500 ms is 90.5 and reads "91s", and 400 ms reads "0s".
  const facts = {
    Version: status.version,
    Uptime: formatUptime(status.uptimeMs),
    'Host · Port': `${status.server.host}:${status.server.port}`,
    'Read-only': status.readOnly ? 'Yes' : 'No',
    'Approval Mode': status.approval.mode,
    'Approval Timeout': `${Math.round(status.approval.timeoutMs / 1000)}s`,
    'Workspace Count': String(status.workspaceCount),
    'Client Token': status.tokenSource.client,
    'Host Token': status.tokenSource.host,
  };
  return (
    <section>
      <h3 className="mb-3 font-semibold">{t('halden.settingsPage.serviceStatus')}</h3>
      <SettingsCard>
        <dl className="grid grid-cols-1 gap-x-12 gap-y-3 p-4 text-row sm:grid-cols-2">
          {Object.entries(facts).map(([label, value]) => (
            <div key={label} className="flex items-baseline justify-between gap-4">
              <dt className="shrink-0 text-cap text-ink-3">{label}</dt>
              <dd title={value} className="select-text truncate tabular-nums">
                {value}
              </dd>
            </div>
          ))}
        </dl>
      </SettingsCard>
    </section>
  );
}

/**
 * Granted read or write access gets the `warn` tone and a missing one is dimmed, so what the
 * server may do stands out. The sandbox has another shape than the listed capabilities, hence its
 * own tile, which is left out when the server reports none.
 */
function CapabilitiesSection({ capabilities }: { capabilities: ServerCapabilities }) {
  const { sandbox } = capabilities;
  return (
    <section>
      <h3 className="mb-3 font-semibold">Capabilities</h3>
      <div className="grid grid-cols-[repeat(auto-fill,minmax(240px,1fr))] gap-3">
        {CAPABILITIES.map(([name, key]) => (
          <Tile key={key} name={name}>
            <Badge tone={capabilities[key].read ? 'warn' : 'dimmed'}>Read</Badge>
            <Badge tone={capabilities[key].write ? 'warn' : 'dimmed'}>Write</Badge>
          </Tile>
        ))}
        {sandbox && (
          <Tile name="Sandbox">
            <Badge tone="neutral">{sandbox.enabled ? `Enabled · ${sandbox.backend}` : 'Disabled'}</Badge>
          </Tile>
        )}
      </div>
    </section>
  );
}

/**
 * The name takes up the free width, which pushes the badges to the right edge in every tile.
 */
function Tile({ name, children }: { name: string; children: ReactNode }) {
  return (
    <SettingsCard>
      <div className="flex h-13 items-center gap-1.5 px-4">
        <span className="flex-1 text-row">{name}</span>
        {children}
      </div>
    </SettingsCard>
  );
}
