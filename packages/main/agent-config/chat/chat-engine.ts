import {
  AnswerFailure,
  type ChatItem,
  type ChatPart,
  type ChatUpdate,
  type ParsedEntry,
  QuestionType,
} from '@velmor/shared/actions/cloud-chat';
import { closeCodeBlock } from '@velmor/shared/code-blocks';
import { isToolResult, partsOfWholeText } from '@velmor/shared/tool-tags';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import type { CloudApi } from '../cloud/cloud-api.ts';
import type { GlobalManager } from '../cloud/global-manager.ts';
import type { AnswerFile, UnstoredAnswer } from './answer-file.ts';
import { AnswerHolder, type ParsedAnswer } from './answer-holder.ts';
import { formatDuration } from './duration-text.ts';
import { fetchAsk } from './fetch-ask.ts';

/** A question as the cloud lists it. Fields that are not needed to answer it may be missing. */
export type ChatQuestion = Partial<ChatItem> & Pick<ChatItem, 'itemId' | 'question' | 'status'>;

/** What arrived of an answer before the connection was lost, and how the user was told of that. */
interface InterruptedAnswer {
  part: string;
  timeRange: string;
  failure: string;
}

export interface ChatEngineNeeds {
  cloudApi: Pick<CloudApi, 'put'>;
  models: Pick<GlobalManager, 'refreshModelList'>;
  answerFile: AnswerFile;
  accountOrigin: string;
  currentToken: () => string | null;
  /** The phone number of the signed-in user. */
  currentPhone: () => string | null;
  log: Logger;
}

const PREVIEW_LENGTH = 20;
const STORE_AGAIN_MS = 30_000;
/** A choice between the model's options as earlier versions stored it, alone or as the result of a tool. */
const STORED_CHOICE = /^([\s\S]*?)<answer>((?:(?!<\/?answer>)[\s\S])*)<\/answer>\s*$/;
const ASKED_AGAIN = 'asked again';

/** Holds the questions of the open conversation, and gets an answer to the last one. */
export class ChatEngine {
  chatList: ChatQuestion[] = [];
  /** The conversation of these questions. */
  private openId: number | undefined;
  /** The answers in progress. The user may ask in several conversations at the same time. */
  private readonly running = new Map<AbortController, ChatQuestion>();
  /** The answers of all users that the cloud has not stored yet, by the ids of their questions. */
  private readonly unstored = new Map<number, UnstoredAnswer>();
  private storeTimer: NodeJS.Timeout | undefined;
  /**
   * The questions with the part of an answer that arrived before the connection was lost. Such a question is asked
   * again when its conversation is opened, unless the user has continued the conversation with the next one.
   */
  private readonly interrupted = new Map<number, InterruptedAnswer>();

  constructor(private readonly needs: ChatEngineNeeds) {
    for (const answer of needs.answerFile.read()) this.unstored.set(answer.question.itemId, answer);
    this.storeAgainLater();
  }

  /** Stops the answer of a conversation, the open one unless another is named. What has arrived of it is kept. */
  abort(conversationId = this.openId): void {
    for (const [ask, question] of this.running) {
      if (conversationId === undefined || question.conversationId === conversationId) ask.abort();
    }
  }

  /**
   * Empties the list until the new questions are loaded, so that no question of the previous conversation is answered.
   */
  open(conversationId: number): void {
    if (!this.isOpen(conversationId)) this.chatList = [];
    this.openId = conversationId;
  }

  private isOpen(conversationId: number | undefined): boolean {
    return this.openId === undefined || conversationId === this.openId;
  }

  /** Adds a question, unless the user has opened another conversation meanwhile. */
  addChat(question: ChatQuestion): void {
    if (!this.isOpen(question.conversationId)) return;
    const previous = this.chatList.at(-1);
    const interrupted = previous && this.interrupted.get(previous.itemId);
    if (interrupted) {
      const { timeRange } = interrupted;
      // Without its last line, the part would look like a whole answer, to the model too.
      void this.updateChat({ ...previous, status: 1, answer: interruptedText(interrupted), timeRange });
    }
    this.chatList = [...this.chatList, question];
  }

  /** The number of answers in progress. */
  get runningCount(): number {
    return this.running.size;
  }

  /**
   * Stores an answer in the cloud. While the cloud cannot be reached or the user is signed out, the answer is kept here,
   * also for the next start of the program, and sent again.
   */
  async updateChat(question: ChatQuestion, phone = this.needs.currentPhone()): Promise<void> {
    this.chatList = this.chatList.map((each) => (each.itemId === question.itemId ? question : each));
    this.interrupted.delete(question.itemId);
    this.unstored.set(question.itemId, { question, phone });
    await this.storeAnswers();
  }

