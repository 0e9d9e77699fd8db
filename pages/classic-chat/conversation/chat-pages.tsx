import { useEffect } from 'react';
import { useParams } from 'react-router';
import { lazyView } from '../../shell/kit/lazy-view.tsx';
import { ChatHomePage } from './chat-home-page.tsx';

const ChatPage = lazyView(async () => (await import('./chat-page.tsx')).ChatPage);

/** The start page, or the conversation of the route. */
export function ChatPages() {
  // The first question leads there, and what is typed while the page still loads would be lost.
  useEffect(() => ChatPage.preload(), []);
  return useParams().id === undefined ? <ChatHomePage /> : <ChatPage />;
}
