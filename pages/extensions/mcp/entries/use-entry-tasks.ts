import { useRef, useState } from 'react';
import { messageOf } from '../../../shell/base/error-message.ts';
import { toast } from '../../../shell/kit/toast.ts';

export type EntryTasks = ReturnType<typeof useEntryTasks>;

/** Runs one kind of action on entries, at most once at a time for each name, and reports what it throws. */
export function useEntryTasks(onFailure: (message: string) => void = toast.error) {
  const [names, setNames] = useState<readonly string[]>([]);
  // A second click can come before the first one's state is drawn.
  const running = useRef(new Set<string>());

  async function run(name: string, task: () => Promise<unknown>): Promise<void> {
    if (running.current.has(name)) return;
    setNames([...running.current.add(name)]);
    try {
      await task();
    } catch (error) {
      onFailure(messageOf(error));
    } finally {
      running.current.delete(name);
      setNames([...running.current]);
    }
  }

  return {
    start: (name: string, task: () => Promise<unknown>) => void run(name, task),
    runsFor: (name: string) => names.includes(name),
    anyRuns: names.length > 0,
  };
}
