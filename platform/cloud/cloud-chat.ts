/*
 * Keeps each user's conversations, one document per conversation with its questions inside, and
 * hands them out in pages. A change builds a new copy of the conversation and saves it whole under
 * its id. The phone marks the owner: conversationOf and ofUser, through which the public methods
 * reach stored records, both compare it. Conversations and questions draw their ids from one
 * counter, which the constructor resumes from the stored records.
 */
import { join } from 'node:path';
import { DocumentFolder } from './document-folder.ts';
import { localTime, Refusal } from './envelope.ts';

/** A question whose text is a list of file keys. */
const ATTACHMENTS = 1;

export interface Question {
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

export interface AnswerStep {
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

export type NewQuestion = Pick<Question, 'question' | 'answer' | 'conversationType' | 'questionType' | 'model'> &
  Pick<Question, 'search'> & { conversationId?: number | undefined; status?: number | undefined };

interface Conversation {
  conversationId: number;
  phone: string;
  createTime: string;
  /** Given by the user; else the first question is the title. */
  title?: string;
  /**
   * Oldest first: ask appends, and the paging of questions relies on this order.
   */
  questions: Question[];
}

export interface Page<T> {
  items: T[];
  total: number;
  hasMore: boolean;
}

/** The conversations of the classic chat, each user's own. */
export class CloudChat {
  private readonly conversations: DocumentFolder<Conversation>;
  private lastId: number;

  constructor(
    folder: string,
    private readonly now: () => number = Date.now,
  ) {
    this.conversations = new DocumentFolder(join(folder, 'conversations'));
    // The 0 covers an empty folder, where Math.max without arguments would give -Infinity.
    // Conversation ids count too, since they share the sequence with question ids.
    this.lastId = Math.max(
      0,
      ...[...this.conversations.all()].flatMap((conversation) => [
        conversation.conversationId,
        ...conversation.questions.map((question) => question.itemId),
      ]),
    );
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
    const createTime = localTime(this.now());
    const conversation: Conversation = asked.conversationId
      ? this.conversationOf(phone, asked.conversationId)
      : { conversationId: this.newId(), phone, createTime, questions: [] };
    // The spread comes first so that the fields below win: a conversationId of 0 or an undefined
    // status must not reach the record.
    const question: Question = {
      ...asked,
      itemId: this.newId(),
      conversationId: conversation.conversationId,
      // Nobody answers a list of files: the next question is about them.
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

  /**
   * Looks only through the user's own conversations, so another user's question counts as missing.
   * The merge is shallow: the given fields are replaced whole, the rest stay.
   */
  change(phone: string, itemId: number, changes: Partial<Question>): void {
    const conversation = this.ofUser(phone).find(({ questions }) => questions.some((each) => each.itemId === itemId));
    if (!conversation) throw new Refusal(1008, '问题不存在或已删除');
    const questions = conversation.questions.map((each) => (each.itemId === itemId ? { ...each, ...changes } : each));
    this.save({ ...conversation, questions });
  }

  /** The first page holds the newest questions, and each page runs from old to new: the last one is asked next. */
  questions(phone: string, conversationId: number, page: number, pageSize: number): Page<Question> {
    const { questions } = this.conversationOf(phone, conversationId);
    // With questions 1 to 5 and a pageSize of 2, page 1 takes 5 and 4 and returns 4, 5, while page
    // 3 holds only 1. toReversed copies, so the conversation's own list keeps its order.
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
    // Ids rise with time, so this puts the newest conversation first.
    return own.sort((a, b) => b.conversationId - a.conversationId);
  }

  private conversationOf(phone: string, conversationId: number): Conversation {
    const conversation = this.conversations.get(String(conversationId));
    // A missing conversation and another user's get the same refusal, since undefined never equals
    // a phone.
    if (conversation?.phone !== phone) throw new Refusal(1007, '对话不存在或已删除');
    return conversation;
  }

  /** Taken from the clock, so that the id of something deleted never comes back after a restart. */
  private newId(): number {
    // With lastId at 1000, a clock at 5000 gives 5000, but one at 1000 or set back to 900 gives
    // 1001, so ids keep rising.
    this.lastId = Math.max(this.now(), this.lastId + 1);
    return this.lastId;
  }
}

/**
 * A conversation with nothing but files has no text to show and gets the fixed title, unless the
 * user has set one.
 */
function titleOf({ title, questions }: Conversation): string {
  return title ?? questions.find(({ questionType }) => questionType !== ATTACHMENTS)?.question ?? '附件';
}

function pageOf<T>(all: T[], page: number, pageSize: number): Page<T> {
  // Page 2 with a pageSize of 30 covers indexes 30 to 59: of 45 entries it holds 15, and hasMore
  // is false. Pages count from 1, and one past the end is empty.
  const end = page * pageSize;
  return { items: all.slice(end - pageSize, end), total: all.length, hasMore: end < all.length };
}
