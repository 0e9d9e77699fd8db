import { useCallback, useEffect, useRef, useState } from 'react';
import { ApiError } from '../../../shell/agent-server/api-error.ts';
import { useStableCallback } from '../../../shell/base/stable-callback.ts';
import { type MessageKey, useTranslation } from '../../../shell/base/translation.ts';
import { dispatchWindowEvent } from '../../../shell/base/window-events.ts';
import { rendererLogger } from '../../../shell/host/page-logger.ts';
import { toast } from '../../../shell/kit/toast.ts';
import type { AgentBrowsing } from '../../../side-panels/model/browser/agent-browsing.ts';
import { usePromptQueue } from '../../composer/use-prompt-queue.ts';
import type { EditorPart } from '../../model/prompt/editor-parts.ts';
import type { PromptQueueItem, Refusal } from '../../model/prompt/prompt-queue.ts';
import { isRunningStatus } from '../../model/runtime/message-model.ts';
import { hasFailedRun, promptBarrier, type QueueHold, whyHeld } from '../../model/surface/queue-hold.ts';
import type { SessionRuntimeResult } from '../../runtime/use-session-runtime.ts';
import { showFailure } from './failure-toast.ts';
import { labelOf, type PromptSetup } from './use-prompt-setup.ts';
import type { Selection } from './use-selection.ts';

const LOGGED_CHARACTERS = 20;

/** What the queue's panel says about it. The others end by themselves, or are shown elsewhere. */
const QUEUE_NOTICES: Partial<Record<QueueHold, MessageKey>> = {
  ended: 'session.queueTaskEnded',
  'request-ended': 'session.queueTaskEnded',
  'past-execution': 'session.pastExecution',
  delivery: 'session.queueWaitsForDelivery',
  failed: 'session.queueHeldAfterFailure',
  stopped: 'session.queueHeldAfterFailure',
  refused: 'session.queueRefused',
  no_model: 'session.queueRefused',
  agent_not_found: 'session.queueAgentMissing',
};

export type SessionSending = ReturnType<typeof useSessionSending>;

