/*
 * Joins the host's providers, key states and selected model into one list. Each provider gets its
 * key state by id, from which `usable` and then `inUse` follow. `selectModel` writes the choice
 * back but leaves a loaded list as it is.
 */
import type { ApiKeyStatus, ModelProvider, ProviderModel, SelectedModel } from '@velmor/shared/actions/work';
import { workSettingsClient } from './work-settings-client.ts';

export interface ProviderAuthEntry extends Pick<ModelProvider, 'id' | 'name' | 'signup' | 'models'> {
  apiKeyStatus: ApiKeyStatus | null;
  /** It has a key, or is an endpoint of the user that needs none. */
  usable: boolean;
  /**
   * Implies `usable`: a selected provider that has lost its key is not in use.
   */
  inUse: boolean;
}

export interface ProviderList {
  /** The provider in use first, the others in the host's order. */
  entries: ProviderAuthEntry[];
  /**
   * May name a provider that no entry marks as in use.
   */
  selectedModel: SelectedModel | null;
}

export async function loadProviderList(): Promise<ProviderList> {
  // The requests run together, and one rejection fails the whole load.
  const [providers, keys, selectedModel] = await Promise.all([
    workSettingsClient.getAvailableProviders(),
    workSettingsClient.getAllApiKeyStatus(),
    workSettingsClient.getSelectedModel(),
  ]);
  const entries = (providers ?? []).map(({ id, name, signup, models }) => {
    const apiKeyStatus = keys?.[id] ?? null;
    const usable = apiKeyStatus?.exists === true || apiKeyStatus?.keyless === true;
    return { id, name, signup, models, apiKeyStatus, usable, inUse: usable && selectedModel?.provider === id };
  });
  // The sort is stable, so providers with equal `inUse` keep their order.
  return { entries: entries.sort((a, b) => Number(b.inUse) - Number(a.inUse)), selectedModel };
}

export function selectModel({ id }: Pick<ModelProvider, 'id'>, model: ProviderModel): Promise<boolean> {
  return workSettingsClient.setSelectedModel({ provider: id, model: model.id, displayName: model.name });
}
