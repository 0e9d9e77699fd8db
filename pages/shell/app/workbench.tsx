/*
 * Mounts the app's routes inside the kit's provider, on a hash router that the component creates
 * itself and disposes of when it unmounts.
 */
import { useEffect, useState } from 'react';
import { createHashRouter, RouterProvider } from 'react-router';
import { KitProvider } from '../kit/kit-provider.tsx';
import { appRoutes } from './app-routes.tsx';

/** Everything behind the login view. */
export function Workbench() {
  // The initialiser function keeps a rerender from building a second router, which would lose the
  // current location.
  const [router] = useState(() => createHashRouter(appRoutes));
  useEffect(() => () => router.dispose(), [router]);
  return (
    <KitProvider>
      <RouterProvider router={router} />
    </KitProvider>
  );
}