/** Sends, queues and stops in the open session. The queues of all sessions exist as long as this hook. */
export function useSessionSending(
  selection: Selection,
  runtime: SessionRuntimeResult,
  setup: PromptSetup,
  browsing: Pick<AgentBrowsing, 'noteSend' | 'noteFailedSend'>,
) {
  const { t } = useTranslation();
  const running = isRunningStatus(runtime.status);
  const failed = !running && hasFailedRun(runtime);
  const barrier = promptBarrier(runtime.digitalEmployeeWorkItem, running);
  const { sessionId } = selection;
  const { queue, items, waiting } = usePromptQueue(sessionId);

  /** The sessions into which a prompt is on its way. */
  const [sendingTo, setSendingTo] = useState<readonly (string | null)[]>([]);
  const sending = sendingTo.includes(sessionId);
  /** Resolves to why nothing was sent. */
  const post = useStableCallback(async (parts: EditorPart[], queued?: PromptQueueItem): Promise<Refusal | null> => {
    // Large pictures take seconds, in which the user may open another session.
    const sendPrompt = runtime.holdSession();
    setSendingTo((earlier) => [...earlier, sessionId]);
    try {
      const { workspaceId, workingDir: directory } = selection;
      const body = await setup.buildPrompt(parts, { workspaceId, directory }, queued?.choices);
      if (!body || !selection.client) return 'refused';
      if (sessionId && selection.isCurrent()) browsing.noteSend(sessionId, runtime.messages);
      logPrompt(parts);
      await sendPrompt({ ...body, messageID: queued?.messageId });
      queue.noteSent();
      setup.recordUsedFiles(parts);
      return null;
    } catch (error) {
      browsing.noteFailedSend();
      showFailure(error, 'session.sendFailed');
      // What is queued may rely on this prompt. A reason that the queue has already stays.
      if (!queued && !queue.items[0]?.refused) queue.holdFirst('refused');
      const code = error instanceof ApiError ? error.code : null;
      if (code === 'no_model') return code;
      return code === 'agent_not_found' && !setup.agents.lockedAgent ? code : 'refused';
    } finally {
      setSendingTo((earlier) => earlier.toSpliced(earlier.indexOf(sessionId), 1));
    }
  });
  const postQueued = useStableCallback((item: PromptQueueItem) => post(item.editorParts, item));

  /** The session whose queue the user is asked about. */
  const [clearing, setClearing] = useState<string | null>(null);
  const { isGone } = setup.models;
  const goneModel = waiting.map(({ choices }) => choices?.model).find((model) => model && isGone(model)) ?? null;
  const hold = whyHeld({
    items,
    barrier,
    // A run that waits for its retry has not ended: the next prompt would cancel the retry.
    running,
    sending,
    failed,
    // A session whose snapshot could not be read has no known status either.
    loading: runtime.loading || !runtime.session || !runtime.workItemRead,
    // A prompt that was written for a local model must not go to another one unseen.
    modelGone: setup.models.replaced !== null || goneModel !== null,
    asked: clearing !== null && clearing === sessionId,
  });
  // The answer to a prompt is lost when the page is closed, or the agent server ends, before it comes.
  const hasArrived = ({ messageId, edited }: PromptQueueItem) =>
    messageId && edited === undefined && runtime.messages.some(({ info }) => info.id === messageId);
  const arrivedId = waiting.find(hasArrived)?.id;
  useEffect(() => {
    if (arrivedId) queue.remove(arrivedId);
  }, [arrivedId, queue]);
  const nextId = hold === null ? items[0]?.id : undefined;
  useEffect(() => {
    if (nextId) void queue.sendOne(nextId, postQueued);
  }, [nextId, queue, postQueued]);

  const enqueue = useStableCallback((parts: EditorPart[]) => queue.enqueue(parts, undefined, setup.choices));
  const acceptQueuedModels = useStableCallback((ofAll = false) => {
    if (ofAll || goneModel) queue.forgetModels(ofAll ? () => true : isGone);
  });
  const onAcceptModel = useStableCallback(() => {
    setup.models.acceptReplacement();
    acceptQueuedModels();
  });

  // Until a session has been loaded, nobody knows whether it runs. A prompt that is sent before then waits.
  const opening = runtime.session === null && runtime.messages.length === 0;
  const untilLoaded = useRef<(() => void)[]>([]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the waiting ends with the loading, or with the selection.
  useEffect(
    () => () => {
      for (const goOn of untilLoaded.current.splice(0)) goOn();
    },
    [opening, selection.key],
  );
  const sendOrQueue = useStableCallback(async (parts: EditorPart[]) => {
    if (!running && !sending) return (await post(parts)) === null;
    enqueue(parts);
    return true;
  });
  const submit = useStableCallback(async (parts: EditorPart[]): Promise<boolean> => {
    if (!opening) return sendOrQueue(parts);
    await new Promise<void>((resolve) => untilLoaded.current.push(resolve));
    if (selection.isCurrent()) return sendOrQueue(parts);
    // It is in the composer of its session again.
    toast.error(t('session.sendFailed'));
    return false;
  });

  const stop = useStableCallback(async () => {
    if (!running) return;
    queue.holdFirst('stopped');
    await runtime.abort().catch((error) => showFailure(error, 'session.stopFailed'));
  });

  const onSendOne = useStableCallback(async (id: string) => {
    // The row with the clicked button goes.
    dispatchWindowEvent('composer:focus');
    // The queue's notice has told the user which agent gets these prompts now.
    const agent = items.find((item) => item.id === id)?.choices?.agent;
    const isMissing = hold === 'agent_not_found' && agent === missingAgent;
    if (agent && isMissing && agent !== setup.choices.agent) queue.forgetAgent(agent);
    await stop();
    if (selection.isCurrent()) await queue.sendOne(id, postQueued);
  });

  // Not a stable callback: the question stays open when another session is selected meanwhile.
  const onClearQuestion = useCallback((open: boolean) => setClearing(open ? sessionId : null), [sessionId]);

  const missingAgent = items[0]?.choices?.agent;
  function queueNotice(): string | undefined {
    const text = hold && QUEUE_NOTICES[hold];
    if (hold !== 'agent_not_found' || !missingAgent) return text ? t(text) : undefined;
    const hasOther = setup.choices.agent !== missingAgent;
    return t(hasOther ? 'session.queueAgentMissing' : 'session.agentMissing', { agent: missingAgent });
  }

  return {
    submit,
    opening,
    barrier,
    stop: running ? stop : undefined,
    enqueue,
    /**
     * Call when the user has picked another model. After a failed run, or when the one of a queued prompt cannot be used,
     * it is also for the prompts that wait.
     */
    followPickedModel: () => acceptQueuedModels(failed || hold === 'no_model'),
    /** The composer's notice about a model that is gone, that of the session or of a queued prompt. */
    modelNotice: { replacedModelLabel: labelOf(setup.models.replaced ?? goneModel), onAcceptModel },
    queueListProps: {
      items: waiting,
      notice: queueNotice(),
      running,
      onRemove: queue.remove,
      onEdit: queue.edit,
      onReorder: queue.reorder,
      onClear: queue.clear,
      onClearQuestion,
      onSendOne,
      onEditingChange: queue.noteEdit,
    },
  };
}

function logPrompt(parts: readonly EditorPart[]): void {
  const text = parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join(' ');
  rendererLogger.info(
    `[对话] 用户发送: ${text.slice(0, LOGGED_CHARACTERS)}${text.length > LOGGED_CHARACTERS ? '...' : ''}`,
  );
}
