import { useStore } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import { workTaskStore } from '../model/task-store.ts';

type Value = ReturnType<typeof workTaskStore.getState>;

/** Returns a part of the task store. The view renders only when that part changes. */
export function useWorkTaskStore<Slice>(select: (value: Value) => Slice): Slice {
  return useStore(workTaskStore, useShallow(select));
}
