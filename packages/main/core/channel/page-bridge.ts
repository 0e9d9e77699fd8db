import type { PagePort } from '@velmor/desktop-shell';
import type { HostBridge, RawChannels } from '@velmor/shared/actions/page-bridge';

/** The channels on which a page may send. */
export const CHANNELS_FROM_PAGES = [
  'sendToHost',
  'requestToHost',
  'webToHost',
  'update-window-ready',
  'update-window-close',
  'update-install',
] as const;

/**
 * Puts the two host objects into a page, before the page's own scripts run. The shell runs the text of this function
 * inside the page, so it can use nothing that stands outside of it.
 */
export function installPageBridge(port: PagePort, settings: Record<string, string>): void {
  const hostBridge: HostBridge = {
    getFilePath: (file) => port.getFilePath(file).catch(() => ''),
    sendToHost: (message) => port.send('sendToHost', message),
    requestToHost: (message) => port.request('requestToHost', message) as Promise<unknown[]>,
    sendToWeb: (callback) => {
      port.on('sendToWeb', callback as (data: unknown) => void);
    },
    requestToWeb: (handler) => {
      const answer = async ({ id, payload }: { id: string; payload: unknown }) =>
        port.send('webToHost', { id, result: await handler(payload) });
      port.on('hostToWeb', (question) => void answer(question as { id: string; payload: unknown }));
    },
    env: Object.freeze({ MCP_API_PREFIX: settings.MCP_API_PREFIX ?? '' }),
  };
  const rawChannels: RawChannels = {
    send: (channel, data) => port.send(channel, data),
    on: (channel, callback) => port.on(channel, callback),
  };
  for (const [name, value] of Object.entries({ hostBridge, rawChannels })) {
    Object.defineProperty(globalThis, name, { value: Object.freeze(value), enumerable: true });
  }
}
