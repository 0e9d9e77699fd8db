/*
 * Checks analytics from the filters up to the tracker's script, with stubbed settings and a fake
 * umami object in place of the service. Tests of the client import it afresh through clientWith,
 * then decide the outcome of the script themselves by dispatching its load or error event. What
 * reached the fake tracker, the storage and the document shows the result.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { installTestHost } from '../../testing/test-host.ts';
import { filterAnalyticsProperties, normalizeAnalyticsRoute } from './analytics-filters.ts';
import { getAnalyticsDeviceId, getLocalEvents } from './analytics-storage.ts';

const SERVICE = { HOST_URL: 'https://stats.test/', WEBSITE_ID: 'site', SCRIPT_INTEGRITY: 'sha384-x' };
const script = () => document.querySelector<HTMLScriptElement>('#velmor-umami-tracker');

beforeEach(() => {
  // The client reuses an element with this id, so one left by an earlier test would keep it from
  // creating its own.
  script()?.remove();
  localStorage.clear();
  location.hash = '#/';
});

/** The client of a new page, built with these settings. */
function clientWith(settings: Record<string, string>) {
  for (const [name, value] of Object.entries(settings)) vi.stubEnv(`VITE_ANALYTICS_${name}`, value);
  onTestFinished(() => void vi.unstubAllEnvs());
  installTestHost();
  // The queue, the loading promise and the user's traits are module variables. Without the reset,
  // the import would return the client of an earlier test with its old state.
  vi.resetModules();
  return import('./tracker-client.ts');
}

it.each([
  ['/chat/42?q=secret', '/chat/:id'],
  ['chat/42', '/chat/:id'],
  ['/work/task/7/files#top', '/work/task/:id/files'],
  ['?q=1', '/'],
])('reports the route %s as %s', (route, reported) => expect(normalizeAnalyticsRoute(route)).toBe(reported));

it('drops personal and unusable properties, and shortens the rest', () => {
  const cycle: unknown[] = [];
  // An array that contains itself makes JSON.stringify throw, which must cost this one property
  // and not the whole record.
  cycle.push(cycle);
  const kept = { telephone: 1, contents: false, none: null };
  const dropped = { user_phone: 1, Phone_Number: 1, content_type: 1, absent: undefined, run() {}, cycle };
  expect(
    filterAnalyticsProperties({ ...kept, ...dropped, text: 'x'.repeat(600), at: new Date(0), list: [1] }),
  ).toStrictEqual({
    ...kept,
    text: 'x'.repeat(500),
    at: '1970-01-01T00:00:00.000Z',
    list: '[1]',
  });
  // Spreading the array gives the keys "0" to "49", of which the first 45 stay.
  expect(Object.keys(filterAnalyticsProperties({ ...Array(50).fill(0) } as never))).toHaveLength(45);
});

it('replaces a device id that is too long, once', () => {
  localStorage.setItem('velmor_analytics_device_id', 'x'.repeat(51));
  const id = getAnalyticsDeviceId();
  expect([id.length, getAnalyticsDeviceId()]).toEqual([36, id]);
});

it.each(Object.keys(SERVICE))('loads and stores nothing without the setting %s', async (missing) => {
  const client = await clientWith({ ...SERVICE, [missing]: '' });
  client.identifyUser(false);
  client.trackEvent('a');
  await client.loadTracker();
  expect([script(), localStorage.length]).toEqual([null, 0]);
});

it('drops the waiting events when the script fails, and keeps at most 100 for the next attempt', async () => {
  const client = await clientWith({ ...SERVICE, DEBUG: 'true' });
  client.trackEvent('lost');
  script()?.dispatchEvent(new Event('error'));
  // The handler of the failure has not run yet, so this call joins the failed attempt instead of
  // starting another, and awaiting it waits for the cleanup.
  await client.loadTracker();
  expect(script()).toBeNull();

  for (let number = 0; number < 150; number += 1) client.trackEvent(`${number}`);
  expect(script()).toMatchObject({
    src: 'https://stats.test/script.js',
    integrity: 'sha384-x',
    crossOrigin: 'anonymous',
  });
  // The first task throws, yet 100 calls are expected below: one broken task must not stop those
  // behind it.
  const track = vi.fn().mockImplementationOnce(() => {
    throw new Error('broken');
  });
  vi.stubGlobal('umami', { track });
  script()?.dispatchEvent(new Event('load'));
  await vi.waitUntil(() => track.mock.calls.length);
  expect(track.mock.calls.map(([name]) => name)).toEqual(Array.from({ length: 100 }, (_, number) => `${number}`));
  // The debugging list has its own limit and also records events that the full queue turned away.
  // "lost" and 150 numbers make 151 events, so the oldest 51 go and "50" comes first.
  expect([getLocalEvents().length, getLocalEvents()[0]]).toMatchObject([100, { event: '50' }]);
});

it("cleans the tracker's payloads, and records nothing in a preview window", async () => {
  const client = await clientWith(SERVICE);
  // Not awaited, because no load event follows in this test. The call has already added the script
  // and published its hook when it returns.
  void client.loadTracker();
  const beforeSend = Reflect.get(globalThis, script()?.dataset.beforeSend ?? '');
  location.hash = '#/chat/42';
  // The reported route comes from the location's hash and not from the payload's url.
  expect(beforeSend('event', { url: location.href, name: 'n'.repeat(60), data: { email: 'a', b: 1 } })).toEqual({
    hostname: 'velmor-desktop',
    url: '/chat/:id',
    name: 'n'.repeat(50),
    data: { b: 1 },
  });

  const track = vi.fn();
  vi.stubGlobal('umami', { track });
  location.hash = '#/file-preview?path=a';
  client.trackEvent('a');
  client.trackPageView('/update');
  // The event is stopped by the current route, the page view by the route passed to it, and the
  // hook by the current route again.
  expect([beforeSend('event', {}), track.mock.calls]).toEqual([undefined, []]);
});
