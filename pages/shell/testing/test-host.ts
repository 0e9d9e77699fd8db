import type { ActionMessage } from '@velmor/shared/action-message';
import type { HostBridge } from '@velmor/shared/actions/page-bridge';
import { onTestFinished, vi } from 'vitest';

type Handlers = Record<string, (params: unknown) => unknown>;

/** A host for tests of page code without a window. It answers as the test says, until the test ends. */
export function installTestHost(handlers: Handlers = {}) {
  const received: ActionMessage[] = [];
  const listeners: ((message: ActionMessage) => void)[] = [];
  const bridge: Partial<HostBridge> = {
    sendToHost: (message) => void received.push(message),
    async requestToHost(message) {
      received.push(message);
      const handler = handlers[message.action];
      return handler ? [await handler(message.params)] : [];
    },
    sendToWeb: (listener) => void listeners.push(listener),
    requestToWeb: () => {},
  };
  vi.stubGlobal('hostBridge', bridge);
  onTestFinished(() => {
    vi.unstubAllGlobals();
    document.querySelector('.hud-toast')?.remove();
  });

  return {
    /** The parameters of each time that the page has sent or asked this. */
    got: (action: string) => received.filter((each) => each.action === action).map((each) => each.params),
    send(action: string, params?: unknown) {
      for (const listener of listeners) listener({ action, params });
    },
  };
}

export const success = (data: unknown = null) => ({ code: 0, data, msg: 'success' });
export const failure = (msg: string, code = 500) => ({ code, data: null, msg });

/** An answer that arrives when the test allows it. */
export function lateAnswer() {
  let give: (answer: unknown) => void = () => {};
  const promise = new Promise((resolve) => (give = resolve));
  return { handler: () => promise, give };
}

export const toasts = () => [...document.querySelectorAll('.hud-toast')].map((toast) => toast.textContent);
