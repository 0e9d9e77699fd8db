/*
 * Maps the paths of a window to pages, all drawn inside one root layout. That layout's error
 * boundary also takes what a child route throws and does not handle itself, and the star route
 * takes the paths that match nothing else.
 */
import { MessageCircle } from 'lucide-react';
import type { RouteObject } from 'react-router';
import { taskRoutes } from '../../classic-chat/tasks/routes.tsx';
import { extensionRoutes } from '../../extensions/routes.tsx';
import { openPlatformRoute } from '../../settings/routes.tsx';
import { FailedPage, MissingPage, PlannedPage } from './frame/vacant-pages.tsx';
import { RootLayout } from './root-layout.tsx';

/**
 * Both chat paths show this same element, so the id in the path changes nothing on screen.
 */
const chat = <PlannedPage icon={MessageCircle} title="nav.chat" />;

/** A page that is built takes its place by `lazy`, so that a window reads only the code of what it shows. */
export const appRoutes: RouteObject[] = [
  {
    Component: RootLayout,
    ErrorBoundary: FailedPage,
    children: [
      { path: '/', element: chat },
      { path: '/chat/:id', element: chat },
      ...extensionRoutes,
      {
        path: '/update',
        lazy: {
          // This form of `lazy` wants the component itself, so the named export is picked out of
          // the module.
          Component: async () => (await import('../../settings/updates/update-window-page.tsx')).UpdateWindowPage,
        },
      },
      {
        path: '/file-preview',
        lazy: {
          Component: async () =>
            (await import('../../classic-chat/preview-window/file-preview-page.tsx')).FilePreviewPage,
        },
      },
      openPlatformRoute,
      taskRoutes,
      { path: '*', Component: MissingPage },
    ],
  },
];
