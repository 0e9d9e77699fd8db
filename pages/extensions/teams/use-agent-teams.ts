import type { HubAgentItem } from '@velmor/shared/hub';
import { useCallback, useEffect, useRef, useState } from 'react';
import { messageOf } from '../../shell/base/error-message.ts';
import { listAgentTeams } from '../model/teams/team-client.ts';

interface TeamList {
  items: HubAgentItem[];
  nextCursor?: string;
  loading: boolean;
  /** With the cursor of the load that failed, for the retry. */
  failure?: { message: string; cursor?: string };
}

const LOADING_FIRST_PAGE: TeamList = { items: [], loading: true };

/** The hub's teams that match the query. `load` takes the cursor of a further page, or none for the first. */
export function useAgentTeams(query: string) {
  const [list, setList] = useState(LOADING_FIRST_PAGE);
  const generation = useRef(0);

  const load = useCallback(
    async (cursor?: string) => {
      const own = ++generation.current;
      const update = (change: (before: TeamList) => TeamList) => own === generation.current && setList(change);
      update((before) => (cursor ? { ...before, loading: true, failure: undefined } : LOADING_FIRST_PAGE));
      try {
        const { code, msg, data, nextCursor } = await listAgentTeams(query ? { q: query, cursor } : { cursor });
        if (code !== 0) throw new Error(msg);
        update(({ items }) => ({
          items: merged(items, data ?? []),
          nextCursor: nextCursor ?? undefined,
          loading: false,
        }));
      } catch (error) {
        update((before) => ({ ...before, loading: false, failure: { message: messageOf(error), cursor } }));
      }
    },
    [query],
  );
  useEffect(() => void load(), [load]);

  return { ...list, load };
}

/** A team that is listed already keeps its place and takes the newer record. */
function merged(listed: HubAgentItem[], received: HubAgentItem[]): HubAgentItem[] {
  return [...new Map([...listed, ...received].map((item) => [item.slug, item])).values()];
}
