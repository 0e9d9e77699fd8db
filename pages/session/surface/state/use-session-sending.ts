import { useCallback, useEffect, useRef, useState } from 'react';
import { ApiError } from '../../../shell/agent-server/api-error.ts';
import { useStableCallback } from '../../../shell/base/stable-callback.ts';
import { type MessageKey, useTranslation } from '../../../shell/base/translation.ts';
import { dispatchWindowEvent } from '../../../shell/base/window-events.ts';
import { rendererLogger } from '../../../shell/host/page-logger.ts';
import { readUnsentTexts, writeUnsentText } from '../../../shell/host/unsent-texts.ts';
import { toast } from '../../../shell/kit/toast.ts';
import type { AgentBrowsing } from '../../../side-panels/model/browser/agent-browsing.ts';
import type { QueueEdit } from '../../composer/prompt-queue-list.tsx';
import { usePromptQueue } from '../../composer/use-prompt-queue.ts';
import type { EditorPart } from '../../model/prompt/editor-parts.ts';
import { type PromptChoices, queueKey } from '../../model/prompt/prompt-queue.ts';
import { isRunningStatus } from '../../model/runtime/message-model.ts';
import { hasFailedRun, type PromptBarrier, promptBarrier } from '../../model/surface/queue-hold.ts';
import type { SessionRuntimeResult } from '../../runtime/use-session-runtime.ts';
import { showFailure } from './failure-toast.ts';
import { labelOf, type PromptSetup } from './use-prompt-setup.ts';
import type { Selection } from './use-selection.ts';

const LOGGED_CHARACTERS = 20;
const STORED_EDIT = 'queue-edit.';

const QUEUE_NOTICES: Record<PromptBarrier, MessageKey> = {
  ended: 'session.queueTaskEnded',
  'request-ended': 'session.queueTaskEnded',
  'past-execution': 'session.pastExecution',
  delivery: 'session.queueWaitsForDelivery',
};

