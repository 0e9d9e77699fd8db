/*
 * Joins the routes of all areas under one parent without a path, so that they share the root
 * layout and its error page.
 */
import type { RouteObject } from 'react-router';
import { chatRoutes } from '../classic-chat/routes.tsx';
import { taskRoutes } from '../classic-chat/tasks/routes.tsx';
import { extensionRoutes } from '../extensions/routes.tsx';
import { openPlatformRoute } from '../settings/routes.tsx';
import { FailedPage, MissingPage } from './frame/error-pages.tsx';
import { RootLayout } from './root-layout.tsx';

/** Pages are loaded by `lazy`, so that a window reads only the code of what it shows. */
export const appRoutes: RouteObject[] = [
  {
    Component: RootLayout,
    ErrorBoundary: FailedPage,
    children: [
      ...chatRoutes,
      ...extensionRoutes,
      {
        path: '/update',
        lazy: {
          // The import runs when the route is first matched, and the named export is picked from
          // the module. A static import of the page would put its code back into the initial load.
          Component: async () => (await import('../settings/updates/update-window-page.tsx')).UpdateWindowPage,
        },
      },
      {
        path: '/file-preview',
        lazy: {
          Component: async () => (await import('../classic-chat/preview-window/file-preview-page.tsx')).FilePreviewPage,
        },
      },
      openPlatformRoute,
      taskRoutes,
      { path: '*', Component: MissingPage },
    ],
  },
];
