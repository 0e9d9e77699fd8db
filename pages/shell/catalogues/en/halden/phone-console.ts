/*
 * Words the console for phone access, from relay and LAN connection states to device counts and
 * the access token.
 */
import type { Translated } from '../../translated.ts';
import type { phoneConsole as zh } from '../../zh/halden/phone-console.ts';

/**
 * onlyWhileOpen takes the names of a setting and its choice as values, so they can match the
 * settings screen. allDisconnected reports two effects, the disconnection and a new token;
 * tokenRegenerated reports just the second.
 */
export const phoneConsole: Translated<typeof zh> = {
  viaAccount: 'Access from mobile via account sync or LAN',
  relayError: 'Relay connection error',
  connecting: 'Connecting to relay server...',
  lanOnly: 'LAN mode — accessible on same Wi-Fi',
  ready: 'Remote Ready',
  reconnecting: 'Reconnecting',
  error: 'Error',
  devicesOnline: '{{count}} device(s) online',
  waitingForDevice: 'Waiting for device',
  onlyWhileOpen:
    'Phones can only connect while Velmor is running. To keep it running with the window closed, open the system settings and set “{{setting}}” to “{{choice}}”.',
  deviceNameUpdated: 'Device name updated (effective after re-sharing)',
  allDisconnected: 'All devices disconnected, token regenerated',
  tokenRegenerated: 'Token regenerated',
  operationFailed: 'Operation failed',
  pairingCode: 'Velmor App QR pair (LAN)',
  lanAddresses: 'LAN Addresses',
  token: 'Token',
  showToken: 'Show token',
  hideToken: 'Hide token',
  tokenHint: 'mobile-proxy auth token',
};
