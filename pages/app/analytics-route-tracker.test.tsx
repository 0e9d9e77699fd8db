/*
 * Renders the tracker on one route and changes only the user, collecting everything sent to a fake
 * `umami` in a single list, so that the order of the calls is tested too.
 */
import { cleanup, render } from '@testing-library/react';
import { MemoryRouter } from 'react-router';
import { afterEach, expect, it, vi } from 'vitest';
import { AnalyticsRouteTracker } from './analytics-route-tracker.tsx';

/**
 * `vi.mock` is moved above the imports, so its factory can only use a variable that `vi.hoisted`
 * creates equally early. The test changes this one object in place.
 */
const user = vi.hoisted(() => ({ isVisitor: true, userLoading: true }));
vi.mock('../shell/state/user-provider.tsx', () => ({ useLoginOpen: () => user }));

afterEach(() => {
  cleanup();
  vi.unstubAllEnvs();
  vi.unstubAllGlobals();
});

it('records a sign-in only when the user changes, and no page view with it', () => {
  vi.stubEnv('VITE_ANALYTICS_HOST_URL', 'https://stats.test');
  vi.stubEnv('VITE_ANALYTICS_WEBSITE_ID', 'site');
  const sent: unknown[] = [];
  vi.stubGlobal('umami', {
    identify: (_id: string, traits: { account_type: string }) => sent.push(traits.account_type),
    track: (event: string | ((payload: object) => { url: string })) =>
      sent.push(typeof event === 'string' ? event : event({}).url),
  });
  // Builds a new element each time, because React may skip rendering when it gets the identical
  // element again.
  const page = () => (
    <MemoryRouter initialEntries={['/chat/42']}>
      <AnalyticsRouteTracker />
    </MemoryRouter>
  );
  const { rerender } = render(page());
  for (const isVisitor of [false, true, false]) {
    Object.assign(user, { isVisitor, userLoading: false });
    rerender(page());
  }
  // Nothing is sent while the user loads. The first known user gives "registered" and the page
  // view, and the two changes give an identity and an event each.
  expect(sent).toEqual(['registered', '/chat/:id', 'visitor', 'user_logout', 'registered', 'user_login']);
});
