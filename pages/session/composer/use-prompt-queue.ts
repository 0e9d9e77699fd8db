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
}

/** The prompt queue of the shown session. Its operations keep their identity. */
export function usePromptQueue(options: PromptQueueOptions) {
  const { busy, loading = false, paused = false, failed = false, onSend, sessionId } = options;
  const send = useStableCallback(onSend);
  const editedItemId = useStableCallback(options.editedItemId);
  const [prompts] = useState(() => new PromptQueue({ send, editedItemId }));
  const key = queueKey(sessionId);
  // Before the effects of the queue's panel. They may end an edit, and then the next prompt goes to the session shown.
  useLayoutEffect(
    () => prompts.observe(key, { busy, loading, paused, failed }),
    [prompts, key, busy, loading, paused, failed],
  );

  const queue = useStore(prompts.lists, () => prompts.itemsOf(key));
  const { enqueue, remove, edit, reorder, sendOne, isSending, resumeAutoSend, suppressAutoSend, clear } = prompts;
  return {
    queue,
    count: queue.length,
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
