import { createContext, useContext } from 'react';
import { useStore } from 'zustand';
import { createSharingStore, type SharingState, type SharingStore } from '../model/workspace-sharing.ts';

/** Contains a store and not its state, so that a view renders only when the part that it selects changes. */
export const SharingContext = createContext<SharingStore>(createSharingStore());

export function useSharing<Part>(select: (state: SharingState) => Part): Part {
  return useStore(useContext(SharingContext), select);
}
