/*
 * Turns one server's info into an expandable row with a notice, badges and buttons. The only state
 * kept here is whether the row is expanded; the rest is derived from `item` and `origin` in each
 * render, and every action is a callback of the parent. Entries that wait for consent change the
 * buttons: those wrapped in `onceShown` expand the row before they connect anything.
 */
import { FEISHU_CLI_NAME } from '@velmor/shared/mcp-entry';
import { Boxes, KeyRound, RefreshCw, Trash2 } from 'lucide-react';
import { useState } from 'react';
import type { McpServerInfo } from '../../../shell/agent-server/server-replies.ts';
import { useTranslation } from '../../../shell/base/translation.ts';
import { Badge } from '../../../shell/kit/badge.tsx';
import { Button } from '../../../shell/kit/button.tsx';
import { IconButton } from '../../../shell/kit/icon-button.tsx';
import { Spinner } from '../../../shell/kit/spinner.tsx';
import { awaitsAuthorization, startingNotice } from '../../model/mcp/mcp-connect.ts';
import { type originOf, refersToCredentials } from '../../model/mcp/mcp-entry-rules.ts';
import { ExpandableRow } from '../entries/entry-list.tsx';
import type { EntryTasks } from '../entries/use-entry-tasks.ts';

interface WorkspaceMcpRowProps {
  item: McpServerInfo;
  origin: ReturnType<typeof originOf>;
  /**
   * Both task sets are passed whole, because a button needs two answers: `anyRuns` disables it in
   * every row, `runsFor` puts the spinner only into the row concerned.
   */
  reconnecting: EntryTasks;
  removing: EntryTasks;
  onCredentials(): void;
  onAuthorize(): void;
  onReconnect(): void;
  onRemove(): void;
}

export function WorkspaceMcpRow({ item, origin, reconnecting, removing, ...on }: WorkspaceMcpRowProps) {
  const { t } = useTranslation();
  const { name, config, status, statusCode, statusError } = item;
  // Held here and handed to `ExpandableRow` as a pair, so that the buttons can open the row as
  // well.
  const [expanded, setExpanded] = useState(false);
  const needsAuth = awaitsAuthorization(item);
  const needsConsent = statusCode === 'needs_consent';
  /** To connect an entry is to allow it, so the first click shows what it starts. */
  const onceShown = (connect: () => void) => ({
    // Also while the row is expanded: the second click of a double click must not connect.
    'aria-expanded': needsConsent ? expanded : undefined,
    onClick: needsConsent && !expanded ? () => setExpanded(true) : connect,
  });
  // The first text that is not empty wins, and `statusError` shows only when there is none. An
  // entry that needs consent and also has an error shows the consent text.
  const notice =
    (needsConsent && t('halden.mcp.needsConsent')) ||
    (statusCode === 'starting' && startingNotice(item)) ||
    (needsAuth && t('halden.mcp.needsAuthorization'));
  // The key and the reconnect button exclude each other through `needsAuth`. Only an explicit
  // `enabled: false` hides reconnecting; a config without the field counts as enabled. Removing is
  // offered for `origin.own` alone and skips `onceShown`, since it starts nothing.
  return (
    <ExpandableRow
      expansion={[expanded, setExpanded]}
      config={config}
      error={notice || statusError}
      heading={
        <>
          <Boxes size={16} className="shrink-0 text-ink-2" />
          <span className="truncate font-medium text-ui">{name}</span>
          <span className="shrink-0">
            {origin.project && <Badge tone="accent">{t('halden.mcp.workspaceMcpSource')}</Badge>}
            {!origin.project && origin.inherited && <Badge tone="neutral">{t('halden.mcp.inheritedMcpSource')}</Badge>}
          </span>
          {needsConsent && (
            <span className="shrink-0">
              <Badge tone="warn">{t('halden.mcp.awaitsConsent')}</Badge>
            </span>
          )}
        </>
      }
      actions={
        <>
          {name !== FEISHU_CLI_NAME && refersToCredentials(config) && (
            <Button look="text" size="small" {...onceShown(on.onCredentials)}>
              {t('halden.mcp.configureCredentials')}
            </Button>
          )}
          {needsAuth && (
            <IconButton size={28} title={t('halden.mcp.authTitle', { name })} onClick={on.onAuthorize}>
              <KeyRound size={14} />
            </IconButton>
          )}
          {config.enabled !== false && status !== 'connected' && !needsAuth && (
            <IconButton
              size={28}
              title={t('halden.mcp.reconnectEntry', { name })}
              disabled={reconnecting.anyRuns}
              {...onceShown(on.onReconnect)}
            >
              {reconnecting.runsFor(name) ? <Spinner size={14} /> : <RefreshCw size={14} />}
            </IconButton>
          )}
          {origin.own && (
            <IconButton
              size={28}
              title={t('halden.mcp.removeWorkspaceMcp', { name })}
              disabled={removing.anyRuns}
              onClick={on.onRemove}
            >
              {removing.runsFor(name) ? <Spinner size={14} /> : <Trash2 size={14} />}
            </IconButton>
          )}
        </>
      }
    />
  );
}
