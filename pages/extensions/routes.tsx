import type { RouteObject } from 'react-router';

/** The markets of the chat mode. Each page is loaded when its route is first shown. */
export const extensionRoutes: RouteObject[] = [];
