import type { SearchResult } from '../search-result.ts';
import type { CloudResult, ImageFile } from './account.ts';
import type { PlainRequest, Request, Send } from './action.ts';

/** What a question holds. The pages choose 2 while an MCP service is enabled, and 5 while a linked app is. */
export const QuestionType = { text: 0, attachments: 1, mcp: 2, deepResearch: 3, linkedApp: 5 } as const;

/** Why there is no answer, or only a part of one. The host writes it in place of the answer, or below its part. */
export const AnswerFailure = {
  empty: '似乎遇到点问题，请稍后重试~',
  timeout: 'AI 响应超时，请稍后重试~',
  noModel: '模型未加载，请检查网络后重试~',
  network: '网络连接异常，请检查网络后重试~',
  service: 'AI 服务异常，请稍后重试~',
} as const;

/** One step of an answer's thinking panel. */
export interface AnswerStep {
  /** "thinking", "image", or "tool" for a web search. The cloud may add others. */
  type: string;
  message: string;
  name?: string;
  url?: string;
  createTime?: string;
}

/** A question of a cloud conversation with its answer, under the cloud's own names. */
export interface ChatItem {
  itemId: number;
  /** For attachments: the keys of the uploaded files, joined with ",". */
  question: string;
  /** May hold tool markup. */
  answer: string;
  conversationType: number;
  questionType: number;
  /** The name of the chat model that answers. */
  model: string;
  search: number;
  answerExtendList: AnswerStep[];
  conversationId: number;
  createTime: string;
  flag: number;
  generalOutline: string;
  searchResult: string;
  searchResultList: SearchResult[];
  /** 0 unanswered, 1 answered. */
  status: number;
  /** How long the model thought before the first text of its answer. */
  timeRange?: string;
}

/** A piece of a question or of an answer: text, or the call of a tool that was written into the text as markup. */
export interface ChatPart {
  type: 'text' | 'tool_use';
  /** The tool's tag; "" for text. */
  name: string;
  /** The tool's parameters by their tags. */
  params: Record<string, string>;
  content?: string;
  /** Its end is still to come. */
  partial: boolean;
  /** On the first part of an answer. */
  answerExtendList?: AnswerStep[];
  timeRange?: string;
  /** "agent" once the cloud has announced an agent's answer. */
  answerType?: string;
}

/** One bubble of a conversation. */
export interface ParsedEntry {
  role: 'user' | 'assistant';
  list: ChatPart[];
  status: number;
  questionType: number;
  conversationId: number;
  itemId: number;
  model: string;
  searchResultList: SearchResult[];
  outline: string;
}

/** A row of the conversation list. */
export interface ConversationSummary {
  conversationId: number;
  /** The title. */
  question: string;
  createTime: string | number;
}

/** One state of an answer that is being streamed. Each holds the whole answer so far. */
export interface ChatUpdate {
  res: ChatPart[];
  /** This is the last one. */
  finish: boolean;
  searchResultList: SearchResult[];
  outline: string;
}

/** An update with the labels by which the page knows it. */
export interface ChatAnswerChunk extends ChatUpdate {
  conversationId: number;
  /** Negative when the user's choice could not be sent as a question. */
  itemId: number;
  questionType: number;
  /** Set only for "askQuestion". */
  status?: number;
}

/** `timestamp` identifies a stream: every chunk of the answer contains it. */
type Streamed<Params> = Params & { timestamp: number };
/** The host answers a streamed action with messages of the same name. */
type StreamChunk = Streamed<ChatAnswerChunk>;

/** A question as a page adds it. Without `conversationId` it opens a conversation. */
export interface NewQuestion {
  question: string;
  answer: string;
  conversationType: number;
  questionType: number;
  model: string;
  search: number;
  status?: number;
  conversationId?: number;
}

/** A list of the cloud in pages. */
export interface CloudPage<Item> {
  items: Item[];
  total: number;
  hasMore: boolean;
}

interface Paging {
  page: number;
  pageSize: number;
}

/** A request that is sent to the cloud unchanged, and whose answer is returned unchanged. */
type CloudRequest<Params, Data = unknown> = PlainRequest<Params, CloudResult<Data>>;

export interface CloudChatActions {
  getConversationList: CloudRequest<{ data: Paging }, CloudPage<ConversationSummary>>;
  loadMoreConversation: CloudRequest<{ data: Paging }, CloudPage<ConversationSummary>>;
  deleteConversation: CloudRequest<{ conversationId: number }>;
  /** `question` is the new title. */
  renameConversation: CloudRequest<{ conversationId: number; question: string }>;
  createConversation: CloudRequest<NewQuestion, { conversationId: number; questionId: number }>;
  searchConversations: CloudRequest<Record<string, unknown>>;

  getChatList: CloudRequest<
    Paging & { conversationId: number },
    Omit<CloudPage<ChatItem>, 'total'> & { parsedList: ParsedEntry[] }
  >;
  fetchUpOrDown: CloudRequest<{ questionId: number; upOrDown: 'up' | 'down' }>;
  addNewChat: Request<NewQuestion, NewQuestion & { itemId: number }>;
  /** Answers the last question of the conversation that was loaded last. The parameters only label the chunks. */
  askQuestion: Send<Streamed<Pick<ChatItem, 'questionType' | 'conversationId' | 'itemId' | 'status'>>>;
  /** Adds the user's choice as a new question, and answers it. */
  feedbackChat: Send<Streamed<{ conversationId: number; value: string }>>;
  abortChat: Send;

  /** `data` is null when the user has chosen no file. */
  chooseChatFile: Request<undefined, ImageFile>;
  chatUploadFile: CloudRequest<{ filePath: string }, { fileKey: string }>;
  audioToText: CloudRequest<{ buffer: Uint8Array; mimeType: string; fileName: string }, { text: string }>;
  'system:askForMicrophoneAccess': Request<undefined, boolean>;
  'system:getMicrophoneAccessStatus': Request<undefined, string>;
}

export interface CloudChatMessages {
  askQuestion: StreamChunk;
  feedbackChat: StreamChunk;
  conversationListRecoveryRequested: Record<string, never>;
}
