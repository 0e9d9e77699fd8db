/*
 * Starts the page: runs the shell's installers, then draws the app's routes into the root element,
 * with the current route kept in the hash of the address.
 */
import './page.css';
import { createRoot } from 'react-dom/client';
import { createHashRouter } from 'react-router';
import { RouterProvider } from 'react-router/dom';
import { installLightCopying } from '../shell/base/light-copying.ts';
import { publishAnalyticsDebugging } from '../shell/host/analytics/tracker-client.ts';
import { installPageShell } from '../shell/host/page-shell.ts';
import { appRoutes } from './app-routes.tsx';

installPageShell();
installLightCopying();
publishAnalyticsDebugging();
// The cast only satisfies the type checker. `createRoot` throws if the document has no element
// with the id "root".
createRoot(document.getElementById('root') as HTMLElement).render(
  <RouterProvider router={createHashRouter(appRoutes)} />,
);
