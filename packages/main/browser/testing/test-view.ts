import { EventEmitter } from 'node:events';
import type { DebuggerChannel, PageView, PageViewEvents } from '@velmor/desktop-shell';
import { vi } from 'vitest';

let lastId = 0;

/** What a debugger answers that is asked for the shown document. */
export function frameTree(loaderId = 'first', url = 'about:blank') {
  return { frameTree: { frame: { loaderId, url } } };
}

/** A page view without a browser, for tests of the rules around it. Its debugger answers every command with `frameTree()`. */
export function testView() {
  const events = new EventEmitter();
  const on = (name: string, listener: (event: never) => void) => {
    events.on(name, listener as () => void);
    return () => void events.off(name, listener as () => void);
  };
  let attached = false;
  let destroyed = false;
  const channel = {
    on,
    isAttached: () => attached,
    attach: async () => {
      attached = true;
    },
    detach: () => {
      attached = false;
    },
    sendCommand: vi.fn<DebuggerChannel['sendCommand']>(async () => frameTree()),
  };
  const view = {
    id: ++lastId,
    type: 'embedded' as const,
    url: 'about:blank',
    debugger: channel,
    on,
    tell: <Name extends keyof PageViewEvents | 'message'>(name: Name, event?: object) => events.emit(name, event),
    isDestroyed: () => destroyed,
    destroy() {
      destroyed = true;
      events.emit('destroyed');
    },
    isLoading: () => false,
    canGoBack: () => false,
    canGoForward: () => false,
    isFormAnswer: () => false,
    isTyped: vi.fn(() => false),
    giveToUser: vi.fn(),
    asksToStay: vi.fn(async () => false),
    isUserActing: vi.fn(() => false),
    loadUrl: vi.fn(async (_url: string) => {}),
    setZoomFactor: vi.fn(),
    setInteractive: vi.fn(),
  };
  // The tests that use it reach no other member.
  return view as typeof view & PageView;
}
