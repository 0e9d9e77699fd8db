import { join } from 'node:path';
import { Refusal } from '../http/envelope.ts';
import { localTime } from '../http/local-time.ts';
import { type Page, pageOf } from '../http/paging.ts';
import { DocumentFolder } from '../store/document-folder.ts';

/** A question whose text is a list of file keys. */
const ATTACHMENTS = 1;

interface Question {
  itemId: number;
  conversationId: number;
  question: string;
  answer: string;
  conversationType: number;
  questionType: number;
  model: string;
  search: number;
  /** 0 open, 1 answered. */
  status: number;
  createTime: string;
  timeRange: string;
  answerExtendList: AnswerStep[];
  searchResultList: SearchResult[];
  generalOutline: string;
  upOrDown?: 'up' | 'down';
}

interface AnswerStep {
  type: string;
  message: string;
  createTime: string;
}

export interface SearchResult {
  id: number;
  name: string;
  url: string;
  display_url: string;
  snippet: string;
  siteName: string;
  siteIcon: string;
}

type Asked = 'question' | 'answer' | 'conversationType' | 'questionType' | 'model' | 'search';
type NewQuestion = Pick<Question, Asked> & Partial<Pick<Question, 'conversationId' | 'status'>>;

interface Conversation {
  conversationId: number;
  phone: string;
  createTime: string;
  /** Set by the user. Otherwise the first question is the title. */
  title?: string;
  questions: Question[];
}

/** The conversations of the classic chat, each user's own. */
export class Conversations {
  private readonly conversations: DocumentFolder<Conversation>;
  private lastId = 0;

  constructor(folder: string) {
    this.conversations = new DocumentFolder(join(folder, 'conversations'));
    // Ids only grow, so a conversation's last question has its highest.
    for (const { questions } of this.conversations.all())
      this.lastId = Math.max(this.lastId, questions.at(-1)?.itemId ?? 0);
  }

  list(phone: string, page: number, pageSize: number, search = '') {
    const found = this.ofUser(phone)
      .map((conversation) => ({
        conversationId: conversation.conversationId,
        question: titleOf(conversation),
        createTime: conversation.createTime,
      }))
      .filter(({ question }) => question.toLowerCase().includes(search.toLowerCase()));
    return pageOf(found, page, pageSize);
  }

  /** Adds a question to its conversation, or opens a new one with it. */
  ask(phone: string, asked: NewQuestion): Question {
    const createTime = localTime(Date.now());
    const conversation: Conversation = asked.conversationId
      ? this.conversationOf(phone, asked.conversationId)
      : { conversationId: this.newId(), phone, createTime, questions: [] };
    const question: Question = {
      ...asked,
      itemId: this.newId(),
      conversationId: conversation.conversationId,
      // A list of files gets no answer. The next question is about them.
      status: asked.questionType === ATTACHMENTS ? 1 : (asked.status ?? 0),
      createTime,
      timeRange: '',
      answerExtendList: [],
      searchResultList: [],
      generalOutline: '',
    };
    this.save({ ...conversation, questions: [...conversation.questions, question] });
    return question;
  }

  change(phone: string, itemId: number, changes: Partial<Question>): void {
    const conversation = this.ofUser(phone).find(({ questions }) => questions.some((each) => each.itemId === itemId));
    if (!conversation) throw new Refusal(1008, '问题不存在或已删除');
    const questions = conversation.questions.map((each) => (each.itemId === itemId ? { ...each, ...changes } : each));
    this.save({ ...conversation, questions });
  }

  /** The first page holds the newest questions, and each page runs from old to new: the last one is asked next. */
  questions(phone: string, conversationId: number, page: number, pageSize: number): Page<Question> {
    const { questions } = this.conversationOf(phone, conversationId);
    const found = pageOf(questions.toReversed(), page, pageSize);
    return { ...found, items: found.items.reverse() };
  }

  rename(phone: string, conversationId: number, title: string): void {
    this.save({ ...this.conversationOf(phone, conversationId), title });
  }

  delete(phone: string, conversationId: number): void {
    this.conversations.delete(String(this.conversationOf(phone, conversationId).conversationId));
  }

  private save(conversation: Conversation): void {
    this.conversations.save(String(conversation.conversationId), conversation);
  }

  private ofUser(phone: string): Conversation[] {
    const own = [...this.conversations.all()].filter((conversation) => conversation.phone === phone);
    return own.sort((a, b) => b.conversationId - a.conversationId);
  }

  private conversationOf(phone: string, conversationId: number): Conversation {
    const conversation = this.conversations.get(String(conversationId));
    if (conversation?.phone !== phone) throw new Refusal(1007, '对话不存在或已删除');
    return conversation;
  }

  /** Based on the clock, so that the id of a deleted record is not used again after a restart. */
  private newId(): number {
    this.lastId = Math.max(Date.now(), this.lastId + 1);
    return this.lastId;
  }
}

function titleOf({ title, questions }: Conversation): string {
  return title ?? questions.find(({ questionType }) => questionType !== ATTACHMENTS)?.question ?? '附件';
}
