import { isDeepStrictEqual } from 'node:util';
import type { CloudResult } from '@velmor/shared/actions/account';
import type { ApiKeyStatus, EndpointConfig, PlexaKeyRecord, SelectedModel } from '@velmor/shared/actions/work';
import type { Logger } from '../../core/base/host-logger.ts';
import { Refusal } from '../../core/channel/action-results.ts';
import type { PageAddressing } from '../../core/channel/page-addressing.ts';
import type { AppSettings } from '../../core/storage/app-settings.ts';
import { keyProviders, type SecureStorage } from '../../core/storage/secure-storage.ts';
import type { PlexaAccountApi } from '../cloud/plexa-account-api.ts';
import type { AgentConfigFile } from '../files/config-file.ts';
import { isLegacyAutoModel, LEGACY_PLEXA_PROVIDER, type ModelProviders } from '../models/model-providers.ts';
import { endpointOrigin, providerKeyVariables } from '../models/own-providers.ts';
import type { PlexaAutoConfig } from '../models/plexa-auto-config.ts';
import type { PlexaCatalog } from '../models/plexa-catalog.ts';
import { PLEXA_PROVIDER } from '../models/plexa-models.ts';

/** What a change of the model settings needs of the agent server. */
export interface ConfiguredAgentServer {
  isRunning(): boolean;
  /**
   * Writes the configuration and restarts the process with a new environment, as soon as no run would be ended by it.
   * `restarted` tells whether it did.
   */
  refreshEnvironment(): Promise<{ postponed: boolean; restarted: Promise<boolean> }>;
  /** A running server notices the new file itself. */
  writeGlobalZarnConfigIfChanged(): unknown;
  /** Returns whether the agent now uses the stored image model. */
  syncImageAgentModelConfig(): Promise<boolean>;
}

export interface ModelSettingsNeeds {
  settings: AppSettings;
  secrets: SecureStorage;
  providers: ModelProviders;
  catalog: Pick<PlexaCatalog, 'refreshPlexaCatalog'>;
  plexaAccount: Pick<PlexaAccountApi, 'fetchPlexaKeys' | 'removePlexaKey'>;
  routerKey: Pick<
    PlexaAutoConfig,
    'autoProvisionPlexaKey' | 'ensurePlexaDefaultModel' | 'markPlexaKeyUserModified' | 'resetPlexaAutoConfigFlags'
  >;
  /** Null when it cannot be built. */
  buildDefaultConfig(): AgentConfigFile | null;
  server: ConfiguredAgentServer;
  pages: Pick<PageAddressing, 'broadcastToWindows'>;
  log: Logger;
}

interface EndpointStore {
  load(): EndpointConfig | null;
  save(config: EndpointConfig): void;
}

/** Stores keys, endpoints and the selected model, and applies changes to the running agent server. */
export class ModelSettings {
  constructor(private readonly needs: ModelSettingsNeeds) {}

  async saveApiKey(provider: string, key: string): Promise<void> {
    const { secrets, routerKey, catalog, log } = this.needs;
    secrets.setApiKey(provider, key);
    if (provider === PLEXA_PROVIDER) {
      // Before the wait for the router: a sign-out during it would take this key for a provisioned one, and remove it.
      routerKey.markPlexaKeyUserModified();
      await catalog
        .refreshPlexaCatalog('cn')
        .catch((error: unknown) => log.warn('[WorkSettings] plexa-cn model refresh after key save failed:', error));
      routerKey.ensurePlexaDefaultModel();
    }
    await this.restartZarnAfterSettingsChange(`API key saved for ${provider}`);
  }

  async deleteApiKey(provider: string): Promise<void> {
    const { secrets, settings, routerKey } = this.needs;
    secrets.removeApiKey(provider);
    if (settings.loadSelectedModel()?.provider?.toLowerCase() === provider.toLowerCase()) settings.clearSelectedModel();
    if (provider === PLEXA_PROVIDER) routerKey.resetPlexaAutoConfigFlags();
    await this.restartZarnAfterSettingsChange(`API key deleted for ${provider}`);
  }

  /** Deletes a key of the router account. The one in use makes room for another, because the router now refuses it. */
  async deletePlexaKey({ id }: Pick<PlexaKeyRecord, 'id'>): Promise<CloudResult> {
    const { secrets, routerKey, plexaAccount } = this.needs;
    const { data } = await plexaAccount.fetchPlexaKeys();
    const deleted = data?.records?.find((record) => record.id === id);
    const result = await plexaAccount.removePlexaKey({ id });
    const key = secrets.getApiKey(PLEXA_PROVIDER);
    if (result.code !== 0 || !deleted || !key || !isListedAs(deleted.apiKey, key)) return result;
    secrets.removeApiKey(PLEXA_PROVIDER);
    routerKey.resetPlexaAutoConfigFlags();
    await routerKey.autoProvisionPlexaKey();
    await this.restartZarnAfterSettingsChange('API key in use deleted from the router account');
    return result;
  }

  apiKeyStatus(provider: string): ApiKeyStatus {
    const key = this.needs.secrets.getApiKey(provider);
    if (key) return { exists: true, maskedKey: maskOf(key) };
    return { exists: false, maskedKey: null, ...(this.needs.providers.isConfigured(provider) && { keyless: true }) };
  }

