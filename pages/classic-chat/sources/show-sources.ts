/*
 * Fills the shared research state with one answer's sources and then opens the panel.
 */
import type { SearchResult } from '@velmor/shared/search-result';
import { useResearchContext } from './research-provider.tsx';

/** Opens the citation panel with the sources of an answer. */
export function useShowSources(): (sources: readonly SearchResult[], outline?: string) => void {
  const { setSearchResultList, setActiveTab, setOutline, setIsOpenKeyPoints } = useResearchContext();
  return (sources, outline) => {
    setSearchResultList(sources);
    setActiveTab('cite');
    // An omitted outline keeps the previous one; an empty one replaces it.
    if (outline !== undefined) setOutline(outline);
    setIsOpenKeyPoints(true);
  };
}
