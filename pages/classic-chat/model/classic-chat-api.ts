import type { AccountActions } from '@velmor/shared/actions/account';
import type { ChatAnswerChunk, ChatItem, CloudChatActions, ParsedEntry } from '@velmor/shared/actions/cloud-chat';
import { type CallOptions, callHost, sendToHost, streamFromHost } from '../../shell/host/page-bridge.ts';

type Actions = CloudChatActions & AccountActions;
type ParamsFor<Name extends keyof Actions> = Actions[Name]['params'];

/** The user's choice in an interactive part of an answer, with the message that contains the part. */
export type ChatFeedback = ParsedEntry & { value: string; type: string };

/** Questions, answers and attachments of the cloud chat, through the host. */
export const classicChatApi = {
  getChatList: (params: ParamsFor<'getChatList'>, options?: CallOptions) => callHost('getChatList', params, options),
  addNewChat: (params: ParamsFor<'addNewChat'>, options?: CallOptions) => callHost('addNewChat', params, options),
  fetchUpOrDown: (params: ParamsFor<'fetchUpOrDown'>) => callHost('fetchUpOrDown', params),
  // The bridge does not check the streamed values. Their type is the one that the host declares.
  askQuestion: (item: ChatItem) => streamFromHost('askQuestion', item) as AsyncIterable<unknown> as Answer,
  feedbackChat: (feedback: ChatFeedback) =>
    streamFromHost('feedbackChat', feedback) as AsyncIterable<unknown> as Answer,
  abortChat: () => sendToHost('abortChat'),

  chooseChatFile: () => callHost('chooseChatFile'),
  /** "" for a file that exists only in memory. */
  localPathOf: async (file: File) => (await window.hostBridge?.getFilePath(file)) ?? '',
  clipboardUpload: () => callHost('clipboardUpload'),
  chatUploadFile: (params: ParamsFor<'chatUploadFile'>, options?: CallOptions) =>
    callHost('chatUploadFile', params, options),
  fetchFileMeta: (params: ParamsFor<'fetchFileMeta'>, options?: CallOptions) =>
    callHost('fetchFileMeta', params, options),
  cfileDownload: (params: ParamsFor<'cfileDownload'>, options?: CallOptions) =>
    callHost('cfileDownload', params, options),
  writePastedFile: (params: ParamsFor<'writePastedFile'>) => callHost('writePastedFile', params),
  deletePastedFile: (params: ParamsFor<'deletePastedFile'>) => callHost('deletePastedFile', params),
};

type Answer = AsyncIterable<ChatAnswerChunk>;

/** The user's list of conversations. */
export const classicConversationApi = {
  getConversationList: (data: ParamsFor<'getConversationList'>['data'], options?: CallOptions) =>
    callHost('getConversationList', { data }, options),
  createConversation: (params: ParamsFor<'createConversation'>) => callHost('createConversation', params),
  renameConversation: (params: ParamsFor<'renameConversation'>) => callHost('renameConversation', params),
  deleteConversation: (params: ParamsFor<'deleteConversation'>) => callHost('deleteConversation', params),
};
