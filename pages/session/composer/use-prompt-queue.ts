import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { PromptQueue, type PromptQueueOwner, queueKey } from '../model/prompt/prompt-queue.ts';

interface PromptQueueOptions {
  /** The session runs, or waits to retry its run. */
  busy: boolean;
  /** The session's snapshot is on its way, so `busy` says nothing about it yet. */
  loading?: boolean;
  onSend: PromptQueueOwner['send'];
  sessionId: string | null | undefined;
  /** The queued prompt that the panel is editing. */
  editingRef: RefObject<{ itemId: string; text: string } | null>;
}

/** The prompt queue of the shown session. Its operations keep their identity. */
export function usePromptQueue({ busy, loading = false, onSend, sessionId, editingRef }: PromptQueueOptions) {
  const latestSend = useRef(onSend);
  useLayoutEffect(() => {
    latestSend.current = onSend;
  });
  const [prompts] = useState(
    () =>
      new PromptQueue({
        send: (parts, attachments) => latestSend.current(parts, attachments),
        editedItemId: () => editingRef.current?.itemId,
      }),
  );
  const key = queueKey(sessionId);
  useEffect(() => prompts.observe(key, { busy, loading }), [prompts, key, busy, loading]);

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