  /** Sends the answers that the cloud has not stored yet. */
  async storeAnswers(): Promise<void> {
    clearTimeout(this.storeTimer);
    this.keepForNextStart();
    for (const [id, answer] of this.unstored) {
      // The cloud takes an answer only from the user who has asked.
      if (answer.phone !== this.needs.currentPhone()) continue;
      const { code, httpStatus = 0 } = await this.needs.cloudApi.put('/api/v1/conversation/question', answer.question);
      const isSessionOver = code === 401 || httpStatus === 401;
      const mayPass = isSessionOver || (code === -1 && (httpStatus < 400 || httpStatus >= 500));
      if (!mayPass && this.unstored.get(id) === answer) this.unstored.delete(id);
    }
    this.keepForNextStart();
    this.storeAgainLater();
  }

  private keepForNextStart(): void {
    this.needs.answerFile.write([...this.unstored.values()]);
  }

  private storeAgainLater(): void {
    clearTimeout(this.storeTimer);
    if (this.unstored.size === 0) return;
    this.storeTimer = setTimeout(() => void this.storeAnswers(), STORE_AGAIN_MS).unref();
  }

  /** Adds the answers that the cloud has not stored yet to the questions that it lists. */
  withUnstoredAnswers(questions: ChatItem[]): ChatItem[] {
    const phone = this.needs.currentPhone();
    return questions.map((question) => {
      const answer = this.unstored.get(question.itemId);
      return answer?.phone === phone ? { ...question, ...answer.question } : question;
    });
  }

  /** Converts the questions of a conversation into the form that the cloud's "ask" service expects. */
  buildMessages(questions = this.chatList): object[] {
    return questions.flatMap(({ question, questionType, answer, status, model, search }) => [
      questionType === QuestionType.attachments
        ? { role: 'file', content: question }
        : { role: 'user', content: question, model, search },
      ...(status === 1 && answer ? [{ role: 'assistant', content: answer, model, search }] : []),
    ]);
  }

  /** The name of the model that answers. Without a chosen model, the first one that the cloud lists. */
  async resolveRequestModel(question: ChatQuestion): Promise<string> {
    const { log, models } = this.needs;
    const chosen = question.model?.trim();
    if (chosen) return chosen;
    log.warn('[对话] 当前模型为空，重新获取模型列表');
    const { data } = await models.refreshModelList();
    const found = data?.map(({ model }) => model?.trim()).find((model) => model);
    if (!found) throw new Error('MODEL_UNAVAILABLE: failed to refresh model list');
    question.model = found;
    log.info(`[对话] 已恢复模型: ${found}`);
    return found;
  }

  /**
   * Gets an answer to the last question. Never throws: a failure becomes the last update.
   * @param itemId The question that the page means. If the user has opened another conversation since, the question is
   * not asked.
   */
  async *processAgentAsk(itemId?: number): AsyncGenerator<ChatUpdate> {
    const questions = this.chatList;
    const question = questions.at(-1);
    if (!question || (itemId && itemId !== question.itemId)) {
      this.needs.log.warn('[对话] 没有可以回答的问题');
      yield lastUpdate(failedAnswer(AnswerFailure.empty));
      return;
    }
    this.needs.log.info(`[对话] 用户发送: ${previewOf(textOf(question))}`);
    const ask = new AbortController();
    // A page that was reloaded asks its open question again.
    for (const [earlier, asked] of this.running) if (asked.itemId === question.itemId) earlier.abort(ASKED_AGAIN);
    this.running.set(ask, question);
    let received: ChatPart | undefined;
    try {
      for await (const update of this.answer(question, questions, ask.signal)) {
        const [part] = update.res;
        // A further attempt begins again, and may break off earlier than the one before.
        if (part?.content && part.content.length >= (received?.content?.length ?? 0)) received = part;
        yield update;
      }
    } catch (error) {
      this.needs.log.error(`[对话] AI 请求失败: ${messageOf(error)}`);
      // The user may be reading what has arrived before the connection broke.
      const failure = failureText(messageOf(error));
      const arrived = { part: received?.content ?? '', timeRange: received?.timeRange ?? '' };
      const earlier = this.interrupted.get(question.itemId);
      const longest = earlier && earlier.part.length >= arrived.part.length ? earlier : arrived;
      const interrupted = { ...longest, failure };
      if (interrupted.part) this.interrupted.set(question.itemId, interrupted);
      yield lastUpdate(failedAnswer(interruptedText(interrupted)));
    } finally {
      this.running.delete(ask);
    }
  }

  /** What an interrupted answer to the question has received. */
  private partOf({ itemId }: ChatQuestion): string {
    return this.interrupted.get(itemId)?.part ?? '';
  }

