/*
 * Fills the provider, agent and model sections of a template from the catalogue, the user's own
 * providers and the stored settings. The provider map is built first, because the model chosen for
 * the image agent counts only if that map lists it. The selected model is resolved separately, by
 * asking the providers instead of the map. The template is left unmodified, since each section is
 * copied before it is changed.
 */
import { fieldsOf } from '@velmor/shared/is-record';
import type { Logger } from '../../core/base/host-logger.ts';
import type { ServiceOrigins } from '../../core/base/service-origins.ts';
import type { AppSettings } from '../../core/storage/app-settings.ts';
import type { AgentConfigFile } from '../files/config-file.ts';
import { isLegacyAutoModel, type ModelProviders } from '../models/model-providers.ts';
import type { OwnProvider } from '../models/own-providers.ts';
import type { PlexaCatalog } from '../models/plexa-catalog.ts';
import { PLEXA_PROVIDER, type PlexaModels, plexaModelId, seesImages } from '../models/plexa-models.ts';

export interface ModelSources {
  settings: Pick<AppSettings, 'loadSelectedModel' | 'loadImageRouting' | 'loadImageAgentModel'>;
  catalog: Pick<PlexaCatalog, 'readPlexaCatalog' | 'apiBase'>;
  providers: Pick<ModelProviders, 'ownProviders' | 'isConfigured' | 'isModelSupported' | 'getDefaultModel'>;
  origins: Pick<ServiceOrigins, 'routerSite'>;
  log: Logger;
}

/** The agent that looks at pictures for a model that cannot. */
export const IMAGE_AGENT = 'image-agent';
/** A model may think for minutes before its first word, and between two of them. */
const MODEL_TIMEOUTS = { timeout: 300_000, chunkTimeout: 300_000 };

/**
 * A template with the current providers and models. It contains the names of the variables with the keys, but no key.
 */
export function withModels(template: AgentConfigFile, sources: ModelSources): AgentConfigFile {
  const catalogue = sources.catalog.readPlexaCatalog('cn');

  const provider = { ...fieldsOf(template.provider) };
  if (PLEXA_PROVIDER in provider) provider[PLEXA_PROVIDER] = routerEntry(provider[PLEXA_PROVIDER], catalogue, sources);
  // An own provider whose id is already in the map replaces that entry whole; nothing of the two
  // is merged.
  for (const own of sources.providers.ownProviders()) provider[own.id] = ownEntry(own);

  const agent = { ...fieldsOf(template.agent) };
  if (IMAGE_AGENT in agent) {
    const { settings } = sources;
    const chosen = settings.loadImageAgentModel();
    // The chosen model may be gone, or its provider switched off.
    const offered = Object.entries(provider).flatMap(([id, entry]) =>
      Object.keys(fieldsOf(fieldsOf(entry).models)).map((key) => `${id}/${key}`),
    );
    // With a provider "p" that lists the key "m", only the choice "p/m" is accepted. A choice that
    // is not offered falls back to the best catalogue model that sees images.
    const model = chosen && offered.includes(chosen) ? chosen : pickImageModel(catalogue);
    // With routing off or no model found, the agent is removed entirely, so that it cannot stay
    // behind with the template's settings.
    if (model && settings.loadImageRouting()) agent[IMAGE_AGENT] = { ...fieldsOf(agent[IMAGE_AGENT]), model };
    else delete agent[IMAGE_AGENT];
  }

  return { ...template, provider, agent, model: selectedModel(sources) ?? template.model };
}

function routerEntry(inTemplate: unknown, catalogue: PlexaModels, { catalog, origins }: ModelSources) {
  const entry = fieldsOf(inTemplate);
  const headers = { 'HTTP-Referer': `${origins.routerSite}/`, 'X-Title': 'velmor' };
  // The order of the spreads decides who wins: the template's options may override the base
  // address, but not the timeouts.
  return {
    ...entry,
    options: { baseURL: catalog.apiBase, ...fieldsOf(entry.options), ...MODEL_TIMEOUTS },
    models: Object.fromEntries(Object.entries(catalogue).map(([key, model]) => [key, { ...model, headers }])),
  };
}

function ownEntry({ protocol, baseUrl, hasKey, envKey, models }: OwnProvider) {
  const entries = models.map(({ key, name, supportsImage }) => [
    key,
    { name, modalities: { input: supportsImage ? ['text', 'image'] : ['text'], output: ['text'] } },
  ]);
  // Without a key the spread adds nothing, so the options have no apiKey at all. With envKey "X"
  // the text is "{env:X}", a reference in place of the key itself.
  return {
    protocol,
    options: { baseURL: baseUrl, ...(hasKey && { apiKey: `{env:${envKey}}` }), ...MODEL_TIMEOUTS },
    models: Object.fromEntries(entries),
  };
}

function pickImageModel(catalogue: PlexaModels): string | undefined {
  // The sort is stable, so models of equal rank keep the catalogue's order. Ranks 1, 2, 0 put the
  // third model first. If no model sees images, `best` is undefined and so is the result.
  const [best] = Object.entries(catalogue)
    .filter(([, model]) => seesImages(model))
    .map(([key, { name }]) => ({ key, rank: imageRank(`${key} ${name}`.toLowerCase()) }))
    .sort((a, b) => a.rank - b.rank);
  return best && plexaModelId(best.key);
}

/** The lowest is preferred. */
function imageRank(label: string): number {
  if (label.includes('verbo')) return 0;
  return label.includes('kimi') ? 2 : 1;
}

function selectedModel({ settings, providers, log }: ModelSources): string | undefined {
  const selected = settings.loadSelectedModel();
  if (!selected) return undefined;
  const configured = providers.isConfigured(selected.provider);
  if (configured && providers.isModelSupported(selected)) {
    log.info(`[ConfigInjector] Injected selected model: ${selected.model}`);
    return selected.model;
  }
  // Only a selection from the Plexa provider is replaced by the default model. For other providers
  // the result is undefined, and withModels keeps the template's model.
  const substitute = configured && selected.provider === PLEXA_PROVIDER ? providers.getDefaultModel() : null;
  if (substitute) {
    log.info(`[ConfigInjector] Repaired unavailable selected model "${selected.model}" to "${substitute.model}"`);
    return substitute.model;
  }
  const unusable = configured ? 'model is not in current catalog' : `no API key for provider "${selected.provider}"`;
  const reason = isLegacyAutoModel(selected) ? 'legacy auto model' : unusable;
  log.info(`[ConfigInjector] Selected model ${selected.model} skipped: ${reason}`);
  return undefined;
}
