import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import { matchCommands, rankMentions, type SlashCommand } from '../model/prompt/suggestions.ts';

const SEARCH_DELAY_MS = 150;

/** The entries of the "@" list. The query is null while the list is closed. */
export function useFileSuggestions(
  query: string | null,
  searchFiles: ((query: string) => Promise<readonly string[]>) | undefined,
  recentFiles: readonly string[] | undefined,
) {
  const [found, setFound] = useState<{ query: string; paths: readonly string[] } | null>(null);

  useEffect(() => {
    if (query === null) return setFound(null);
    let current = true;
    const search = async () => {
      const paths = (await searchFiles?.(query).catch(() => null)) ?? [];
      if (current) setFound({ query, paths });
    };
    const timer = setTimeout(() => void search(), query === '' ? 0 : SEARCH_DELAY_MS);
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [query, searchFiles]);

  // Until the search answers, the last result is narrowed: the list does not flicker, and Enter picks what is shown.
  const items = useMemo(
    () => (query === null ? [] : rankMentions(query, recentFiles ?? [], found?.paths ?? [])),
    [query, recentFiles, found],
  );
  return { items, searching: query !== null && found?.query !== query };
}

/** The entries of the "/" list. The commands are fetched when it first opens. */
export function useCommandSuggestions(
  query: string | null,
  listCommands: (() => Promise<readonly SlashCommand[]>) | undefined,
  workspaceRoot: string | undefined,
): SlashCommand[] {
  const [loaded, setLoaded] = useState<{ root?: string; commands: readonly SlashCommand[] }>({ commands: [] });
  // Commands belong to a workspace, and the editor of a new session outlives a change of workspace.
  const requested = useRef<{ root?: string } | null>(null);
  const open = query !== null;
  const load = useEffectEvent(async (request: { root?: string }) => {
    requested.current = request;
    const commands = (await listCommands?.().catch(() => null)) ?? [];
    if (requested.current === request) setLoaded({ ...request, commands });
  });

  useEffect(() => {
    if (open && (!requested.current || requested.current.root !== workspaceRoot)) void load({ root: workspaceRoot });
  }, [open, workspaceRoot]);

  return useMemo(
    () => (query === null || loaded.root !== workspaceRoot ? [] : matchCommands(query, loaded.commands)),
    [query, loaded, workspaceRoot],
  );
}
