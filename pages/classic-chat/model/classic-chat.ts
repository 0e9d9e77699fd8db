import {
  type ChatAnswerChunk,
  type ChatItem,
  type ChatPart,
  type NewQuestion,
  type ParsedEntry,
  QuestionType,
} from '@velmor/shared/actions/cloud-chat';
import type { SearchResult } from '@velmor/shared/search-result';
import { partsOfWholeText } from '@velmor/shared/tool-tags';
import { createStore } from 'zustand/vanilla';
import { SILENT } from '../../shell/host/page-bridge.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { readUnsentText, writeUnsentText } from '../../shell/host/unsent-texts.ts';
import { type ChatFeedback, classicChatApi, classicConversationApi } from './classic-chat-api.ts';
import { failed } from './failed.ts';
import { appendParsedEntry, emptyChatItem, mergeParsedEntries } from './parsed-entries.ts';

export interface ChatState {
  /** Whether the open conversation's questions have been loaded. */
  phase: 'loading' | 'ready' | 'failed';
  /** The newest questions of the open conversation. */
  chatList: ChatItem[];
  /** Whether the cloud has earlier questions than those that have been loaded. */
  hasMore: boolean;
  /** The messages of the open conversation. */
  parsedList: readonly ParsedEntry[];
  /** The answer that is being streamed in the open conversation, or an empty list. */
  typingChat: readonly ChatPart[];
  typingSearchResultList: SearchResult[];
  typingOutline: string;
  isTyping: boolean;
  /** The composer's text. Like the attachments, it stays when the user opens another conversation. */
  typedText: string;
  /** The question that is being sent, or "". It has left the composer, and returns there if it cannot be sent. */
  sendingText: string;
}

export interface ChatOperations {
  editTypedText(change: (text: string) => string): void;
  /** Sends the composer's text with `ask`, and puts it back before what was typed since if `ask` resolves to false. */
  sendTypedText(ask: (question: string) => Promise<boolean>): Promise<void>;
  /** Sets the list, and asks its last question if that has no answer. */
  setChatList(chatList: ChatItem[]): void;
  /** Creates a conversation with its first question. Resolves to false when the question was not sent. */
  saveChat(question: string, options?: SendOptions): Promise<boolean>;
  /** Asks in the open conversation. Resolves to false when the question was not sent. */
  addChat(question: string, options?: SendOptions): Promise<boolean>;
  /** Stops the answer of the open conversation. The received part is kept. */
  abortChat(): void;
  /** Sends the user's choice in an interactive part of an answer, and shows the reply. */
  handleFeedback(feedback: ChatFeedback): Promise<void>;
  /** Loads the open conversation again. */
  reload(): void;
  /** Adds the next earlier messages of the open conversation. */
  loadEarlier(): Promise<void>;
}

export interface SendOptions {
  conversationType?: number;
  questionType?: number;
  model?: string;
}

/** What the chat needs from the page. The functions never change. */
export interface ChatSurroundings {
  /** The name of the chosen chat model, or "". */
  currentModel(): string;
  /** The keys of the uploaded attachments of the next question. */
  attachedFileKeys(): string[];
  /** Removes the sent attachments. Those that the user has added since belong to the next question. */
  removeAttachments(sentKeys: string[]): void;
  recordSentMessage(conversationId?: string): void;
  /** Names the visit to the page that is open. Every navigation begins another one. */
  currentVisit(): string;
  /** Resolves when no input method composes a word. If its field changed or went away, the word would be broken off. */
  compositionEnd(): Promise<void>;
  /** Opens the conversation if the user is still on the page where it was begun. */
  showNewConversation(conversationId: number, begunAt: string): void;
}

interface RunningAnswer {
  parts: ChatPart[];
  searchResultList: SearchResult[];
  outline: string;
  /** The id in the latest chunk; 0 before the first one. */
  itemId: number;
}

const PAGE_SIZE = 10;
const NOTHING: readonly never[] = [];

/** The placeholder until the first piece of an answer arrives. */
const THINKING: ChatPart = { type: 'text', name: '', params: {}, content: '', partial: true, answerType: 'agent' };

/** Under this name the composer's text is stored, for a reload and the next start. */
const STORED_NAME = 'chat';

const EMPTY: ChatState = {
  phase: 'ready',
  chatList: [],
  hasMore: false,
  parsedList: NOTHING,
  typingChat: NOTHING,
  typingSearchResultList: [],
  typingOutline: '',
  isTyping: false,
  typedText: '',
  sendingText: '',
};

