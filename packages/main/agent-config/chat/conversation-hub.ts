/*
 * Forwards the requests about the conversation list to the cloud and returns its results
 * unchanged. It keeps no copy of the list, so a caller has to update its own view after a change.
 * Apart from these calls, the constructor registers a callback that tells the windows when the
 * network has recovered.
 */
import type { CloudResult } from '@velmor/shared/actions/account';
import type { CloudChatActions, CloudPage, ConversationSummary, NewQuestion } from '@velmor/shared/actions/cloud-chat';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import type { PageAddressing } from '../../core/channel/page-addressing.ts';
import type { NetworkRecovery } from '../../core/life-cycle/network-recovery.ts';
import type { CloudApi } from '../cloud/cloud-api.ts';

export interface ConversationHubNeeds {
  cloudApi: Pick<CloudApi, 'get' | 'post'>;
  pages: Pick<PageAddressing, 'broadcastToWindows'>;
  recovery: Pick<NetworkRecovery, 'register'>;
  log: Logger;
}

type ParamsOf<Name extends keyof CloudChatActions> = CloudChatActions[Name]['params'];
/**
 * Taken from the shared action, so that a change of its paging shows up here as a type error.
 */
type Paging = ParamsOf<'getConversationList'>['data'];

/** The user's list of cloud conversations. */
export class ConversationHub {
  private readonly cloudApi: ConversationHubNeeds['cloudApi'];

  constructor({ cloudApi, pages, recovery, log }: ConversationHubNeeds) {
    this.cloudApi = cloudApi;
    recovery.register('chat-conversation-list', (reason) => {
      log.info(`[对话] 网络恢复(${reason})，检查会话列表是否需要刷新`);
      // The event carries no data: each window decides for itself whether to load the list again.
      // A failed delivery is only logged.
      pages.broadcastToWindows('conversationListRecoveryRequested', {}, (error) =>
        log.warn('[对话] 通知会话列表检查失败:', messageOf(error)),
      );
    });
  }

  getConversationList({ page, pageSize }: Paging): Promise<CloudResult<CloudPage<ConversationSummary>>> {
    // Picks the two fields by name, so that nothing else in the object reaches the query.
    return this.cloudApi.get('/api/v1/conversation/list', { params: { page, pageSize } });
  }

  loadMoreConversation(paging: Paging): Promise<CloudResult<CloudPage<ConversationSummary>>> {
    return this.getConversationList(paging);
  }

  deleteConversation(params: ParamsOf<'deleteConversation'>): Promise<CloudResult> {
    return this.cloudApi.post('/api/v1/conversation/delete', params);
  }

  renameConversation(params: ParamsOf<'renameConversation'>): Promise<CloudResult> {
    return this.cloudApi.post('/api/v1/conversation/rename', params);
  }

  searchConversation(params: ParamsOf<'searchConversations'>): Promise<CloudResult> {
    return this.cloudApi.post('/api/v1/conversation/search', params);
  }

  /** Adds a question without a conversation, for which the cloud creates one. */
  createConversation(question: NewQuestion): Promise<CloudResult<{ conversationId: number; questionId: number }>> {
    // `ConversationApi.addNewChat` posts to the same path but also adds the question to the
    // engine. Here the engine learns nothing of it.
    return this.cloudApi.post('/api/v1/conversation/question', question);
  }
}
