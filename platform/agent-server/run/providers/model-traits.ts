import type { ModelDefinition, ProviderDefinition } from '../../configuration/configuration-contract.ts';

/** What earlier requests have shown about a model and its configuration does not say. */
export interface ModelTraits {
  refusesTemperature?: true;
  /** Learned from a context overflow. */
  maxRequestBytes?: number;
  /** Measured with the provider's token counts. */
  bytesPerToken?: number;
}

/** One record for each model in use, kept until the server exits. A changed address or limit starts a new one. */
export class ModelTraitsCache {
  private readonly traits = new Map<string, ModelTraits>();

  of(provider: ProviderDefinition, model: ModelDefinition): ModelTraits {
    const key = JSON.stringify([provider.baseURL, model.id, model.limit.context]);
    const traits = this.traits.get(key) ?? {};
    this.traits.set(key, traits);
    return traits;
  }
}
