import { useRef, useState } from 'react';
import { messageOf } from '../../../shell/base/error-message.ts';
import { toast } from '../../../shell/kit/toast.ts';

export type EntryTasks = ReturnType<typeof useEntryTasks>;

/** Runs one kind of action on entries, at most once at a time for each name, and reports what it throws. */
export function useEntryTasks(onFailure: (message: string, name: string) => void = (message) => toast.error(message)) {
  const [names, setNames] = useState<readonly string[]>([]);
  // A second click can come before the first one's state is drawn.
  const running = useRef(new Map<string, () => Promise<unknown>>());

  async function run(name: string, task: () => Promise<unknown>): Promise<void> {
    if (running.current.has(name)) return;
    running.current.set(name, task);
    setNames([...running.current.keys()]);
    const isCurrent = () => running.current.get(name) === task;
    try {
      await task();
    } catch (error) {
      if (isCurrent()) onFailure(messageOf(error), name);
    } finally {
      if (isCurrent()) forget(name);
    }
  }

  function forget(name: string): void {
    running.current.delete(name);
    setNames([...running.current.keys()]);
  }

  return {
    start: (name: string, task: () => Promise<unknown>) => void run(name, task),
    /** For an entry that was removed: the task still ends, but its failure is not reported. */
    forget,
    runsFor: (name: string) => names.includes(name),
    anyRuns: names.length > 0,
  };
}