/**
 * The conversations of the cloud chat in this window. One of them is open. The answers of the others continue in the
 * background.
 */
export class ClassicChat {
  readonly store = createStore<ChatState & ChatOperations>(() => ({
    ...EMPTY,
    typedText: String(readUnsentText(STORED_NAME) ?? ''),
    editTypedText: (change) => this.store.setState(({ typedText }) => ({ typedText: change(typedText) })),
    sendTypedText: (ask) => this.sendTypedText(ask),
    setChatList: (chatList) => this.setChatList(chatList),
    saveChat: (question, options) => this.saveChat(question, options),
    addChat: (question, options) => this.addChat(question, options),
    abortChat: () => this.abortChat(),
    handleFeedback: (feedback) => this.handleFeedback(feedback),
    reload: () => this.open(this.openId),
    loadEarlier: () => this.loadEarlier(),
  }));
  private openId = 0;
  private loadedPages = 0;
  private loadingEarlier = false;
  private nextFrame: number | undefined;
  private loading: Promise<void> = Promise.resolve();
  private readonly entries = new Map<number, ParsedEntry[]>();
  /** An answer runs exactly while its conversation is listed here. */
  private readonly runningAnswers = new Map<number, RunningAnswer>();
  /**
   * The conversations whose last question was answered in this window. The question must not be asked again, even if
   * the cloud has failed to store the answer.
   */
  private readonly answeredHere = new Set<number>();

  constructor(private readonly surroundings: ChatSurroundings) {
    this.store.subscribe((state, before) => {
      const text = unsentText(state);
      if (text !== unsentText(before)) writeUnsentText(STORED_NAME, text || null);
    });
  }

  /** Shows a conversation, or none for 0. If its last question has no answer, the question is asked. */
  open(conversationId: number): void {
    this.openId = conversationId;
    this.store.setState({ chatList: [], hasMore: false, phase: conversationId ? 'loading' : 'ready' });
    this.publish();
    if (conversationId) this.loading = this.loadChatList(conversationId);
  }

  /** Clears everything but the composer's text and the question that is being sent, when the cloud's session has ended. */
  reset(): void {
    if (this.runningAnswers.size > 0) classicChatApi.abortChat();
    for (const held of [this.entries, this.runningAnswers, this.answeredHere]) held.clear();
    this.openId = 0;
    this.store.setState(({ typedText, sendingText }) => ({ ...EMPTY, typedText, sendingText }));
  }

  forgetTypedText(): void {
    this.store.setState({ typedText: '', sendingText: '' });
  }

  private async sendTypedText(ask: (question: string) => Promise<boolean>): Promise<void> {
    const { typedText: question } = this.store.getState();
    // At once, so that the next question can be typed meanwhile.
    this.store.setState({ typedText: '', sendingText: question });
    let sent = false;
    try {
      sent = await ask(question);
    } finally {
      if (!sent) await this.surroundings.compositionEnd();
      const state = this.store.getState();
      // Another user may have signed in meanwhile, who must not see the question.
      if (state.sendingText === question)
        this.store.setState({ typedText: sent ? state.typedText : unsentText(state), sendingText: '' });
    }
  }

  private setChatList(chatList: ChatItem[]): void {
    this.store.setState({ chatList });
    this.askPendingQuestion();
  }

  private async saveChat(question: string, options: SendOptions = {}): Promise<boolean> {
    const { attachedFileKeys, removeAttachments, recordSentMessage, showNewConversation } = this.surroundings;
    const begunAt = this.surroundings.currentVisit();
    recordSentMessage();
    const typed = this.newQuestion(question, options);
    const files = attachedFileKeys();
    const first = files.length > 0 ? attachmentsOf(typed, files) : typed;
    const created = await classicConversationApi.createConversation(first);
    const conversationId = created.data?.conversationId;
    if (created.code !== 0 || !conversationId) return failed(created.msg);

    let sent = true;
    if (files.length > 0) {
      removeAttachments(files);
      const { code } = await classicChatApi.addNewChat({ ...typed, conversationId }, SILENT);
      sent = code === 0 || failed();
    }
    // The conversation's page has a field of its own.
    await this.surroundings.compositionEnd();
    showNewConversation(conversationId, begunAt);
    return sent;
  }

