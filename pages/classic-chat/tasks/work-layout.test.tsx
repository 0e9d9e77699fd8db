/*
 * Mounts the task layout in a memory router under its providers and sends it two link events. A
 * web address must reach the host's openBrowser call and a local path its filePreview:open call,
 * both recorded by the test host.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { createMemoryRouter, RouterProvider } from 'react-router';
import { afterEach, expect, test } from 'vitest';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { KitProvider } from '../../shell/kit/kit-provider.tsx';
import { LoginOpenProvider } from '../../shell/state/layout-state.tsx';
import { stubResizeObserver } from '../../shell/testing/resize-observer.ts';
import { installTestHost, success } from '../../shell/testing/test-host.ts';
import { WorkLayout } from './work-layout.tsx';

afterEach(cleanup);

test('a link in an answer opens in the system browser, and a file in a window of its own', async () => {
  stubResizeObserver();
  // The stored key keeps the layout's guard from leaving /work/home for the settings.
  const host = installTestHost({ 'work:hasAnyApiKey': () => success({ hasKey: true }) });
  const router = createMemoryRouter([{ path: '*', element: <WorkLayout /> }], { initialEntries: ['/work/home'] });
  render(
    <LoginOpenProvider>
      <KitProvider>
        <RouterProvider router={router} />
      </KitProvider>
    </LoginOpenProvider>,
  );
  await screen.findByText('Velmor Work');
  dispatchWindowEvent('browser:open-url-in-tab', { url: 'https://a.b/' });
  dispatchWindowEvent('browser:open-url-in-tab', { path: '/work/a b.md' });
  expect(host.got('openBrowser')).toEqual([{ url: 'https://a.b/' }]);
  // The path becomes a file URL, so its space turns into %20, while the name stays the plain last
  // segment.
  expect(host.got('filePreview:open')).toEqual([{ url: 'file:///work/a%20b.md', name: 'a b.md' }]);
});
