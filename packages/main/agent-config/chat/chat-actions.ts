/*
 * Connects the actions that pages send to the chat services, and holds little logic itself.
 * Conversation and item requests go straight to the hub or the conversation API, and their results
 * become the replies. The two streaming actions share one local function, which pulls updates from
 * the engine and passes them through a sender back to the asking page. A feedback message must
 * first be stored as a new item, because the engine answers by item id. Registration runs once per
 * dispatcher and creates the microphone helper that both microphone actions share.
 */
import type { DesktopShell } from '@velmor/desktop-shell';
import type { ChatAnswerChunk, ChatUpdate } from '@velmor/shared/actions/cloud-chat';
import type { Logger } from '../../core/base/host-logger.ts';
import type { ActionDispatcher, ActionEvent } from '../../core/channel/action-dispatcher.ts';
import type { TemporaryFiles } from '../../core/storage/temporary-files.ts';
import type { CloudApi } from '../cloud/cloud-api.ts';
import { AnswerSender } from './answer-sender.ts';
import type { ChatEngine } from './chat-engine.ts';
import { audioToText, chatUploadFile, chooseChatFile } from './chat-files.ts';
import type { ConversationApi } from './conversation-api.ts';
import type { ConversationHub } from './conversation-hub.ts';
import { MicrophoneAccess } from './microphone-access.ts';

export interface ChatServices {
  conversationHub: ConversationHub;
  conversation: ConversationApi;
  chat: ChatEngine;
}

interface ChatActionNeeds extends ChatServices {
  cloudApi: CloudApi;
  shell: Pick<DesktopShell, 'dialogs'>;
  temporaryFiles: Pick<TemporaryFiles, 'delete'>;
  log: Logger;
}

/** The cloud chat of the pages: conversations, streamed answers, attachments and dictation. */
export function registerChatActions(actions: ActionDispatcher, needs: ChatActionNeeds): void {
  const { conversationHub, conversation, chat, cloudApi, shell, temporaryFiles, log } = needs;
  const microphone = new MicrophoneAccess(log);

  actions.on('getConversationList', ({ data }) => conversationHub.getConversationList(data));
  actions.on('loadMoreConversation', ({ data }) => conversationHub.loadMoreConversation(data));
  actions.on('deleteConversation', async (params) => {
    // Checked before the abort, so that a failed deletion leaves a running answer alone.
    const result = await conversationHub.deleteConversation(params);
    // The answer of a deleted conversation is not needed any more.
    if (result.code === 0) chat.abort(params.conversationId);
    return result;
  });
  actions.on('renameConversation', (params) => conversationHub.renameConversation(params));
  actions.on('createConversation', (params) => conversationHub.createConversation(params));
  actions.on('searchConversations', (params) => conversationHub.searchConversation(params));

  actions.on('getChatList', (params) => conversation.getChatList(params));
  actions.on('fetchUpOrDown', (params) => conversation.changeUpOrDown(params));
  actions.on('addNewChat', (params) => conversation.addNewChat(params));

  /** Sends the updates of the answer to the page that asked, under the name of its action. */
  async function answer(
    action: 'askQuestion' | 'feedbackChat',
    labels: Omit<ChatAnswerChunk, keyof ChatUpdate> & { timestamp: number },
    event: ActionEvent,
  ): Promise<void> {
    // The labels come back with every update, so the page can match it to its question. The sender
    // paces long answers: after one of 20,000 characters it waits 20 ms and keeps only the newest
    // update of that time, while a finishing update goes out at once.
    const sender = new AnswerSender((update) => event.reply(action, { ...update, ...labels }));
    // The action stays pending until the engine's stream ends, and an error thrown by the stream
    // rejects it.
    for await (const update of chat.processAgentAsk(labels.itemId)) sender.push(update);
  }
  actions.on('askQuestion', ({ params, event }) => {
    // Only the item id reaches the engine; the other fields are just echoed to the page.
    const { questionType, conversationId, itemId, timestamp, status } = params;
    return answer('askQuestion', { questionType, conversationId, itemId, timestamp, status }, event);
  });
  actions.on('feedbackChat', async ({ params: { conversationId, value, timestamp }, event }) => {
    // Read before the request below, so a chat added during the wait cannot change these values.
    // An empty list gives 0 and ''.
    const { questionType = 0, model = '' } = chat.chatList.at(-1) ?? {};
    const question = { question: value, answer: '', questionType: 0, conversationType: 0, search: 0, status: 0 };
    const { data } = await conversation.addNewChat({ ...question, conversationId, model });
    // No question has a negative id, so the engine answers with an error and the page knows that nothing was sent.
    const itemId = data?.itemId ?? -timestamp;
    // The replies carry the last chat's question type, although the feedback itself is stored with
    // type 0.
    await answer('feedbackChat', { questionType, conversationId, itemId, timestamp }, event);
  });
  actions.on('abortChat', () => chat.abort());

  actions.on('chooseChatFile', () => chooseChatFile(shell.dialogs));
  // The temporary file is deleted after a failed upload too, and the upload's own result or error
  // still reaches the caller.
  actions.on('chatUploadFile', (params) =>
    // The page asks once for each file, and from then on knows it by its key.
    chatUploadFile(params, cloudApi, log).finally(() => temporaryFiles.delete(params.filePath)),
  );
  actions.on('audioToText', (params) => audioToText(params, cloudApi));
  actions.on('system:askForMicrophoneAccess', () => microphone.askForAccess());
  actions.on('system:getMicrophoneAccessStatus', () => microphone.getStatus());
}
