/*
 * Loads the layout and its page on demand; the index redirect replaces its history entry, so going
 * back does not land on it again.
 */
import { Navigate, type RouteObject } from 'react-router';
import { lazyView } from '../shell/kit/lazy-view.tsx';

export const openPlatformRoute: RouteObject = {
  path: '/open',
  Component: lazyView(async () => (await import('./open-platform/open-platform-layout.tsx')).OpenPlatformLayout),
  children: [
    { index: true, element: <Navigate to="/open/api_keys" replace /> },
    {
      path: 'api_keys',
      Component: lazyView(async () => (await import('./open-platform/api-keys-page.tsx')).ApiKeysPage),
    },
  ],
};
