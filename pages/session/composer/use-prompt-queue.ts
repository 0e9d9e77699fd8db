import type { SelectedModel } from '@velmor/shared/actions/work';
import { useLayoutEffect, useState } from 'react';
import { useStore } from 'zustand';
import { useStableCallback } from '../../shell/base/stable-callback.ts';
import { PromptQueue, type PromptQueueOwner, queueKey } from '../model/prompt/prompt-queue.ts';

interface PromptQueueOptions {
  /** The session runs, or waits to retry its run. */
  busy: boolean;
  /** The session's snapshot is on its way, so `busy` says nothing about it yet. */
  loading?: boolean;
  /** While true, the queue sends nothing automatically. */
  paused?: boolean;
  /** The last run has not completed. */
  failed?: boolean;
  onSend: PromptQueueOwner['send'];
  sessionId: string | null | undefined;
  /** The queued prompt that the panel is editing. */
  editedItemId: PromptQueueOwner['editedItemId'];
  /** Whether a model can no longer answer. */
  isGone(model: SelectedModel): boolean;
}

/** The prompt queue of the shown session. Its operations keep their identity. */
export function usePromptQueue(options: PromptQueueOptions) {
  const { busy, loading = false, paused = false, failed = false, onSend, sessionId, isGone } = options;
  const send = useStableCallback(onSend);
  const editedItemId = useStableCallback(options.editedItemId);
  const [prompts] = useState(() => new PromptQueue({ send, editedItemId }));
  const key = queueKey(sessionId);
  const queue = useStore(prompts.lists, () => prompts.itemsOf(key));
  const goneModel = queue.map(({ choices }) => choices?.model).find((model) => model && isGone(model)) ?? null;
  const isPaused = paused || goneModel !== null;
  // Before the effects of the queue's panel. They may end an edit, and then the next prompt goes to the session shown.
  useLayoutEffect(
    () => prompts.observe(key, { busy, loading, paused: isPaused, failed }),
    [prompts, key, busy, loading, isPaused, failed],
  );

  const { enqueue, remove, edit, reorder, sendOne, isSending, resumeAutoSend, suppressAutoSend, clear } = prompts;
  return {
    queue,
    count: queue.length,
    /** The model of a waiting prompt that is gone. Nothing is sent automatically until `forgetModels`. */
    goneModel,
    forgetModels: prompts.forgetModels,
    forgetAgent: prompts.forgetAgent,
    enqueue,
    remove,
    edit,
    reorder,
    sendOne,
    isSending,
    resumeAutoSend,
    suppressAutoSend,
    clear,
  };
}
