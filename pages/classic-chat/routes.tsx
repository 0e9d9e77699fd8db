import type { RouteObject } from 'react-router';
import { lazyView } from '../shell/kit/lazy-view.tsx';

/**
 * Not loaded by the routes' own `lazy`: every window starts on "/", so the router would wait for the chat before it
 * shows anything, even the login view.
 */
export const chatRoutes: RouteObject[] = [
  { path: '/', Component: lazyView(async () => (await import('./conversation/chat-home-page.tsx')).ChatHomePage) },
  { path: '/chat/:id', Component: lazyView(async () => (await import('./conversation/chat-page.tsx')).ChatPage) },
];
