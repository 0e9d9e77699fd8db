import type { LanEndpoint, MobileProxyInfo } from '@velmor/shared/actions/halden';

type WorkspacePairingLink = `velmor://workspace/connect?v=1&host=${string}`;

/** What the phone app reads from the QR code. Only the name is encoded: the app takes the other values as they stand. */
export function buildPairingLink(
  { mobileToken, workspaceId, workspaceName }: MobileProxyInfo,
  { ip, port }: LanEndpoint,
): WorkspacePairingLink {
  const name = encodeURIComponent(workspaceName);
  const access = `&port=${port}&token=${mobileToken}&workspaceId=${workspaceId}`;
  return `velmor://workspace/connect?v=1&host=${ip}${access}&name=${name}`;
}
