import type { HubMcpItem } from '@velmor/shared/hub';

const MAX_PROMPTS = 6;
const MAX_PROMPT_LENGTH = 300;

export function filterMarket(items: HubMcpItem[], search: string): HubMcpItem[] {
  const query = search.trim().toLowerCase();
  const matches = (text: unknown) => typeof text === 'string' && text.toLowerCase().includes(query);
  return query ? items.filter(({ name, slug, description }) => [name, slug, description].some(matches)) : items;
}

/** The hub's list may shift between two pages: an item that comes again keeps its place. */
export function withNextPage(items: HubMcpItem[], page: HubMcpItem[]): HubMcpItem[] {
  return [...new Map([...items, ...page].map((item) => [item.slug, item])).values()];
}

/** The hub passes these on as their authors wrote them. */
export function quickPromptsOf(item: { quickPrompts?: unknown } | undefined): string[] {
  const given: unknown[] = Array.isArray(item?.quickPrompts) ? item.quickPrompts : [];
  const texts = given.flatMap((prompt) => (typeof prompt === 'string' ? prompt.trim() : []));
  return [...new Set(texts.filter((text) => text && text.length <= MAX_PROMPT_LENGTH))].slice(0, MAX_PROMPTS);
}