  /** With the user's endpoints: the pages offer only the models of providers that they find here. */
  allApiKeyStatus(): Record<string, ApiKeyStatus> {
    const ids = [...keyProviders, ...this.needs.providers.ownProviders().map(({ id }) => id)];
    return Object.fromEntries(ids.map((id) => [id, this.apiKeyStatus(id)]));
  }

  /** The stored model if it can answer, else one that can. Only a router model that is gone is replaced in the store. */
  getSelectedModel(): SelectedModel | null {
    const { settings, providers, log } = this.needs;
    const stored = settings.loadSelectedModel();
    if (!stored) return this.resolveDefaultModelFromConfig();
    const supported = providers.isModelSupported(stored);
    if (supported && providers.isConfigured(stored.provider)) return stored;

    const wasRouterModel = !supported && [PLEXA_PROVIDER, LEGACY_PLEXA_PROVIDER].includes(stored.provider);
    const repaired = wasRouterModel && providers.isConfigured(PLEXA_PROVIDER) && providers.getDefaultModel();
    if (!repaired) return this.resolveDefaultModelFromConfig();
    settings.saveSelectedModel(repaired);
    log.info(`[WorkSettings] Repaired unavailable Plexa model "${stored.model}" to "${repaired.model}"`);
    return repaired;
  }

  /** The agent server is not notified: every prompt names its model. */
  setSelectedModel(model: SelectedModel): void {
    const { settings, providers } = this.needs;
    if (isLegacyAutoModel(model)) throw new Refusal('不支持选择 plexa-cn/auto');
    if (!providers.isConfigured(model.provider)) throw new Refusal(`提供商 ${model.provider} 尚未配置 API Key`);
    settings.saveSelectedModel(model);
  }

  /** The key goes into the encrypted store and the rest into `store`. After a change of origin it must be entered again. */
  async saveEndpoint(provider: string, { apiKey, ...config }: EndpointConfig, store: EndpointStore): Promise<void> {
    const { secrets, server, pages } = this.needs;
    const keysBefore = providerKeyVariables(this.needs);
    const key = typeof apiKey === 'string' ? apiKey.trim() : null;
    const originBefore = endpointOrigin(provider, store.load());
    const moved = originBefore !== null && originBefore !== endpointOrigin(provider, config);
    // In this order a failed write never leaves a key beside an address that it was not entered for.
    if (key === '' || moved) secrets.removeApiKey(provider);
    store.save(config);
    if (key) secrets.setApiKey(provider, key);
    if (isDeepStrictEqual(providerKeyVariables(this.needs), keysBefore)) server.writeGlobalZarnConfigIfChanged();
    else await this.restartZarnAfterSettingsChange(`API key changed for ${provider}`);
    pages.broadcastToWindows('haldenProvidersChanged', {});
  }

  /** Without it, the agent has no other one to look at pictures, and says that it cannot see them. */
  async setImageRouting(enabled: boolean): Promise<void> {
    this.needs.settings.saveImageRouting(enabled);
    await this.applyImageAgent();
  }

  async setImageAgentModel(model: string | null): Promise<void> {
    this.needs.settings.saveImageAgentModel(model);
    await this.applyImageAgent();
  }

  private async applyImageAgent(): Promise<void> {
    if (!(await this.needs.server.syncImageAgentModelConfig())) throw new Error('图片模型配置同步失败，请重试');
  }

  private resolveDefaultModelFromConfig(): SelectedModel | null {
    const { buildDefaultConfig, providers, log } = this.needs;
    try {
      const model = buildDefaultConfig()?.model;
      if (typeof model !== 'string') return null;
      const provider = providers.listModelProviders().find(({ id }) => model.startsWith(`${id}/`));
      if (!provider || !providers.isConfigured(provider.id)) return null;
      if (!providers.isModelSupported({ provider: provider.id, model })) return providers.getDefaultModel();
      return {
        provider: provider.id,
        model,
        displayName: provider.models.find(({ id }) => id === model)?.name ?? model,
      };
    } catch (error) {
      log.warn('[WorkSettings] resolveDefaultModelFromConfig failed:', error);
      return null;
    }
  }

  /**
   * Keys reach the agent through its environment. A server that starts later reads them from the stores anyway. Resolves
   * when the restart has begun or was put off, so that the next prompt already waits for it.
   */
  private async restartZarnAfterSettingsChange(reason: string): Promise<void> {
    const { server, pages, log } = this.needs;
    if (!server.isRunning()) return;
    log.info(`[WorkSettings] Triggering zarn-only restart: ${reason}`);
    const { postponed, restarted } = await server.refreshEnvironment();
    if (postponed) pages.broadcastToWindows('haldenEvent', { type: 'zarnRestartPostponed' });
    restarted.then(
      (done) => done && pages.broadcastToWindows('haldenEvent', { type: 'zarnRestarted' }),
      (error: unknown) => log.error('[WorkSettings] zarn-only restart failed:', error),
    );
  }
}

/** The account lists most keys with "****" in place of their middle. */
function isListedAs(listed: string, key: string): boolean {
  const [start = '', end] = listed.split(/\*{4,}/);
  return end ? key.startsWith(start) && key.endsWith(end) : key === listed;
}

function maskOf(key: string): string {
  return key.length > 8 ? `${key.slice(0, 4)}...${key.slice(-4)}` : '****...****';
}
