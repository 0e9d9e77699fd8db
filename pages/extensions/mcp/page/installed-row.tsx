/*
 * Draws one installed server: its name and status, the buttons that fit the status, and its
 * failure, if any. `installedStateOf` turns the entry into flags, which decide both the badge and
 * the buttons. The row holds no state of its own: it opens dialogs through `setDialog` and starts
 * tasks through `mcps`, whose busy flags and failures come back to it by name.
 */
import type { McpServerListing } from '@velmor/shared/actions/mcp';
import { Pencil, Trash2 } from 'lucide-react';
import { useTranslation } from '../../../shell/base/translation.ts';
import { Badge } from '../../../shell/kit/badge.tsx';
import { Button } from '../../../shell/kit/button.tsx';
import { ActionMenu } from '../../../shell/kit/menus/action-menu.tsx';
import { formOfEntry } from '../../model/mcp/mcp-config-form.ts';
import { installedStateOf, refersToCredentials } from '../../model/mcp/mcp-entry-rules.ts';
import { ErrorLine } from '../entries/entry-list.tsx';
import { useMcpWorkspace } from '../entries/use-mcp-workspace.ts';
import type { GlobalMcps } from './use-global-mcps.ts';

export function InstalledRow({ entry, mcps }: { entry: McpServerListing; mcps: GlobalMcps }) {
  const { t } = useTranslation();
  // Without a `client` the plain connect button is left out, and without a path the credentials
  // button is.
  const { client, workspacePath } = useMcpWorkspace();
  const { name, config, cli } = entry;
  // While an entry is authorized, its name opens the details and the menu is missing, so it cannot
  // be edited or uninstalled from this row until it is unbound.
  const { disabled, authorized, expired, needsAuth } = installedStateOf(entry);
  // One connection at a time for the whole list: `anyRuns` disables the button in the other rows,
  // and `runsFor` marks this one as busy. While `maps` connects, its own button is busy and that
  // of `clock` is disabled.
  const { setDialog, connecting } = mcps;
  // The dialog for a `cli` entry takes no workspace path. The one for other entries gets the path
  // as part of its target, so they need a workspace.
  const canAuthorize = cli || workspacePath !== '';
  // Used for entries without `cli`; the others read "connect" even after they have expired.
  const authorizeText = t(expired ? 'halden.mcp.reauthorize' : 'halden.mcp.authorize');

  return (
    <li className="flex min-h-13 flex-wrap items-center justify-end gap-2 px-4 py-2">
      <div className="flex min-w-0 grow basis-32 items-center gap-2">
        {authorized ? (
          <button
            type="button"
            aria-label={t('halden.mcp.detailsOf', { name })}
            className="truncate rounded-4 font-medium text-ui hover:text-accent-ink"
            onClick={() => setDialog({ kind: 'detail', entry })}
          >
            {name}
          </button>
        ) : (
          <span className="truncate font-medium text-ui">{name}</span>
        )}
        <span className="shrink-0">
          <StatusBadge entry={entry} />
        </span>
      </div>
      <div className="flex items-center gap-2">
        {workspacePath && !cli && refersToCredentials(config) && (
          <Button look="text" size="small" onClick={() => setDialog({ kind: 'credentials', name })}>
            {t('halden.mcp.configureCredentials')}
          </Button>
        )}
        {authorized && canAuthorize && (
          <Button size="small" onClick={() => mcps.unbind(entry)}>
            {t('halden.mcp.unbind')}
          </Button>
        )}
        {needsAuth && canAuthorize && (
          <Button size="small" onClick={() => setDialog({ kind: cli ? 'feishu' : 'auth', name })}>
            {cli ? t('halden.mcp.connect') : authorizeText}
          </Button>
        )}
        {!authorized && !needsAuth && !disabled && client && (
          <Button
            size="small"
            busy={connecting.runsFor(name)}
            disabled={connecting.anyRuns && !connecting.runsFor(name)}
            onClick={() => mcps.connect(name)}
          >
            {t(connecting.runsFor(name) ? 'halden.mcp.connecting' : 'halden.mcp.connect')}
          </Button>
        )}
        {!authorized && (
          <ActionMenu
            title={t('halden.mcp.moreActionsOf', { name })}
            width={128}
            actions={[
              {
                icon: Pencil,
                label: t('common.edit'),
                // Unlike the edit button of the pending list, this does not set `heldBack`,
                // because the entry is in the configuration already.
                onSelect: () => setDialog({ kind: 'entry', form: formOfEntry(name, config) }),
              },
              {
                icon: Trash2,
                label: t('common.uninstall'),
                danger: true,
                disabled: mcps.removing.runsFor(name),
                onSelect: () => mcps.uninstall(name),
              },
            ]}
          />
        )}
      </div>
      <ErrorLine text={mcps.failures[name]} className="basis-full" />
    </li>
  );
}

function StatusBadge({ entry }: { entry: McpServerListing }) {
  const { t } = useTranslation();
  const { disabled, authorized, expired, needsAuth } = installedStateOf(entry);
  // The first match wins, so the order decides when several flags are set: an entry that is both
  // disabled and authorized is shown as disabled.
  if (disabled) return <Badge tone="neutral">{t('halden.mcp.statusDisabled')}</Badge>;
  if (authorized) return <Badge tone="ok">{t('halden.mcp.statusAuthorized')}</Badge>;
  // Must come before the `needsAuth` check, or an expired entry that needs authorization would
  // lose its own text.
  if (expired) return <Badge tone="warn">{t('halden.mcp.statusExpired')}</Badge>;
  // Nothing is asked of the user here, so there is no badge; the row offers to connect instead if
  // there is a client.
  if (!needsAuth) return null;
  return <Badge tone="warn">{t(entry.cli ? 'halden.mcp.statusNeedsConnection' : 'halden.mcp.statusNeedsAuth')}</Badge>;
}
