import type { EndpointConfig } from '@velmor/shared/actions/work';
import { fieldsOf } from '@velmor/shared/is-record';
import { trimmedText } from '../../core/base/json-texts.ts';
import type { AppSettings } from '../../core/storage/app-settings.ts';
import type { SecureStorage } from '../../core/storage/secure-storage.ts';

/**
 * A model server that the user reaches without the router: their own endpoint, or a vendor for which they have a key.
 */
export interface OwnProvider extends ProviderAddress {
  /** The variable that contains its key in the agent server's environment. */
  envKey: string;
  hasKey: boolean;
  models: OwnModel[];
}

interface ProviderAddress {
  id: string;
  name: string;
  protocol: 'openai' | 'anthropic';
  /** Up to and with the version: the agent adds "/chat/completions" or "/messages". */
  baseUrl: string;
}

interface OwnModel {
  /** The name that the server knows. */
  key: string;
  name: string;
  supportsImage: boolean;
}

export interface OwnProviderSources {
  settings: Pick<
    AppSettings,
    'loadSelectedModel' | 'loadOllamaConfig' | 'loadOpenAICompatibleConfig' | 'loadAnthropicCompatibleConfig'
  >;
  secrets: Pick<SecureStorage, 'getApiKey'>;
}

/** The provider ids of the user's endpoints. */
export const ENDPOINTS = {
  ollama: 'ollama',
  openAI: 'openai-compatible',
  anthropic: 'anthropic-compatible',
} as const;

const VENDORS: readonly ProviderAddress[] = [
  { id: 'anthropic', name: 'Anthropic', protocol: 'anthropic', baseUrl: 'https://api.anthropic.com/v1' },
  { id: 'openai', name: 'OpenAI', protocol: 'openai', baseUrl: 'https://api.openai.com/v1' },
  {
    id: 'google',
    name: 'Google',
    protocol: 'openai',
    baseUrl: 'https://generativelanguage.googleapis.com/v1beta/openai',
  },
  { id: 'deepseek', name: 'DeepSeek', protocol: 'openai', baseUrl: 'https://api.deepseek.com/v1' },
  { id: 'xai', name: 'xAI', protocol: 'openai', baseUrl: 'https://api.x.ai/v1' },
];
/** Its API refuses a request with an image. The current models of the other vendors accept them. */
const TEXT_ONLY_VENDOR = 'deepseek';
const OLLAMA_ORIGIN = 'http://127.0.0.1:11434';

/** The endpoints that are switched on, then the vendors with a stored key. */
export function listOwnProviders({ settings, secrets }: OwnProviderSources): OwnProvider[] {
  const selected = settings.loadSelectedModel();
  const complete = (address: ProviderAddress, models: OwnModel[], supportsImage: boolean): OwnProvider => {
    // Vendors have no model list here, and an endpoint's list may be incomplete, so the selected model is added.
    const key = selected?.provider === address.id ? String(selected.model).slice(address.id.length + 1) : '';
    const unlisted = key !== '' && !models.some((model) => model.key === key);
    return {
      ...address,
      envKey: `VELMOR_PROVIDER_KEY_${address.id.toUpperCase().replaceAll('-', '_')}`,
      hasKey: secrets.getApiKey(address.id) !== null,
      models: unlisted ? [...models, { key, name: selected?.displayName || key, supportsImage }] : models,
    };
  };
  return [
    ...enabledEndpoints(settings).map(({ config, ...address }) => complete(address, modelsOf(config), false)),
    ...VENDORS.map((vendor) => complete(vendor, [], vendor.id !== TEXT_ONLY_VENDOR)).filter(({ hasKey }) => hasKey),
  ];
}

/** For the agent server's environment: exactly the variables that the entries of these providers name, with their keys. */
export function providerKeyVariables(sources: OwnProviderSources): Record<string, string> {
  const variables = listOwnProviders(sources).map(({ id, envKey }) => [envKey, sources.secrets.getApiKey(id)]);
  return Object.fromEntries(variables.filter(([, key]) => key !== null));
}

/** The origin that receives an endpoint's key, whether or not the endpoint is enabled. Null without an address. */
export function endpointOrigin(provider: string, config: EndpointConfig | null): string | null {
  if (!config) return null;
  const address = trimmedText(config.baseUrl) || (provider === ENDPOINTS.ollama ? OLLAMA_ORIGIN : '');
  return URL.canParse(address) ? new URL(address).origin : address || null;
}

function enabledEndpoints(settings: OwnProviderSources['settings']): (ProviderAddress & { config: EndpointConfig })[] {
  const endpoints = [
    {
      id: ENDPOINTS.ollama,
      name: 'Ollama',
      protocol: 'openai',
      config: settings.loadOllamaConfig(),
      baseOf: (address: string) => withVersion(address || OLLAMA_ORIGIN),
    },
    {
      id: ENDPOINTS.openAI,
      name: 'OpenAI Compatible',
      protocol: 'openai',
      config: settings.loadOpenAICompatibleConfig(),
      baseOf: (address: string) => address,
    },
    {
      id: ENDPOINTS.anthropic,
      name: 'Anthropic Compatible',
      protocol: 'anthropic',
      config: settings.loadAnthropicCompatibleConfig(),
      baseOf: (address: string) => address && withVersion(address),
    },
  ] as const;
  return endpoints.flatMap(({ config, baseOf, ...names }) => {
    if (!config || config.enabled === false) return [];
    const baseUrl = baseOf(trimmedText(config.baseUrl).replace(/\/+$/, ''));
    return baseUrl ? [{ ...names, baseUrl, config }] : [];
  });
}

/** The addresses of these two kinds of server are handed around without the version of their interface. */
function withVersion(address: string): string {
  return /\/v\d+$/.test(address) ? address : `${address}/v1`;
}

function modelsOf({ models }: EndpointConfig): OwnModel[] {
  return (Array.isArray(models) ? models : []).flatMap((model) => {
    const { id, name, supportsImage } = fieldsOf(typeof model === 'string' ? { id: model } : model);
    const key = trimmedText(id);
    return key ? [{ key, name: trimmedText(name) || key, supportsImage: supportsImage === true }] : [];
  });
}