/** The server has refused a queued prompt because of what was chosen for it. */
interface RefusedChoices extends PromptChoices {
  sessionId: string | null;
  reason: 'agent_not_found' | 'no_model';
}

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
  // By session: a changed edit stays open, and holds its prompt back, while another session is shown and over a reload.
  // Only `onEditingChange` stores one.
  const [edits] = useState(
    () => new Map<string | null, QueueEdit>(readUnsentTexts(STORED_EDIT) as Map<string, QueueEdit>),
  );

  /** The last refusal, until the next prompt is sent or queued. */
  const [lastRefused, setLastRefused] = useState<RefusedChoices | null>(null);
  const refused = lastRefused?.sessionId === selection.sessionId ? lastRefused : null;
  const missingAgent = refused?.reason === 'agent_not_found' && !setup.agents.lockedAgent ? refused.agent : undefined;

  /** The sessions whose prompt is being prepared. A user who comes back meanwhile still finds it in the composer. */
  const preparing = useRef(new Set<string | null>());
  /** Resolves to false when nothing was sent, so that composer and queue keep the prompt. */
  const send = useStableCallback(async (parts: EditorPart[], choices?: PromptChoices): Promise<boolean> => {
    const { sessionId } = selection;
    if (preparing.current.has(sessionId)) return false;
    preparing.current.add(sessionId);
    // Large pictures take seconds, in which the user may open another session.
    const sendPrompt = runtime.holdSession();
    try {
      const { workspaceId, workingDir: directory } = selection;
      const preparation = setup.buildPrompt(parts, { workspaceId, directory }, choices);
      const body = await preparation.finally(() => preparing.current.delete(sessionId));
      if (!body || !selection.client) return false;
      if (sessionId && selection.isCurrent()) browsing.noteSend(sessionId, runtime.messages);
      logPrompt(parts);
      await sendPrompt(body);
      setLastRefused(null);
      setup.recordUsedFiles(parts);
      return true;
    } catch (error) {
      browsing.noteFailedSend();
      const reason = error instanceof ApiError ? error.code : null;
      if (choices && (reason === 'agent_not_found' || reason === 'no_model')) {
        setLastRefused({ ...choices, sessionId, reason });
      }
      showFailure(error, 'session.sendFailed');
      return false;
    }
  });

  /** The session whose queue the user is asked about. */
  const [clearing, setClearing] = useState<string | null>(null);
  const queue = usePromptQueue({
    // A run that waits for its retry has not ended: the next prompt would cancel the retry.
    busy: running,
    // A session whose snapshot could not be read has no known status either.
    loading: runtime.loading || !runtime.session,
    // A prompt that was written for a local model must not go to another one unseen.
    // One that the user may be about to delete must not go either.
    paused:
      setup.models.replaced !== null ||
      barrier !== null ||
      !runtime.workItemRead ||
      (clearing !== null && clearing === selection.sessionId),
    failed,
    onSend: (parts, _attachments, choices) => send(parts, choices),
    sessionId: selection.sessionId,
    editedItemId: () => edits.get(selection.sessionId)?.itemId,
    isGone: setup.models.isGone,
  });
  const enqueue = useStableCallback((parts: EditorPart[]) => {
    setLastRefused(null);
    queue.enqueue(parts, undefined, setup.choices);
  });
  const acceptQueuedModels = useStableCallback((ofAll = false) => {
    if (ofAll || queue.goneModel) queue.forgetModels(ofAll ? () => true : setup.models.isGone);
  });
  const onAcceptModel = useStableCallback(() => {
    setup.models.acceptReplacement();
    acceptQueuedModels();
  });

  // Until a session has been loaded, nobody knows whether it runs. A prompt that is sent before then waits.
  const opening = runtime.session === null && runtime.messages.length === 0;
  const waiting = useRef<(() => void)[]>([]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the waiting ends with the loading, or with the selection.
  useEffect(
    () => () => {
      for (const goOn of waiting.current.splice(0)) goOn();
    },
    [opening, selection.key],
  );
  const sendOrQueue = useStableCallback((parts: EditorPart[]) => {
    if (!running && !queue.isSending()) return send(parts);
    enqueue(parts);
    return true;
  });
  const submit = useStableCallback(async (parts: EditorPart[]): Promise<boolean> => {
    if (!opening) return sendOrQueue(parts);
    await new Promise<void>((resolve) => waiting.current.push(resolve));
    if (selection.isCurrent()) return sendOrQueue(parts);
    // It is still in the composer of its session.
    toast.error(t('session.sendFailed'));
    return false;
  });

  const stop = useStableCallback(async () => {
    if (!running) return;
    queue.suppressAutoSend();
    await runtime.abort().catch((error) => showFailure(error, 'session.stopFailed'));
  });

  const onSendOne = useStableCallback(async (id: string) => {
    // The row with the clicked button goes.
    dispatchWindowEvent('composer:focus');
    // The queue's notice has told the user which agent gets these prompts now.
    const agent = queue.queue.find((item) => item.id === id)?.choices?.agent;
    if (agent && agent === missingAgent && agent !== setup.choices.agent) queue.forgetAgent(agent);
    await stop();
    await queue.sendOne(id);
  });

  const { sessionId } = selection;
  const { resumeAutoSend, clear } = queue;
  // Not a stable callback: the panel of the last session still ends its own edit after a switch.
  const onEditingChange = useCallback(
    (itemId: string, text: string) => {
      writeUnsentText(STORED_EDIT + sessionId, itemId ? { itemId, text } : null);
      if (itemId) {
        edits.set(sessionId, { itemId, text });
        return;
      }
      edits.delete(sessionId);
      resumeAutoSend();
    },
    [edits, sessionId, resumeAutoSend],
  );

  // Nor are these: the question stays open when another session is selected meanwhile.
  const onClear = useCallback(() => clear(queueKey(sessionId)), [clear, sessionId]);
  const onClearQuestion = useCallback((open: boolean) => setClearing(open ? sessionId : null), [sessionId]);

  /** Why the prompts are not sent now. */
  function queueNotice(): string | undefined {
    if (barrier) return t(QUEUE_NOTICES[barrier]);
    if (missingAgent && queue.queue.some(({ choices }) => choices?.agent === missingAgent)) {
      const hasOther = setup.choices.agent !== missingAgent;
      return t(hasOther ? 'session.queueAgentMissing' : 'session.agentMissing', { agent: missingAgent });
    }
    return failed ? t('session.queueHeldAfterFailure') : undefined;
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
    followPickedModel: () => acceptQueuedModels(failed || refused?.reason === 'no_model'),
    /** The composer's notice about a model that is gone, that of the session or of a queued prompt. */
    modelNotice: { replacedModelLabel: labelOf(setup.models.replaced ?? queue.goneModel), onAcceptModel },
    queueListProps: {
      items: queue.queue,
      openEdit: edits.get(selection.sessionId) ?? null,
      notice: queueNotice(),
      running,
      onRemove: queue.remove,
      onEdit: queue.edit,
      onReorder: queue.reorder,
      onClear,
      onClearQuestion,
      onSendOne,
      onEditingChange,
    },
  };
}

function logPrompt(parts: readonly EditorPart[]): void {
  const text = parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join(' ');
  rendererLogger.info(
    `[对话] 用户发送: ${text.slice(0, LOGGED_CHARACTERS)}${text.length > LOGGED_CHARACTERS ? '...' : ''}`,
  );
}
