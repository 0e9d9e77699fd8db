import type { ModelProvider, SelectedModel } from '@velmor/shared/actions/work';
import type { ServiceOrigins } from '../../core/base/service-origins.ts';
import { ENDPOINTS, listOwnProviders, type OwnProvider, type OwnProviderSources } from './own-providers.ts';
import type { PlexaCatalog } from './plexa-catalog.ts';
import { PLEXA_PROVIDER, pickDefaultPlexaModel, plexaModelId, seesImages } from './plexa-models.ts';

export interface ModelProvidersNeeds extends OwnProviderSources {
  catalog: Pick<PlexaCatalog, 'readPlexaCatalog' | 'apiBase'>;
  origins: Pick<ServiceOrigins, 'routerSite'>;
}

/** The router of earlier versions. Its key still reaches the agent, its models no longer do. */
export const LEGACY_PLEXA_PROVIDER = 'plexa';

type Selection = Pick<SelectedModel, 'provider' | 'model'>;

/** Lists the models and those that can answer. Every call reads the catalogue and the stores again. */
export class ModelProviders {
  constructor(private readonly needs: ModelProvidersNeeds) {}

  /** The router, then those of the user's own providers that have a model to offer. */
  listModelProviders(): ModelProvider[] {
    const own = this.ownProviders().filter(({ models }) => models.length > 0);
    return [this.router(), ...own.map(toModelProvider)];
  }

  /** The same list as a value; every read computes it again. @public */
  get builtinProviders(): ModelProvider[] {
    return this.listModelProviders();
  }

  ownProviders(): OwnProvider[] {
    return listOwnProviders(this.needs);
  }

  /** Whether a provider has its key. An endpoint of the user may need none, but must be switched on. */
  isConfigured(provider: string): boolean {
    const isEndpoint = Object.values<string>(ENDPOINTS).includes(provider);
    if (isEndpoint) return this.ownProviders().some(({ id }) => id === provider);
    return this.needs.secrets.getApiKey(provider) !== null;
  }

  /** Only the router has a list of its models. Any other provider may have any model. */
  isModelSupported(selection: Selection): boolean {
    if (selection.provider !== PLEXA_PROVIDER) return selection.provider !== LEGACY_PLEXA_PROVIDER;
    return !isLegacyAutoModel(selection) && this.router().models.some(({ id }) => id === selection.model);
  }

  /** The model that the router recommends, else its first. */
  getDefaultModel(): SelectedModel | null {
    const picked = pickDefaultPlexaModel(this.needs.catalog.readPlexaCatalog('cn'));
    if (!picked) return null;
    return { provider: PLEXA_PROVIDER, model: plexaModelId(picked.key), displayName: picked.entry.name || picked.key };
  }

  private router(): ModelProvider {
    const { catalog, origins } = this.needs;
    const models = Object.entries(catalog.readPlexaCatalog('cn')).map(([key, entry]) => ({
      id: plexaModelId(key),
      name: entry.name || key,
      isRecommended: entry.isRecommended ?? false,
      supportsImage: seesImages(entry),
      isReasoning: entry.reasoning ?? false,
    }));
    return {
      id: PLEXA_PROVIDER,
      name: 'Plexa',
      envKey: 'PLEXA_CN_API_KEY',
      baseUrl: catalog.apiBase,
      signup: origins.routerSite,
      models,
    };
  }
}

/** Earlier versions let the router choose a model for each prompt. */
export function isLegacyAutoModel({ provider, model }: Selection): boolean {
  return provider === PLEXA_PROVIDER && model === plexaModelId('auto');
}

function toModelProvider({ id, name, envKey, baseUrl, models }: OwnProvider): ModelProvider {
  const offered = models.map(({ key, ...model }) => ({
    id: `${id}/${key}`,
    ...model,
    isRecommended: false,
    isReasoning: false,
  }));
  return { id, name, envKey, baseUrl, models: offered };
}
