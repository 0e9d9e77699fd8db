import type { LanEndpoint, MobileProxyInfo } from '@velmor/shared/actions/halden';

type WorkspacePairingLink = `velmor://workspace/connect?v=1&host=${string}`;

/**
 * The text of the QR code for the phone app. Only the name is encoded, because the app reads the other values as they
 * are.
 */
export function buildPairingLink(
  { mobileToken, workspaceId, workspaceName }: MobileProxyInfo,
  { ip, port }: LanEndpoint,
): WorkspacePairingLink {
  const name = encodeURIComponent(workspaceName);
  const access = `&port=${port}&token=${mobileToken}&workspaceId=${workspaceId}`;
  return `velmor://workspace/connect?v=1&host=${ip}${access}&name=${name}`;
}
