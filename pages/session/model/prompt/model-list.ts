import type { ModelProvider } from '@velmor/shared/actions/work';
import { matchesQuery } from './suggestions.ts';

/** The providers that match a search, with their matching models. Those with an API key come first. */
export function listProviders(
  providers: readonly ModelProvider[],
  configuredIds: ReadonlySet<string>,
  query: string,
): (ModelProvider & { configured: boolean })[] {
  return providers
    .flatMap((provider) => {
      const configured = configuredIds.has(provider.id.toLowerCase());
      if (matchesQuery(query, provider.name, provider.id)) return { ...provider, configured };
      const models = provider.models.filter(({ name, id }) => matchesQuery(query, name, id));
      return models.length > 0 ? { ...provider, configured, models } : [];
    })
    .sort((a, b) => Number(b.configured) - Number(a.configured) || a.name.localeCompare(b.name));
}
