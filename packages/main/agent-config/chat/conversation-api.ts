import type { ActionResult } from '@velmor/shared/action-message';
import type { CloudResult } from '@velmor/shared/actions/account';
import type { ChatItem, CloudChatActions, NewQuestion, ParsedEntry } from '@velmor/shared/actions/cloud-chat';
import { fieldsOf } from '@velmor/shared/is-record';
import { success } from '../../core/channel/action-results.ts';
import type { CloudApi } from '../cloud/cloud-api.ts';
import { type ChatEngine, parseChatList } from './chat-engine.ts';

type ChatListParams = CloudChatActions['getChatList']['params'];
type ChatListPage = { items: ChatItem[]; hasMore: boolean; parsedList: ParsedEntry[] };

/** The questions of one cloud conversation. */
export class ConversationApi {
  /** The last request that has opened a conversation. An earlier one must not change its list any more. */
  private opened: ChatListParams | undefined;
  /** Resolves when the engine has all questions of the open conversation. */
  private earlierQuestions: Promise<void> = Promise.resolve();

  constructor(
    private readonly cloudApi: Pick<CloudApi, 'get' | 'post'>,
    private readonly engine: ChatEngine,
  ) {}

  /** The first page opens a conversation: its questions become those that the engine answers. */
  async getChatList(params: ChatListParams): Promise<CloudResult<ChatListPage>> {
    const opens = params.page === 1;
    if (opens) {
      this.opened = params;
      this.engine.open(params.conversationId);
      // Otherwise the list could lack an answer that the user has already read.
      await this.engine.storeAnswers();
    }
    const result = await this.requestPage(params);
    if (result.code !== 0 || !result.data) return result;
    const items = this.engine.withUnstoredAnswers(result.data.items ?? []);
    if (this.opened === params) {
      this.engine.chatList = items;
      this.earlierQuestions = result.data.hasMore ? this.addEarlierQuestions(params) : Promise.resolve();
    }
    return { ...result, data: { ...result.data, items, parsedList: parseChatList(items) } };
  }

  /** The model gets the whole conversation, also what the page shows only when the user scrolls up. */
  private async addEarlierQuestions(params: ChatListParams): Promise<void> {
    for (let page = params.page + 1; ; page += 1) {
      const { data } = await this.requestPage({ ...params, page });
      if (this.opened !== params) return;
      const known = new Set(this.engine.chatList.map(({ itemId }) => itemId));
      const earlier = this.engine.withUnstoredAnswers(data?.items ?? []).filter(({ itemId }) => !known.has(itemId));
      this.engine.chatList = [...earlier, ...this.engine.chatList];
      if (!data?.hasMore || earlier.length === 0) return;
    }
  }

  private requestPage(params: ChatListParams): Promise<CloudResult<ChatListPage>> {
    return this.cloudApi.get('/api/v1/conversation/question/list', { params: { ...params } });
  }

  changeUpOrDown(params: CloudChatActions['fetchUpOrDown']['params']): Promise<CloudResult> {
    return this.cloudApi.post('/api/v1/conversation/upOrDown', params);
  }

  async addNewChat(question: NewQuestion): Promise<ActionResult<NewQuestion & { itemId: number }>> {
    await this.earlierQuestions;
    const { code, data } = await this.cloudApi.post('/api/v1/conversation/question', question);
    const itemId = Number(fieldsOf(data).questionId);
    if (code !== 0 || !itemId) return { code: -1, data: null, msg: 'error' };
    const added = { ...question, itemId };
    this.engine.addChat({ ...added, status: question.status ?? 0 });
    return success(added);
  }
}
