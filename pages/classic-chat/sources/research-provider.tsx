/*
 * Shares the state of the citation panel between the views that fill it and the panel that reads
 * it. `useShowSources` sets the results and opens the panel, and `CitePanel` lists them and closes
 * it.
 */
import type { SearchResult } from '@velmor/shared/search-result';
import { createContext, type ReactNode, useMemo, useState } from 'react';
import { useSignOut } from '../../shell/host/hub-event.ts';
import { useProvided } from '../../shell/state/provided.ts';

interface ResearchState {
  /** The web pages that the panel lists. */
  searchResultList: readonly SearchResult[];
  setSearchResultList(results: readonly SearchResult[]): void;
  /** The panel is open. */
  isOpenKeyPoints: boolean;
  setIsOpenKeyPoints(open: boolean): void;
  activeTab: string;
  setActiveTab(tab: string): void;
  outline: string;
  setOutline(outline: string): void;
}

const ResearchContext = createContext<ResearchState | null>(null);

/** Which sources the citation panel shows. */
export function ResearchProvider({ children }: { children: ReactNode }) {
  const [searchResultList, setSearchResultList] = useState<readonly SearchResult[]>([]);
  const [isOpenKeyPoints, setIsOpenKeyPoints] = useState(false);
  const [activeTab, setActiveTab] = useState('summary');
  const [outline, setOutline] = useState('');

  // The sources belong to the user's conversation, so they are emptied as well as hidden.
  // `activeTab` keeps its value.
  useSignOut(() => {
    setIsOpenKeyPoints(false);
    setSearchResultList([]);
    setOutline('');
  });

  // Without the memo, each render of the provider would render all readers of the context. The
  // setters are missing from the dependencies because React keeps them the same.
  const state = useMemo<ResearchState>(
    () => ({
      searchResultList,
      setSearchResultList,
      isOpenKeyPoints,
      setIsOpenKeyPoints,
      activeTab,
      setActiveTab,
      outline,
      setOutline,
    }),
    [searchResultList, isOpenKeyPoints, activeTab, outline],
  );
  return <ResearchContext value={state}>{children}</ResearchContext>;
}

/**
 * Needs a `ResearchProvider` above it; the context's null default marks its absence.
 */
export function useResearchContext(): ResearchState {
  return useProvided(ResearchContext, 'useResearchContext must be used within a ResearchProvider');
}
