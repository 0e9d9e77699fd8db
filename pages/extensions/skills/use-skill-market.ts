/*
 * Holds the market's query and the page that answers it. Every control replaces the query object,
 * the effect turns the new object into a request, and the answer is stored together with the query
 * it belongs to. Loading is not stored but follows from comparing the two. The hub pages by
 * cursor, so the way back is kept as a trail of cursors. The filters' options are loaded by a hook
 * of their own.
 */
import type { HubDictionaryItem, HubSource } from '@velmor/shared/hub';
import { useEffect, useState } from 'react';
import { messageOf } from '../../shell/base/error-message.ts';
import { requestSkillGroups, requestSkillLabels, requestSkillMarketList } from '../model/skills/skill-client.ts';
import { loadDictionary, nextFilledPage } from '../model/skills/skill-paging.ts';
import { type MarketSkill, marketSkillOf } from '../model/skills/skill-records.ts';

const PAGE_SIZE = 20;
const SEARCH_DELAY_MS = 300;

interface Filters {
  group?: string;
  labels: string[];
}

/** What the user asks for. Every new one starts a load and drops the answer to the one before. */
interface MarketQuery extends Filters {
  text: string;
  /** The cursors of the pages from the second up to the wanted one. */
  trail: string[];
  /**
   * Part of the query because the effect reads it: 300 for typing, 0 for everything else.
   */
  delayMs: number;
}

interface MarketPage {
  /**
   * The query that this page answers, or null when it answers none, which counts as loading.
   */
  query: MarketQuery | null;
  skills: MarketSkill[];
  nextCursor?: string;
  error?: string;
}

export type SkillMarket = ReturnType<typeof useSkillMarket>;

/** One page of the hub's skills, with search, filters and paging. */
export function useSkillMarket(groupScope: string | undefined, source: HubSource['source']) {
  const [query, setQuery] = useState<MarketQuery>({ text: '', labels: [], trail: [], delayMs: 0 });
  const [page, setPage] = useState<MarketPage>({ query: null, skills: [] });

  useEffect(() => {
    let current = true;
    const { text, group, labels, trail, delayMs } = query;
    // A fixed group scope wins over the chosen group, and an empty text is left out of the
    // request.
    const filter = { limit: PAGE_SIZE, q: text || undefined, labels, group: groupScope ?? group, source };
    const load = async () => {
      // The last cursor of the trail is the wanted page; an empty trail gives undefined, the first
      // page. From [], next with "c2" gives ["c2"], then "c3" gives ["c2", "c3"], and previous
      // returns to ["c2"].
      const loaded = await nextFilledPage((cursor) => requestSkillMarketList({ ...filter, cursor }), trail.at(-1))
        .then(({ items, nextCursor }) => ({ skills: items.map(marketSkillOf), nextCursor }))
        .catch((error) => ({ skills: [], error: messageOf(error) || 'Load failed' }));
      if (current) setPage({ query, ...loaded });
    };
    const timer = setTimeout(() => void load(), delayMs);
    // Clearing the timer stops a request that has not gone out; the flag discards the answer to
    // one that has.
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [query, groupScope, source]);

  // Compared by identity, so even a retry with equal contents counts as a new query.
  const loading = page.query !== query;
  // During a page change this is still the former page's cursor, so next must not be used while
  // loading.
  const { nextCursor } = page;
  const goTo = (trail: string[]) => setQuery({ ...query, trail, delayMs: 0 });
  return {
    query,
    loading,
    skills: page.skills,
    error: loading ? undefined : page.error,
    // Cursors belong to one search, so a new text or filter starts again at the first page.
    search: (text: string) => setQuery({ ...query, text, trail: [], delayMs: SEARCH_DELAY_MS }),
    filter(filters: Partial<Filters>) {
      // A cleared group arrives as an undefined value, which still overwrites the former group in
      // the spread.
      setQuery({ ...query, ...filters, trail: [], delayMs: 0 });
      setPage({ query: null, skills: [] });
    },
    retry: () => goTo(query.trail),
    previous: query.trail.length > 0 ? () => goTo(query.trail.slice(0, -1)) : undefined,
    next: nextCursor ? () => goTo([...query.trail, nextCursor]) : undefined,
  };
}

/** The groups and labels that the filters offer. */
export function useSkillDictionaries(source: HubSource['source']) {
  const [state, setState] = useState({
    groups: [] as HubDictionaryItem[],
    labels: [] as HubDictionaryItem[],
    error: '',
  });
  useEffect(() => {
    // If either dictionary fails, both lists are emptied and the message is shown.
    Promise.all([loadDictionary(requestSkillGroups, source), loadDictionary(requestSkillLabels, source)]).then(
      ([groups, labels]) => setState({ groups, labels, error: '' }),
      (error) => setState({ groups: [], labels: [], error: messageOf(error) }),
    );
  }, [source]);
  return state;
}
