/*
 * Declares the pages under `/work`, each behind a dynamic import so that its code can load
 * separately. The bare path is replaced by `/work/home`, which keeps Back from landing on it and
 * being sent forward again.
 */
import { Navigate, type RouteObject } from 'react-router';
import { lazyView } from '../../shell/kit/lazy-view.tsx';

export const taskRoutes: RouteObject = {
  path: '/work',
  Component: lazyView(async () => (await import('./work-layout.tsx')).WorkLayout),
  children: [
    { index: true, element: <Navigate to="/work/home" replace /> },
    { path: 'home', Component: lazyView(async () => (await import('./work-home-page.tsx')).WorkHomePage) },
    {
      path: 'task/:id',
      Component: lazyView(async () => (await import('./conversation/work-task-page.tsx')).WorkTaskPage),
    },
    {
      path: 'settings',
      Component: lazyView(async () => (await import('./settings/work-settings-page.tsx')).WorkSettingsPage),
    },
  ],
};
