/*
 * Sets up the page shell and analytics debugging, then renders the routes into the root element,
 * with paths read from the URL hash.
 */
import './page.css';
import { createRoot } from 'react-dom/client';
import { createHashRouter, RouterProvider } from 'react-router';
import { publishAnalyticsDebugging } from '../host/analytics/tracker-client.ts';
import { installPageShell } from '../host/page-shell.ts';
import { appRoutes } from './app-routes.tsx';

installPageShell();
publishAnalyticsDebugging();
createRoot(document.getElementById('root') as HTMLElement).render(
  <RouterProvider router={createHashRouter(appRoutes)} />,
);