  private async *answer(
    question: ChatQuestion,
    questions: ChatQuestion[],
    signal: AbortSignal,
  ): AsyncGenerator<ChatUpdate> {
    const { log, accountOrigin, currentToken, currentPhone } = this.needs;
    const start = Date.now();
    const phone = currentPhone();
    let holder = new AnswerHolder(question);
    /** The last attempt that broke off after text had arrived. The page shows it until the next attempt has text. */
    let broken: AnswerHolder | undefined;
    const onRetry = () => {
      if (hasText(holder)) broken = holder;
      holder = new AnswerHolder(question);
    };

    const model = await this.resolveRequestModel(question);
    const { itemId: questionId, search } = question;
    const body = { messages: this.buildMessages(questions), questionId, model, search };
    const address = new URL('/api/v1/ask', accountOrigin).href;
    for await (const event of fetchAsk(address, body, { token: currentToken(), signal, onRetry, log })) {
      if (signal.aborted) break;
      const answer = holder.parseAgentAnswer(event);
      answer.partial = !hasText(holder);
      if (!answer.partial) answer.timeRange ??= formatDuration(start, Date.now());
      yield { ...lastUpdate(answer, holder), finish: false };
    }

    // The user may have stopped a further attempt before it had as much text as the one before.
    if (broken && (!hasText(holder) || (signal.aborted && lengthOf(broken) > lengthOf(holder)))) holder = broken;
    const { answer } = holder;
    const earlier = this.partOf(question);
    if (signal.aborted && earlier.length > answer.content.length) answer.content = earlier;
    // An answer that the user has stopped before its first word stays empty.
    if (!hasText(holder) && !signal.aborted) answer.content = AnswerFailure.empty;
    answer.partial = false;
    log.info(`[对话] 最终回复: ${previewOf(answer.content)}`);
    const answered = { ...question, status: 1, answer: answer.content, timeRange: answer.timeRange };
    // A sign-out stops the answer too. The question then stays open, and is asked again at the next sign-in.
    const isAskedAgain = signal.reason === ASKED_AGAIN || (signal.aborted && phone !== currentPhone());
    if (!isAskedAgain) await this.updateChat(answered, phone);
    yield lastUpdate(answer, holder);
  }
}

/** What the conversation view shows: a bubble for each question and for each answer. */
export function parseChatList(questions: ChatQuestion[]): ParsedEntry[] {
  return questions.flatMap((item, index) => {
    const { itemId, status, questionType = 0, conversationId = 0, model = '' } = item;
    const entry = { status, questionType, conversationId, itemId, model };
    const question = { ...entry, role: 'user' as const, searchResultList: [], outline: '' };
    const asked: ParsedEntry = { ...question, list: partsOfQuestion(textOf(item)) };
    if (index === questions.length - 1 && status === 0) return [asked];
    const list = partsOfWholeText(item.answer ?? '');
    const [first] = list;
    if (first) {
      if (item.answerExtendList?.length) first.answerExtendList = item.answerExtendList;
      first.timeRange = item.timeRange || thinkingTimeOf(item);
    }
    const searchResultList = item.searchResultList ?? [];
    return [asked, { ...entry, role: 'assistant', list, searchResultList, outline: item.generalOutline ?? '' }];
  });
}

/** What the user has written is shown as it is: it may be a prompt with tags like those of a stored choice. */
function partsOfQuestion(text: string): ChatPart[] {
  const [, before = '', content = ''] = STORED_CHOICE.exec(text) ?? [];
  const isChoice = content !== '' && (before.trim() === '' || isToolResult(before));
  const written: ChatPart = { type: 'text', name: '', params: {}, content: isChoice ? before : text, partial: false };
  return isChoice ? [written, { type: 'tool_use', name: 'answer', params: { content }, partial: false }] : [written];
}

/** The time from the question to its first thinking step. */
function thinkingTimeOf({ createTime, answerExtendList }: ChatQuestion): string | undefined {
  const [start, end] = [createTime, answerExtendList?.[0]?.createTime].map((time) => Date.parse(time ?? ''));
  return start !== undefined && end !== undefined && end > start ? formatDuration(start, end) : undefined;
}

/** The text of a question, which may also be a list of parts whose first one has the text. */
function textOf({ question }: { question: unknown }): string {
  const first: unknown = Array.isArray(question) ? question[0]?.text : question;
  return typeof first === 'string' ? first : '';
}

function interruptedText({ part, failure }: InterruptedAnswer): string {
  return part ? `${closeCodeBlock(part)}\n\n${failure}` : failure;
}

const lengthOf = ({ answer }: AnswerHolder) => answer.content.length;
const hasText = ({ answer }: AnswerHolder) => answer.content.trim() !== '';

function lastUpdate(answer: ParsedAnswer, holder?: AnswerHolder): ChatUpdate {
  return { res: [answer], finish: true, searchResultList: holder?.searchList ?? [], outline: holder?.outline ?? '' };
}

function failedAnswer(content: string): ParsedAnswer {
  const timeRange = formatDuration(0, 0);
  return { type: 'text', name: '', params: {}, answerExtendList: [], content, partial: false, timeRange };
}

function failureText(message: string): string {
  if (/timeout|Abort/.test(message)) return AnswerFailure.timeout;
  if (message.includes('MODEL_UNAVAILABLE')) return AnswerFailure.noModel;
  if (/Network|fetch/.test(message)) return AnswerFailure.network;
  return AnswerFailure.service;
}

function previewOf(text: string): string {
  return text.length > PREVIEW_LENGTH ? `${text.slice(0, PREVIEW_LENGTH)}...` : text;
}
