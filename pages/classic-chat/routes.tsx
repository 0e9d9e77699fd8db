import type { RouteObject } from 'react-router';
import { lazyView } from '../shell/kit/lazy-view.tsx';

/**
 * Not loaded by the routes' own `lazy`: every window starts on "/", so the router would wait for the chat before it
 * shows anything, even the login view.
 */
const ChatPages = lazyView(async () => (await import('./conversation/chat-pages.tsx')).ChatPages);

export const chatRoutes: RouteObject[] = [
  { path: '/', Component: ChatPages },
  { path: '/chat/:id', Component: ChatPages },
];
