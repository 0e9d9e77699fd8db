import { type RefObject, useLayoutEffect, useState } from 'react';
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
  editingRef: RefObject<{ itemId: string; text: string } | null>;
}

/** The prompt queue of the shown session. Its operations keep their identity. */
export function usePromptQueue(options: PromptQueueOptions) {
  const { busy, loading = false, paused = false, failed = false, onSend, sessionId, editingRef } = options;
  const send = useStableCallback(onSend);
  const [prompts] = useState(
    () =>
      new PromptQueue({
        send,
        editedItemId: () => editingRef.current?.itemId,
      }),
  );
  const key = queueKey(sessionId);
  // Before the last session's panel ends its edit on unmount: that would send its prompt to the session now shown.
  useLayoutEffect(
    () => prompts.observe(key, { busy, loading, paused, failed }),
    [prompts, key, busy, loading, paused, failed],
  );

  const queue = useStore(prompts.lists, () => prompts.itemsOf(key));
  const { enqueue, remove, edit, reorder, sendOne, resumeAutoSend, suppressAutoSend, clear } = prompts;
  return {
    queue,
    count: queue.length,
    enqueue,
    remove,
    edit,
    reorder,
    sendOne,
    resumeAutoSend,
    suppressAutoSend,
    clear,
  };
}
