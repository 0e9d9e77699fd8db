import type { RouteObject } from 'react-router';
import { lazyView } from '../shell/kit/lazy-view.tsx';

/**
 * Not by the routes' own `lazy`: every window starts on "/", and the router would load the chat before it draws anything,
 * even the login view.
 */
export const chatRoutes: RouteObject[] = [
  { path: '/', Component: lazyView(async () => (await import('./conversation/chat-home-page.tsx')).ChatHomePage) },
  { path: '/chat/:id', Component: lazyView(async () => (await import('./conversation/chat-page.tsx')).ChatPage) },
];
