import type { CloudResult } from './account.ts';
import type { PlainRequest, Request } from './action.ts';

/** The model that answers the user's prompts. */
export interface SelectedModel {
  /** "plexa-cn" */
  provider: string;
  /** The provider's id, a slash and the model's own key. */
  model: string;
  displayName: string;
}

export interface ProviderModel {
  /** The provider's id, a slash and the model's own key. */
  id: string;
  name: string;
  isRecommended: boolean;
  supportsImage: boolean;
  isReasoning: boolean;
}

export interface ModelProvider {
  id: string;
  name: string;
  /** The environment variable that contains its key for the agent. */
  envKey: string;
  baseUrl: string;
  /** The page on which a user can create an account. */
  signup?: string;
  models: ProviderModel[];
}

export interface ApiKeyStatus {
  /** Whether a key is stored. */
  exists: boolean;
  /** An enabled endpoint of the user without a key. Its models can still be selected. */
  keyless?: true;
  /** The key's first and last four characters; none of a key that they would show whole. */
  maskedKey: string | null;
}

/**
 * A model server of the user's own. Its models are those of the provider "ollama", "openai-compatible" or
 * "anthropic-compatible". Further fields are kept as they are sent.
 */
export interface EndpointConfig {
  enabled?: boolean;
  baseUrl?: string;
  /** The models to offer, by the names that the server knows. */
  models?: (string | { id: string; name?: string; supportsImage?: boolean })[];
  /** Stored encrypted and never returned. "" removes the stored key, and without the field it is not changed. */
  apiKey?: string;
  [field: string]: unknown;
}

/** A key of the user's router account. */
export interface PlexaKeyRecord {
  id: string | number;
  name: string;
  disabled: boolean;
  /** Holds "****" when the service does not show it in full. */
  apiKey: string;
  createTime?: string | number;
}

type OfProvider = { provider: string };
type GetEndpoint = Request<undefined, { config: EndpointConfig | null }>;
type SetEndpoint = Request<{ config: EndpointConfig }>;

export interface WorkActions {
  'work:saveApiKey': Request<OfProvider & { apiKey: string }>;
  'work:getApiKeyStatus': Request<OfProvider, ApiKeyStatus>;
  'work:deleteApiKey': Request<OfProvider>;
  'work:getAllApiKeyStatus': Request<undefined, Record<string, ApiKeyStatus>>;
  'work:hasAnyApiKey': Request<undefined, { hasKey: boolean }>;

  /** A model that can answer now, or null. */
  'work:getSelectedModel': Request<undefined, { model: SelectedModel | null }>;
  'work:setSelectedModel': Request<{ model: SelectedModel }>;
  /** `plexaCache` holds the time at which the router's catalogue was last fetched. */
  'work:getAvailableProviders': Request<undefined, { providers: ModelProvider[]; plexaCache: { cn: number | null } }>;
  'work:refreshPlexaModels': Request<{ region: 'cn' }, { region: 'cn'; count: number; updatedAt: number }>;

  'work:getOllamaConfig': GetEndpoint;
  'work:setOllamaConfig': SetEndpoint;
  'work:getOpenAICompatibleConfig': GetEndpoint;
  'work:setOpenAICompatibleConfig': SetEndpoint;
  'work:getAnthropicCompatibleConfig': GetEndpoint;
  'work:setAnthropicCompatibleConfig': SetEndpoint;

  'work:getWorkingDirectory': Request<undefined, { directory: string | null }>;
  'work:setWorkingDirectory': Request<{ directory: string }>;
  'work:getAllSettings': Request<
    undefined,
    { settings: Record<string, unknown>; apiKeyStatus: Record<string, boolean> }
  >;
  'work:checkZarnCli': Request<undefined, { installed: boolean; version: string | null }>;

  'work:getImageRoutingEnabled': Request<undefined, { enabled: boolean }>;
  'work:setImageRoutingEnabled': Request<{ enabled: boolean }>;
  /** Null lets the program choose the model for pictures. */
  'work:getImageAgentModel': Request<undefined, { modelId: string | null }>;
  'work:setImageAgentModel': Request<{ modelId?: string | null }>;
}

/** The user's account with the model router. */
export interface PlexaActions {
  'plexa:balance': PlainRequest<undefined, CloudResult<{ availableBalance: number }>>;
  'plexa:keys': PlainRequest<undefined, CloudResult<{ records: PlexaKeyRecord[] }>>;
  /** The only answer that shows the new key in full. */
  'plexa:create-key': PlainRequest<{ name: string }, CloudResult<{ apiKey: string }>>;
  'plexa:delete-key': PlainRequest<Pick<PlexaKeyRecord, 'id'>, CloudResult>;
  'plexa:sso-token': PlainRequest<Record<string, unknown> | undefined, CloudResult<{ token: string }>>;
}
