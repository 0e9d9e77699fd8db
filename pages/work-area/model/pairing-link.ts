import type { LanEndpoint, MobileProxyInfo } from '@velmor/shared/actions/halden';

/** What the phone app reads from the QR code. Only the name is encoded: the app takes the other values as they stand. */
export function buildPairingLink(
  { mobileToken, workspaceId, workspaceName }: MobileProxyInfo,
  { ip, port }: LanEndpoint,
): string {
  const name = encodeURIComponent(workspaceName);
  const place = `host=${ip}&port=${port}&token=${mobileToken}`;
  return `velmor://workspace/connect?v=1&${place}&workspaceId=${workspaceId}&name=${name}`;
}
