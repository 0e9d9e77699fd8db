/*
 * Shows how phones can reach one workspace, which are connected, and the controls to disconnect
 * them or renew the token. `useConsoleState` supplies both host answers, and the small components
 * below turn them into a sentence, badges and a list. The two token actions share one path: mark
 * as running, call the host, report by toast, then refresh. Until the first answers arrive, the
 * parts that depend on them show their empty form.
 */
import type { ConnectedDevice, MobileProxyInfo, RemoteAccessStatus } from '@velmor/shared/actions/halden';
import { RefreshCw } from 'lucide-react';
import { useState } from 'react';
import { type Translate, useTranslation } from '../../shell/base/translation.ts';
import { callHost, SILENT } from '../../shell/host/page-bridge.ts';
import { Badge } from '../../shell/kit/badge.tsx';
import { Button } from '../../shell/kit/button.tsx';
import { Dialog } from '../../shell/kit/dialog.tsx';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { toast } from '../../shell/kit/toast.ts';
import { formatRelativeTime } from '../model/relative-time.ts';
import { ConnectionDetails } from './connection-details.tsx';
import { useConsoleState } from './console-state.ts';
import { DeviceName } from './device-name.tsx';
import { ExpandableSection } from './expandable-section.tsx';

/**
 * Shortens only the visible text; the list key is still the full id.
 */
const SHOWN_ID_CHARACTERS = 8;

/**
 * The values are the names of the host calls themselves, and also tell which of the two buttons is
 * busy.
 */
type TokenAction = 'halden:revokeRemoteSessions' | 'halden:regenerateMobileToken';

/** The dialog for the phones of one shared workspace: how they reach it, which are connected, and how to add one. */
export function RemoteConsoleDialog({ workspaceId, onClose }: { workspaceId: string; onClose(): void }) {
  const { t } = useTranslation();
  const { proxyInfo, remoteStatus, refresh } = useConsoleState(workspaceId);
  const [running, setRunning] = useState<TokenAction | null>(null);

  /** Both actions invalidate the current token. */
  const changeToken = async (action: TokenAction, done: string) => {
    // One action blocks both buttons, although only the pressed one looks busy. Two token changes
    // therefore cannot overlap from this dialog.
    if (running) return;
    setRunning(action);
    // A rejected call becomes null, so the lines below still run: the button is released and the
    // general error message appears.
    const answer = await callHost(action, { workspaceId }, SILENT).catch(() => null);
    setRunning(null);
    if (answer?.code === 0) {
      toast.success(done);
      // Asks at once, so that the new token and device list need not wait for the next poll, up to
      // three seconds later.
      await refresh();
    } else toast.error(answer?.msg || t('halden.phoneConsole.operationFailed'));
  };

  return (
    <Dialog title={t('halden.remoteConsole')} width={440} onDismiss={onClose}>
      <div className="text-row">
        <p className="-mt-1 min-h-5 text-ink-2">{remoteStatus && reachOf(remoteStatus, t)}</p>
        <Badges proxyInfo={proxyInfo} remoteStatus={remoteStatus} />

        <div className="mt-4 space-y-1 border-line border-t pt-3">
          <DeviceName />
          <div className="flex min-h-8 items-center justify-between gap-3">
            <span className="text-ink-2">{t('halden.connectedDevices')}</span>
            <span className="flex items-center gap-1">
              <Button
                size="small"
                busy={running === 'halden:revokeRemoteSessions'}
                onClick={() =>
                  void changeToken('halden:revokeRemoteSessions', t('halden.phoneConsole.allDisconnected'))
                }
              >
                {t('halden.disconnectAll')}
              </Button>
              <IconButton
                size={28}
                title={t('halden.regenerateToken')}
                aria-busy={running === 'halden:regenerateMobileToken'}
                onClick={() =>
                  void changeToken('halden:regenerateMobileToken', t('halden.phoneConsole.tokenRegenerated'))
                }
              >
                <RefreshCw size={14} />
              </IconButton>
            </span>
          </div>
          <Devices devices={proxyInfo?.connectedDevices ?? []} />
          <p className="pb-1 text-cap text-ink-3">
            {t('halden.phoneConsole.onlyWhileOpen', {
              setting: t('settings.closeBehavior.label'),
              choice: t('settings.closeBehavior.tray'),
            })}
          </p>
        </div>

        <div className="mt-3 border-line border-t pt-3">
          <ExpandableSection title={t('halden.connectionDetails')}>
            {proxyInfo && <ConnectionDetails proxyInfo={proxyInfo} />}
          </ExpandableSection>
        </div>
      </div>
    </Dialog>
  );
}

/**
 * The first match wins. An error is named even when remote access is off, while 'connected' counts
 * only when it is on: disabled and connected gives the local network text. Any other status with
 * access enabled, including 'idle', reads as connecting.
 */
function reachOf({ enabled, status, lastError }: RemoteAccessStatus, t: Translate): string {
  if (enabled && status === 'connected') return t('halden.phoneConsole.viaAccount');
  // With `||` an empty error text also falls back to the general message.
  if (status === 'error') return lastError || t('halden.phoneConsole.relayError');
  return t(enabled ? 'halden.phoneConsole.connecting' : 'halden.phoneConsole.lanOnly');
}

interface BadgesProps {
  proxyInfo: MobileProxyInfo | null;
  remoteStatus: RemoteAccessStatus | null;
}

function Badges({ proxyInfo, remoteStatus }: BadgesProps) {
  const { t } = useTranslation();
  // Before the first status arrives these defaults match none of the three remote badges, so none
  // flashes up.
  const { enabled = false, status = 'idle' } = remoteStatus ?? {};
  // This is the host's count of clients, separate from the device list below it, so the two
  // numbers can differ.
  const online = proxyInfo?.connectedClients ?? 0;
  return (
    <div className="mt-2 flex min-h-5.5 flex-wrap gap-1.5">
      {enabled && status === 'connected' && <Badge tone="ok">{t('halden.phoneConsole.ready')}</Badge>}
      {status === 'reconnecting' && <Badge tone="warn">{t('halden.phoneConsole.reconnecting')}</Badge>}
      {status === 'error' && <Badge tone="bad">{t('halden.phoneConsole.error')}</Badge>}
      {proxyInfo && (
        <Badge tone={online > 0 ? 'ok' : 'neutral'}>
          {online > 0
            ? t('halden.phoneConsole.devicesOnline', { count: online })
            : t('halden.phoneConsole.waitingForDevice')}
        </Badge>
      )}
    </div>
  );
}

/**
 * A missing or empty name is replaced by the start of the id: '0123456789' is shown as '01234567'.
 * The list scrolls within its own height, so many devices do not stretch the dialog.
 */
function Devices({ devices }: { devices: ConnectedDevice[] }) {
  const { t } = useTranslation();
  if (devices.length === 0) return <p className="py-1.5 text-ink-3">{t('halden.noConnectedDevices')}</p>;
  return (
    <ul className="max-h-40 overflow-y-auto">
      {devices.map(({ deviceId, deviceName, connectedAt }) => (
        <li key={deviceId} className="flex min-h-8 items-center justify-between gap-3">
          <span className="min-w-0 truncate">{deviceName || deviceId.slice(0, SHOWN_ID_CHARACTERS)}</span>
          <span className="shrink-0 text-cap text-ink-3 tabular-nums">{formatRelativeTime(connectedAt, t)}</span>
        </li>
      ))}
    </ul>
  );
}
