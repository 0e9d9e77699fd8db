/*
 * Sends prompts to the agent server and stops their runs, keeping the page's view in step. A
 * prompt is shown at once as an optimistic message, then gets its agent and, for a work item, the
 * employee's text before it is posted; a failure withdraws it and is passed to the caller.
 * `delivery` ties the two operations together, since a stop waits until the last prompt is
 * accepted or refused. `RunStatus` is told of a send or stop before the request goes out.
 */
import type { PromptBody } from '@velmor/shared/agent-server/prompt';
import { fieldsOf } from '@velmor/shared/is-record';
import { digitalEmployeeClient } from '../../../../digital-employee/model/digital-employee-client.ts';
import { getAgentTeamSessionBinding } from '../../../../extensions/model/teams/team-client.ts';
import { newMessageId } from '../../../../shell/agent-server/message-id.ts';
import { sendRepaired } from '../../../../shell/agent-server/send-repaired.ts';
import { messageOf } from '../../../../shell/base/error-message.ts';
import { rendererLogger as log } from '../../../../shell/host/page-logger.ts';
import { isRunningStatus, type MessagePart } from '../message-model.ts';
import { dropErrorParts } from '../messages/message-cards.ts';
import { removeMessage, upsertMessageInfo, upsertPart } from '../messages/message-operations.ts';
import { optimisticParts } from '../messages/part-rules.ts';
import type { SessionStore } from '../session-store.ts';
import { employeeFollowUpBody, findWorkItem, prepareFollowUp } from './employee-follow-up.ts';
import type { RunStatus } from './run-status.ts';

/** Starts and stops the runs of one session. A started operation continues for that session, even after a switch. */
export class PromptSender {
  /** Settles when the last prompt has been accepted or refused. */
  private delivery: Promise<unknown> = Promise.resolve();

  /** `aborting` holds the ids of the sessions whose stop request is in flight, and outlives a switch. */
  constructor(
    private readonly store: SessionStore,
    private readonly status: RunStatus,
    private readonly aborting: Set<string>,
  ) {}

  /**
   * The id is split off so that the kept payload has none, and sending that payload again creates
   * a new message. Up to the await everything runs synchronously, so prompt and status show as
   * soon as the call returns.
   */
  async sendPrompt({ messageID = newMessageId(), ...payload }: PromptBody): Promise<void> {
    const { store } = this;
    if (this.aborting.has(store.sessionId)) throw new Error('当前会话正在停止，请稍后再发送');
    store.change(({ conversation }) => dropErrorParts(conversation.map));
    this.injectOptimisticUserMessage(optimisticParts(payload.parts, messageID, store.sessionId));
    this.status.onSendStarted();
    this.status.emptyRuns.lastPromptPayload = payload;

    const delivery = this.deliver({ ...payload, messageID }).catch((error) => {
      log.error('[useSessionRuntime] prompt failed', { ...store.logFields, messageID, error: String(error) });
      const { map } = store.conversation;
      // If the server stored the prompt although the request failed, its echo may have replaced
      // the optimistic info by now; such a message stays.
      if (map.get(messageID)?.info._optimistic) removeMessage(map, messageID);
      store.flush();
      this.status.onSendFailed();
      throw error;
    });
    // `allSettled` does not reject, so a stop that waits for this goes on even when the prompt was
    // refused.
    this.delivery = Promise.allSettled([delivery]);
    await delivery;
  }

  injectOptimisticUserMessage(parts: readonly MessagePart[]): void {
    const { conversation, sessionId: sessionID } = this.store;
    const id = parts[0]?.messageID;
    // With no parts, mixed message ids or a part of another session nothing is shown, yet
    // `sendPrompt` still sends the prompt.
    if (!id || parts.some((part) => part.messageID !== id || part.sessionID !== sessionID)) return;
    upsertMessageInfo(conversation.map, {
      id,
      sessionID,
      role: 'user',
      time: { created: Date.now() },
      _optimistic: true,
    });
    for (const part of parts) upsertPart(conversation.map, part);
    this.store.flush();
  }

  async abort(): Promise<void> {
    const { store, aborting } = this;
    if (aborting.has(store.sessionId) || !isRunningStatus(store.state.status)) return;
    // Added before the first await, so a second stop returns above and a new prompt is refused
    // until the request has ended.
    aborting.add(store.sessionId);
    this.status.onStopStarted();
    try {
      // A stop that overtook its prompt would find nothing to stop, and the run would start after it.
      await this.delivery;
      await store.client?.sessionAbort(store.workspaceId, store.sessionId);
    } finally {
      aborting.delete(store.sessionId);
      this.status.onStopEnded();
    }
  }

  private async deliver(prompt: PromptBody): Promise<void> {
    const { store } = this;
    const [body, found] = await Promise.all([this.withTeamAgent(prompt), findWorkItem(store)]);
    const followUp = found && (await prepareFollowUp(store));
    if (!followUp) return this.post(body);

    const { item, agent, learningContext } = followUp;
    store.update({ digitalEmployeeWorkItem: item });
    try {
      // Thrown inside the `try`, so that a missing agent is reported to the host like a refused
      // request.
      if (!agent) throw new Error('员工执行配置未就绪，请重试');
      await this.post(employeeFollowUpBody(item, body, agent, learningContext), item.worktreePath);
    } catch (error) {
      // Not awaited: the caller gets the original error without waiting for the report.
      void digitalEmployeeClient.failSessionFollowUp(item.id, store.sessionId, messageOf(error));
      throw error;
    }
  }

  /** A session that is bound to an agent team runs every prompt under the team's agent. */
  private async withTeamAgent(body: PromptBody): Promise<PromptBody> {
    const { workspaceId, sessionId } = this.store;
    const { code, msg, data } = await getAgentTeamSessionBinding(workspaceId, sessionId);
    if (code !== 0) throw new Error(msg || '无法恢复 Agent 会话版本');
    const { runtimeAgentId } = fieldsOf(data);
    // The team's agent replaces one that the caller chose; without a string id the body stays as
    // it was.
    return typeof runtimeAgentId === 'string' ? { ...body, agent: runtimeAgentId } : body;
  }

  private async post(body: PromptBody, directory?: string | null): Promise<void> {
    const { client, workspaceId, sessionId, logFields } = this.store;
    const { messageID, parts } = body;
    if (!client) throw new Error('The agent server is not connected');
    log.info('[useSessionRuntime] prompt dispatch', {
      ...logFields,
      messageID,
      partCount: parts.length,
      partTypes: parts.map(({ type }) => type),
      textLengths: parts.map((part) => (part.type === 'text' ? part.text.length : 0)),
    });
    const startedAt = performance.now();
    // The callback may run again after a repair or a lost answer. It reuses the same body and
    // client, so the repetition carries the same message id.
    await sendRepaired(this.store.workspacePath, () =>
      client.sessionPromptAsync(workspaceId, sessionId, body, { directory }),
    );
    const elapsedMs = Math.round(performance.now() - startedAt);
    log.info('[useSessionRuntime] prompt accepted', { ...logFields, messageID, elapsedMs });
  }
}
