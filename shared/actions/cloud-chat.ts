import type { Send, UntypedRequests } from './action.ts';

/** `timestamp` names a stream: every chunk of the answer carries it back, and the last one has `finish`. */
type Streamed = { timestamp: number; [field: string]: unknown };

export interface CloudChatActions
  extends UntypedRequests<
    | 'getConversationList'
    | 'loadMoreConversation'
    | 'deleteConversation'
    | 'renameConversation'
    | 'createConversation'
    | 'searchConversations'
    | 'getChatList'
    | 'fetchUpOrDown'
    | 'addNewChat'
    | 'chooseChatFile'
    | 'chatUploadFile'
    | 'audioToText'
    | 'system:askForMicrophoneAccess'
    | 'system:getMicrophoneAccessStatus'
  > {
  askQuestion: Send<Streamed>;
  feedbackChat: Send<Streamed>;
  abortChat: Send;
}

export interface CloudChatMessages {
  askQuestion: Streamed;
  feedbackChat: Streamed;
  conversationListRecoveryRequested: Record<string, never>;
}