  private async addChat(question: string, options: SendOptions = {}): Promise<boolean> {
    const { attachedFileKeys, removeAttachments, recordSentMessage } = this.surroundings;
    const conversationId = this.openId;
    // The model gets the questions that the host has loaded. Without them it would answer the new one out of context.
    if (this.store.getState().phase === 'failed') this.open(conversationId);
    // Wait for a running load, whose list would lack the new question.
    await this.loading;
    if (conversationId === this.openId && this.store.getState().phase === 'failed') return false;
    // The load may have found a question without an answer, which is asked first.
    if (this.runningAnswers.has(conversationId)) return false;
    this.answeredHere.delete(conversationId);
    recordSentMessage(String(conversationId));
    const typed = { ...this.newQuestion(question, { ...options, conversationType: 0 }), conversationId };
    const files = attachedFileKeys();
    if (files.length > 0) {
      if (!(await this.add({ ...attachmentsOf(typed, files), conversationId, status: 1 }))) return false;
      removeAttachments(files);
    }
    return this.add(typed);
  }

  private abortChat(): void {
    const conversationId = this.openId;
    const running = this.runningAnswers.get(conversationId);
    this.runningAnswers.delete(conversationId);
    this.answeredHere.delete(conversationId);
    classicChatApi.abortChat();
    const { chatList } = this.store.getState();
    const last = chatList.at(-1);
    if (running) this.addAnswer(conversationId, running, last);
    if (last?.status === 0) this.store.setState({ chatList: [...chatList.slice(0, -1), { ...last, status: 1 }] });
    this.publish();
  }

  private async handleFeedback(feedback: ChatFeedback): Promise<void> {
    const { conversationId, value } = feedback;
    if (this.runningAnswers.has(conversationId)) return;
    const item = this.store.getState().chatList.at(-1);
    const { model = '', questionType = QuestionType.mcp } = item ?? {};
    await this.follow(conversationId, { model, questionType }, classicChatApi.feedbackChat(feedback), value);
  }

  private newQuestion(question: string, options: SendOptions): NewQuestion {
    const {
      conversationType = 0,
      questionType = QuestionType.text,
      model = this.surroundings.currentModel(),
    } = options;
    return { question, answer: '', conversationType, questionType, model, search: 0 };
  }

  private async loadChatList(conversationId: number): Promise<void> {
    const reply = await classicChatApi
      .getChatList({ page: 1, pageSize: PAGE_SIZE, conversationId })
      .catch((error: unknown) => rendererLogger.error('[ClassicChat] load failed:', error));
    const data = reply?.code === 0 ? reply.data : null;
    if (data) {
      this.entries.set(conversationId, mergeParsedEntries(this.entries.get(conversationId) ?? [], data.parsedList));
    }
    // The user may have opened another conversation meanwhile.
    if (conversationId !== this.openId) return;
    this.publish();
    if (!data) return this.store.setState({ phase: 'failed' });
    this.loadedPages = 1;
    this.store.setState({ phase: 'ready', hasMore: data.hasMore });
    this.setChatList(data.items);
  }

  private async loadEarlier(): Promise<void> {
    const { openId: conversationId, loading } = this;
    if (!this.store.getState().hasMore || this.loadingEarlier) return;
    this.loadingEarlier = true;
    // Questions that have been added since then move the earlier ones to later pages, so none is left out.
    const page = this.loadedPages + 1;
    const reply = await classicChatApi
      .getChatList({ page, pageSize: PAGE_SIZE, conversationId }, SILENT)
      .catch((error: unknown) => rendererLogger.error('[ClassicChat] load failed:', error));
    this.loadingEarlier = false;
    // The conversation may have been opened anew meanwhile.
    if (loading !== this.loading) return;
    if (reply?.code !== 0 || !reply.data) {
      failed();
      return;
    }
    this.loadedPages = page;
    this.entries.set(conversationId, mergeParsedEntries(this.entries.get(conversationId) ?? [], reply.data.parsedList));
    this.store.setState({ hasMore: reply.data.hasMore });
    this.publish();
  }

  /** Adds a question to its conversation, both in the cloud and in this window. */
  private async add(question: NewQuestion & { conversationId: number }): Promise<boolean> {
    const { data } = await classicChatApi.addNewChat(question, SILENT);
    if (!data) return failed();
    const { conversationId } = question;
    const item = { ...emptyChatItem, ...question, ...data };
    this.addEntry({ ...entryOf(item), role: 'user', list: [textPart(question.question)] });
    if (conversationId === this.openId) this.setChatList([...this.store.getState().chatList, item]);
    return true;
  }

  private askPendingQuestion(): void {
    const item = this.store.getState().chatList.at(-1);
    if (item?.status !== 0) return;
    const conversationId = item.conversationId || this.openId;
    if (this.runningAnswers.has(conversationId) || this.answeredHere.has(conversationId)) return;
    void this.follow(conversationId, item, classicChatApi.askQuestion(item));
  }

