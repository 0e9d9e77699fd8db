/*
 * Polls the host with two calls in sequence and keeps each answer in its own state, null until the
 * first success. `refresh` is also returned, so that a caller can update at once after a change.
 */
import type { MobileProxyInfo, RemoteAccessStatus } from '@velmor/shared/actions/halden';
import { useCallback, useEffect, useState } from 'react';
import { callHost } from '../../shell/host/page-bridge.ts';

const REFRESH_INTERVAL_MS = 3000;

/** The host's status of one shared workspace, requested every three seconds. After a failure the last answer stays. */
export function useConsoleState(workspaceId: string) {
  const [proxyInfo, setProxyInfo] = useState<MobileProxyInfo | null>(null);
  const [remoteStatus, setRemoteStatus] = useState<RemoteAccessStatus | null>(null);

  const refresh = useCallback(async () => {
    const proxy = await callHost('halden:getMobileProxyInfo', { workspaceId });
    if (proxy.code === 0) setProxyInfo(proxy.data);
    const remote = await callHost('halden:getRemoteAccessStatus', { workspaceId });
    if (remote.code === 0) setRemoteStatus(remote.data);
  }, [workspaceId]);

  // Another workspace makes a new `refresh`, which stops the old timer, asks immediately and
  // starts a new one.
  useEffect(() => {
    void refresh();
    const timer = setInterval(() => void refresh(), REFRESH_INTERVAL_MS);
    return () => clearInterval(timer);
  }, [refresh]);

  return { proxyInfo, remoteStatus, refresh };
}
