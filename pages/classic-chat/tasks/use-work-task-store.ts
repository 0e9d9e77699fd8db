import { useStore } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import { workTaskStore } from '../model/task-store.ts';

type Value = ReturnType<typeof workTaskStore.getState>;

/** The page's one store of tasks. A view is drawn again only when its slice changes. */
export function useWorkTaskStore<Slice>(select: (value: Value) => Slice): Slice {
  return useStore(workTaskStore, useShallow(select));
}
