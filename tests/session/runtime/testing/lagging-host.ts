import { setTimeout as delay } from 'node:timers/promises';
import type { ServiceInfo } from '@velmor/shared/actions/halden';
import { onTestFinished, vi } from 'vitest';
import { activityHost, sessionEventsHost } from '../../../../packages/main/agent-server/events/activity-hosts.ts';
import { AgentEvents } from '../../../../packages/main/agent-server/events/agent-events.ts';
import { wireAgentEvents } from '../../../../packages/main/agent-server/events/event-wiring.ts';
import type { ServerAccess } from '../../../../packages/main/agent-server/service/server-request.ts';

/**
 * The host's real event stream and stores, connected to page code in the same process. Messages of the host keep their
 * order, but are delayed by `lag()` milliseconds, and so are the page's requests and their answers.
 */
export function installLaggingHost(lag: () => number, server: ServerAccess): AgentEvents {
  const log = { debug() {}, info() {}, warn() {}, error() {} };
  const events = new AgentEvents(log);
  const listeners = new Set<(message: unknown) => void>();
  let channel: Promise<unknown> = Promise.resolve();
  const broadcastToLiveWindows = (action: string, params?: unknown) => {
    // A message waits for its own lag and for its predecessor. If the first lags 30 ms and the
    // second 5 ms, both arrive after about 30 ms, still in order.
    channel = Promise.all([channel, delay(lag())]).then(() => {
      for (const listener of listeners) listener({ action, params });
    });
  };
  wireAgentEvents(events, {
    log,
    pages: { broadcastToLiveWindows },
    service: { postPermissionReply: vi.fn(), getServiceInfo: () => server as ServiceInfo },
    workspaces: vi.fn(),
    taskNotifier: { onTaskCompleted() {} },
  });

  // Kept from before the stub, because `answer` would otherwise call the stub again without end.
  const realFetch = fetch;
  async function answer(address: string, request: RequestInit): Promise<Response> {
    if (!address.startsWith('app://')) return realFetch(address, request);
    const { host, pathname: path, searchParams: query } = new URL(address);
    const serve = host === 'activity' ? activityHost(events) : sessionEventsHost(events.sessionEventBroker);
    const { status, body } = await serve({ method: 'POST', host, path, query, body: String(request.body) });
    return new Response(body, { status });
  }
  // The lag is drawn separately for the way there and back, so answers can overtake each other,
  // unlike messages.
  vi.stubGlobal('fetch', async (address: string, request: RequestInit = {}) => {
    await delay(lag());
    const response = await answer(address, request);
    await delay(lag());
    return response;
  });

  // Listeners of all channels share one set, and the returned function removes the listener again.
  const on = (_channel: string, listener: (message: unknown) => void) => {
    listeners.add(listener);
    return () => listeners.delete(listener);
  };
  vi.stubGlobal('window', Object.assign(new EventTarget(), { rawChannels: { on }, setTimeout, clearTimeout }));
  vi.spyOn(console, 'debug').mockReturnValue();
  // Runs when the calling test finishes, so neither the stream nor the stubs reach the next test.
  onTestFinished(() => {
    events.onStop();
    vi.unstubAllGlobals();
  });
  return events;
}
