import { searchForm } from '@velmor/shared/search-form';
import { pathBaseName } from '../../../shell/base/local-paths.ts';
import { uniquePaths } from './recent-files.ts';

const MAX_COMMANDS = 8;

/** One entry of the "@" list. */
export interface MentionItem {
  kind: 'file';
  value: string;
  display: string;
  recent: boolean;
}

/** One entry of the "/" list. */
export interface SlashCommand {
  name: string;
  description?: string;
}

/** The paths that contain the query: recent files first, then those with the query in their name, then the rest. */
export function rankMentions(query: string, recentFiles: readonly string[], found: readonly string[]): MentionItem[] {
  const wanted = searchForm(query);
  const rank = ({ value, recent }: MentionItem) =>
    recent ? 0 : searchForm(pathBaseName(value)).includes(wanted) ? 1 : 2;
  return uniquePaths([...recentFiles, ...found])
    .filter((path) => searchForm(path).includes(wanted))
    .map((path): MentionItem => ({ kind: 'file', value: path, display: path, recent: recentFiles.includes(path) }))
    .sort((a, b) => rank(a) - rank(b));
}

export function matchCommands(query: string, commands: readonly SlashCommand[]): SlashCommand[] {
  return rankNamed(query, commands).slice(0, MAX_COMMANDS);
}

/** Enter picks the first: names that begin with the query, then those that contain it, then descriptions. */
export function rankNamed<Item extends SlashCommand & { displayName?: string }>(
  query: string,
  items: readonly Item[],
): Item[] {
  const begins = (text = '') => searchForm(text).startsWith(searchForm(query.trim()));
  const rank = ({ name, displayName }: Item) =>
    begins(name) || begins(displayName) ? 0 : matchesQuery(query, name, displayName) ? 1 : 2;
  return items
    .filter(({ name, displayName, description }) => matchesQuery(query, name, displayName, description))
    .sort((a, b) => rank(a) - rank(b));
}

/** Whether one of the texts contains what the user typed into a search, in any letter case. */
export function matchesQuery(query: string, ...texts: (string | undefined)[]): boolean {
  const wanted = searchForm(query.trim());
  return texts.some((text) => text !== undefined && searchForm(text).includes(wanted));
}
