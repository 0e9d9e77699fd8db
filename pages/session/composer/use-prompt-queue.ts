import { useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { PromptQueue, readQueues } from '../model/prompt/prompt-queue.ts';

/** The prompt queue of a session. Its operations keep their identity, and go on meaning this session after a switch. */
export function usePromptQueue(sessionId: string | null) {
  const [lists] = useState(readQueues);
  const queue = useMemo(() => new PromptQueue(lists, sessionId), [lists, sessionId]);
  const items = useStore(lists, () => queue.items);
  return { queue, items, waiting: useMemo(() => items.filter(({ sending }) => !sending), [items]) };
}