  /** @param value The user's choice, when the host turns it into a question. */
  private async follow(
    conversationId: number,
    item: Pick<ChatItem, 'model' | 'questionType'>,
    chunks: AsyncIterable<ChatAnswerChunk>,
    value?: string,
  ): Promise<void> {
    const running: RunningAnswer = { parts: [THINKING], searchResultList: [], outline: '', itemId: 0 };
    this.runningAnswers.set(conversationId, running);
    this.publish();
    // False after a stop, when the conversation may already have its next answer, and after a sign-out.
    const isCurrent = () => this.runningAnswers.get(conversationId) === running;
    const { entries } = this;
    try {
      for await (const { res, finish, searchResultList, outline, itemId } of chunks) {
        if (itemId < 0) {
          failed();
          break;
        }
        const isFirst = running.itemId === 0;
        Object.assign(running, { parts: res, searchResultList, outline, itemId });
        if (isFirst && value !== undefined && entries.has(conversationId)) {
          const choice = { ...entryOf({ ...item, conversationId, itemId, status: 1 }), list: [textPart(value)] };
          this.addEntry({ ...choice, role: 'user' });
        }
        if (finish && entries.has(conversationId)) this.addAnswer(conversationId, running, item);
        if (!isCurrent()) continue;
        if (!finish) {
          this.publishWithNextFrame();
          continue;
        }
        this.runningAnswers.delete(conversationId);
        this.answeredHere.add(conversationId);
        this.publish();
      }
    } catch (error) {
      rendererLogger.error('[ClassicChat] answer failed:', error);
    } finally {
      if (isCurrent()) {
        this.runningAnswers.delete(conversationId);
        this.publish();
      }
    }
  }

  /** Adds the answer to its conversation, unless it was stopped before its first word. */
  private addAnswer(
    conversationId: number,
    { parts, searchResultList, outline, itemId }: RunningAnswer,
    { model = '', questionType = QuestionType.text }: Partial<ChatItem> = {},
  ): void {
    if (!parts[0]?.content?.trim()) return;
    const entry = entryOf({ model, questionType, conversationId, itemId, status: 1 });
    this.addEntry({ ...entry, role: 'assistant', list: withTools(parts), searchResultList, outline });
  }

  private addEntry(entry: ParsedEntry): void {
    this.entries.set(entry.conversationId, appendParsedEntry(this.entries.get(entry.conversationId) ?? [], entry));
    this.publish();
  }

  /** Publishes at most once a frame, because updates may come faster and each contains the whole answer. */
  private publishWithNextFrame(): void {
    this.nextFrame ??= requestAnimationFrame(() => {
      this.nextFrame = undefined;
      this.publish();
    });
  }

  /** Updates the store with the messages and the running answer of the open conversation. */
  private publish(): void {
    const answer = this.runningAnswers.get(this.openId);
    this.store.setState({
      parsedList: this.entries.get(this.openId) ?? NOTHING,
      typingChat: answer?.parts ?? NOTHING,
      typingSearchResultList: answer?.searchResultList ?? EMPTY.typingSearchResultList,
      typingOutline: answer?.outline ?? '',
      isTyping: answer !== undefined,
    });
  }
}

/** The question that is being sent, and below it what was typed since. */
function unsentText({ sendingText, typedText }: Pick<ChatState, 'sendingText' | 'typedText'>): string {
  return [sendingText, typedText].filter(Boolean).join('\n');
}

function attachmentsOf(question: NewQuestion, fileKeys: string[]): NewQuestion {
  return { ...question, question: fileKeys.join(','), questionType: QuestionType.attachments };
}

function entryOf({
  itemId,
  conversationId,
  questionType,
  model,
  status,
}: Pick<ChatItem, 'itemId' | 'conversationId' | 'questionType' | 'model' | 'status'>) {
  return { itemId, conversationId, questionType, model, status, searchResultList: [], outline: '' };
}

/**
 * Splits a text into its parts, because the tool calls of an answer are tags in its text.
 * @param split `parseToolTags` for an answer that is still growing.
 */
export function withTools(parts: readonly ChatPart[], split = partsOfWholeText): ChatPart[] {
  return parts.flatMap((part) => {
    const [first, ...tools] = split(part.content ?? '');
    return first ? [{ ...part, content: first.content }, ...tools] : part;
  });
}

function textPart(content: string): ChatPart {
  return { type: 'text', name: '', params: {}, content, partial: false };
}
