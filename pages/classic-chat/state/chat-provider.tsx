import { createContext, type ReactNode, useEffect, useState } from 'react';
import { useLocation, useMatch, useNavigate } from 'react-router';
import { useStore } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import { useCompositionEnd } from '../../shell/base/composition.ts';
import { useStableCallback } from '../../shell/base/stable-callback.ts';
import { useAnalyticsEvents } from '../../shell/host/analytics/analytics-events.ts';
import { useHubEvent, useSignOut } from '../../shell/host/hub-event.ts';
import { useLayout } from '../../shell/state/layout-state.tsx';
import { useProvided } from '../../shell/state/provided.ts';
import { useLoginOpen } from '../../shell/state/user-provider.tsx';
import { useFileContext } from '../attachments/file-provider.tsx';
import { forgetFailedSpeech } from '../dictation/unfinished-speech.ts';
import { useConversation } from '../history/conversation-provider.tsx';
import { type ChatOperations, type ChatState, ClassicChat } from '../model/classic-chat.ts';

const ChatContext = createContext<ClassicChat | null>(null);

/** Holds the conversations of the cloud chat, so that answers continue while the user is on another page. */
export function ChatProvider({ children }: { children: ReactNode }) {
  const { model } = useLayout();
  const { isVisitor } = useLoginOpen();
  const { fileList, setFileList } = useFileContext();
  const { updateConversation } = useConversation();
  const analytics = useAnalyticsEvents();
  const navigate = useNavigate();
  const { key: visit } = useLocation();
  const conversationId = Number(useMatch('/chat/:id')?.params.id) || 0;

  const surroundings = {
    currentModel: useStableCallback(() => model?.model ?? ''),
    attachedFileKeys: useStableCallback(() => fileList.map(({ fileKey }) => fileKey)),
    removeAttachments: useStableCallback((sentKeys: string[]) =>
      setFileList(fileList.filter(({ fileKey }) => !sentKeys.includes(fileKey))),
    ),
    recordSentMessage: useStableCallback((chatId?: string) => analytics.chat.sendMessage('text', chatId)),
    currentVisit: useStableCallback(() => visit),
    compositionEnd: useCompositionEnd(),
    showNewConversation: useStableCallback(async (id: number, begunAt: string) => {
      // First, because the list scrolls to a new conversation only when that is the open one.
      if (begunAt === visit) await navigate(`/chat/${id}`, { flushSync: true });
      await updateConversation({});
    }),
  };
  const [chat] = useState(() => new ClassicChat(surroundings));

  useSignOut(() => chat.reset());
  useHubEvent('otherUserSignedIn', () => {
    chat.forgetTypedText();
    forgetFailedSpeech();
    // The next user cannot open the conversation. At once, so that it is not even tried.
    if (conversationId > 0) void navigate('/', { flushSync: true });
  });
  useEffect(() => {
    if (!isVisitor) chat.open(Math.max(conversationId, 0));
  }, [chat, conversationId, isVisitor]);

  return <ChatContext value={chat}>{children}</ChatContext>;
}

/**
 * Returns a part of the open conversation. The view renders only when that part changes, not with every piece of an
 * answer.
 */
export function useChatContext<Slice>(select: (value: ChatState & ChatOperations) => Slice): Slice {
  const chat = useProvided(ChatContext, 'useChatContext must be used within a ChatProvider');
  return useStore(chat.store, useShallow(select));
}
