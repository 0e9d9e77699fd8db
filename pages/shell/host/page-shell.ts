import type { ActionMessage } from '@velmor/shared/action-message';
import { eventHub, untypedHub } from './event-hub.ts';
import { sendToHost } from './page-bridge.ts';
import { installErrorHooks, rendererLogger } from './page-logger.ts';

/** What every page needs before its first view: the host's messages on the hub, and uncaught errors in the log. */
export function installPageShell(): void {
  eventHub.on('logAtWeb', ({ message }) => rendererLogger.info(message));
  window.hostBridge?.sendToWeb((message) => void emit(message));
  window.hostBridge?.requestToWeb((message) => emit(message as ActionMessage));
  Object.assign(window, { eventHub });

  eventHub.on('deep-link', ({ path }) => {
    if (path === '/open') window.location.hash = '/';
  });
  installErrorHooks();
  window.addEventListener('online', () => sendToHost('network-online'));
}

const emit = ({ action, params }: ActionMessage) => untypedHub.emit(action, params ?? {});
