import type { ActivityRecord } from '@velmor/shared/actions/activity';
import { createContext, useContext } from 'react';
import { useStore } from 'zustand';
import { type ActivityState, type ActivityStore, createActivityStore } from '../model/activity-store.ts';

const noActivity = createActivityStore();
noActivity.setState({ markRead: async () => {} });

/** Contains a store and not its state, so that a view renders only when the part that it selects changes. */
export const ActivityContext = createContext<ActivityStore>(noActivity);

export function useActivity<Part>(select: (state: ActivityState) => Part): Part {
  return useStore(useContext(ActivityContext), select);
}

export function useDirectoryActivity(directory: string | null | undefined): ActivityRecord | null {
  return useActivity(({ activities }) => (directory && activities.get(directory)) || null);
}
