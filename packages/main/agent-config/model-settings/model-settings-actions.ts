/*
 * Connects the pages' settings requests to `ModelSettings` and the settings store. The handlers
 * check and tidy what a page sent, then delegate, so a bad request is stopped before anything is
 * stored. They signal it by throwing a `Refusal`, whose text reaches the page with code 400, while
 * other errors end as code 500. One `ModelSettings` is created at registration and shared by all
 * groups of actions.
 */
import type { EndpointConfig, SelectedModel } from '@velmor/shared/actions/work';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import type { Installation } from '../../core/base/resource-folders.ts';
import type { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import { Refusal } from '../../core/channel/action-results.ts';
import { type Serve, serving } from '../../core/channel/request-handlers.ts';
import { ENDPOINTS } from '../models/own-providers.ts';
import type { PlexaCatalog } from '../models/plexa-catalog.ts';
import { checkZarnCli, resolveZarnCliPath } from '../programs/zarn-cli-path.ts';
import { ModelSettings, type ModelSettingsNeeds } from './model-settings.ts';

export interface ModelSettingsActionNeeds extends ModelSettingsNeeds {
  catalog: Pick<PlexaCatalog, 'refreshPlexaCatalog' | 'getPlexaCatalogUpdatedAt'>;
  installation: Installation;
  /** The environment in which the host runs the agent's programs. */
  sidecarEnv(): NodeJS.ProcessEnv;
}

/** What the settings pages and the model picker ask for. */
export function registerModelSettingsActions(actions: ActionDispatcher, needs: ModelSettingsActionNeeds): void {
  const serve = serving(actions, 'WorkSettings', needs.log);
  const models = new ModelSettings(needs);
  serveKeys(serve, models);
  // Registered on the dispatcher itself, without the wrapping that `serve` gives the other
  // actions.
  actions.on('plexa:delete-key', (params) => models.deletePlexaKey(params));
  serveModels(serve, models, needs);
  serveEndpoints(serve, models, needs);
  serveOtherSettings(serve, models, needs);
}

function serveKeys(serve: Serve, models: ModelSettings): void {
  const providerOf = ({ provider }: { provider?: unknown }) => required(provider, '提供商不能为空');
  // The order matters: invisible characters go first, so that a key made only of them is empty
  // when `required` looks at it. Blanks at the ends are cut last.
  serve('work:saveApiKey', '保存 API Key 失败', (params) =>
    models.saveApiKey(providerOf(params), required(withoutInvisible(params.apiKey), 'API Key 不能为空').trim()),
  );
  serve('work:getApiKeyStatus', '获取 API Key 状态失败', (params) => models.apiKeyStatus(providerOf(params)));
  serve('work:deleteApiKey', '删除 API Key 失败', (params) => models.deleteApiKey(providerOf(params)));
  serve('work:getAllApiKeyStatus', '获取 API Key 状态失败', () => models.allApiKeyStatus());
  // Counts stored keys only. An endpoint that works without a key does not make this true.
  serve('work:hasAnyApiKey', '检查 API Key 失败', () => ({
    hasKey: Object.values(models.allApiKeyStatus()).some(({ exists }) => exists),
  }));
}

function serveModels(serve: Serve, models: ModelSettings, needs: ModelSettingsActionNeeds): void {
  const { providers, catalog, settings } = needs;
  serve('work:getSelectedModel', '获取选中模型失败', () => ({ model: models.getSelectedModel() }));
  serve('work:setSelectedModel', '设置选中模型失败', ({ model }) => models.setSelectedModel(selectionOf(model)));
  serve('work:getAvailableProviders', '获取提供商列表失败', () => ({
    providers: providers.listModelProviders(),
    plexaCache: { cn: catalog.getPlexaCatalogUpdatedAt('cn') },
  }));
  serve('work:refreshPlexaModels', '刷新模型列表失败', async (params) => {
    // Checked before the value reaches the catalog, so "../us" is turned away here.
    if (params.region !== 'cn') throw new Refusal('region 参数错误');
    const { models: fetched, region, updatedAt } = await catalog.refreshPlexaCatalog(params.region);
    // The page gets the number of models, not the models; `work:getAvailableProviders` lists
    // those.
    return { region, count: Object.keys(fetched).length, updatedAt };
  });

  serve('work:getImageRoutingEnabled', '获取图片路由设置失败', () => ({ enabled: settings.loadImageRouting() }));
  // Only an explicit false switches routing off; a missing value switches it on.
  serve('work:setImageRoutingEnabled', '设置图片路由失败', ({ enabled }) => models.setImageRouting(enabled !== false));
  serve('work:getImageAgentModel', '获取图片模型失败', () => ({ modelId: settings.loadImageAgentModel() }));
  // Anything but a string clears the choice.
  serve('work:setImageAgentModel', '设置图片模型失败', ({ modelId }) =>
    models.setImageAgentModel(typeof modelId === 'string' ? modelId : null),
  );
}

function serveEndpoints(serve: Serve, models: ModelSettings, { settings }: ModelSettingsActionNeeds): void {
  serve('work:getOllamaConfig', '获取 Ollama 配置失败', () => ({ config: settings.loadOllamaConfig() }));
  // Needs an object and nothing more: a config with just an `apiKey` is accepted, without a check
  // of any address.
  serve('work:setOllamaConfig', '设置 Ollama 配置失败', ({ config }) => {
    if (!isRecord(config)) throw new Refusal('Ollama 配置不能为空');
    // `load` and `save` tell `saveEndpoint` which stored settings to work on, so that one method
    // serves all three endpoints.
    return models.saveEndpoint(ENDPOINTS.ollama, config, {
      load: () => settings.loadOllamaConfig(),
      save: (rest) => settings.saveOllamaConfig(rest),
    });
  });

  serve('work:getOpenAICompatibleConfig', '获取 OpenAI 兼容接口配置失败', () => ({
    config: settings.loadOpenAICompatibleConfig(),
  }));
  // `compatibleEndpointOf` runs before `saveEndpoint` is entered, so a refused address leaves both
  // the settings and the key untouched.
  serve('work:setOpenAICompatibleConfig', '设置 OpenAI 兼容接口配置失败', ({ config }) =>
    models.saveEndpoint(ENDPOINTS.openAI, compatibleEndpointOf(config, 'OpenAI'), {
      load: () => settings.loadOpenAICompatibleConfig(),
      save: (rest) => settings.saveOpenAICompatibleConfig(rest),
    }),
  );

  serve('work:getAnthropicCompatibleConfig', '获取 Anthropic 兼容接口配置失败', () => ({
    config: settings.loadAnthropicCompatibleConfig(),
  }));
  serve('work:setAnthropicCompatibleConfig', '设置 Anthropic 兼容接口配置失败', ({ config }) =>
    models.saveEndpoint(ENDPOINTS.anthropic, compatibleEndpointOf(config, 'Anthropic'), {
      load: () => settings.loadAnthropicCompatibleConfig(),
      save: (rest) => settings.saveAnthropicCompatibleConfig(rest),
    }),
  );
}

function serveOtherSettings(serve: Serve, models: ModelSettings, needs: ModelSettingsActionNeeds): void {
  // `sidecarEnv` is called below without its object, so an implementation must not depend on
  // `this`.
  const { settings, installation, sidecarEnv, log } = needs;
  serve('work:getWorkingDirectory', '获取工作目录失败', () => ({ directory: settings.loadWorkingDirectory() }));
  serve('work:setWorkingDirectory', '设置工作目录失败', ({ directory }) =>
    settings.saveWorkingDirectory(required(directory, '工作目录不能为空')),
  );
  serve('work:getAllSettings', '获取所有设置失败', () => {
    // Reduces each status to whether a key exists; the masked key is not part of this answer.
    const stored = Object.entries(models.allApiKeyStatus()).map(([id, { exists }]) => [id, exists]);
    return { settings: settings.loadAllSettings(), apiKeyStatus: Object.fromEntries(stored) };
  });
  // The program's path is resolved anew for each request, not once at registration.
  serve('work:checkZarnCli', '检查 Zarn CLI 失败', () =>
    checkZarnCli(resolveZarnCliPath(installation, log), sidecarEnv()),
  );
}

/** A key copied from a chat or a web page may contain zero-width characters, which no key has. */
function withoutInvisible(key: unknown): unknown {
  // `Format` is the Unicode category that includes the zero-width space and the byte order mark. A
  // value that is no string passes through, for `required` to refuse.
  return typeof key === 'string' ? key.replace(/\p{Format}/gu, '') : key;
}

/**
 * Refuses what is no string or only blanks, but returns the value untrimmed. Callers that need it
 * trimmed do so themselves.
 */
function required(value: unknown, refusal: string): string {
  if (typeof value !== 'string' || !value.trim()) throw new Refusal(refusal);
  return value;
}

/**
 * A missing provider and a missing model get the same refusal. The provider is not derived from
 * the model's id, and without a display name the id is shown.
 */
function selectionOf(value: unknown): SelectedModel {
  const fields = fieldsOf(value);
  const refusal = '模型信息不能为空';
  const model = required(fields.model, refusal);
  const displayName = typeof fields.displayName === 'string' ? fields.displayName : model;
  return { provider: required(fields.provider, refusal), model, displayName };
}

/**
 * An endpoint that is switched off may have an empty address, but one that is given must have a
 * scheme even then. "example.com" is refused whether `enabled` is set or not.
 */
function compatibleEndpointOf(config: unknown, kind: 'OpenAI' | 'Anthropic'): EndpointConfig {
  if (!isRecord(config)) throw new Refusal(`${kind} 兼容接口配置不能为空`);
  const baseUrl = typeof config.baseUrl === 'string' ? config.baseUrl.trim() : '';
  if (config.enabled && !baseUrl) throw new Refusal(`${kind} 兼容接口地址不能为空`);
  if (baseUrl && !/^https?:\/\//.test(baseUrl)) {
    throw new Refusal(`${kind} 兼容接口地址需以 http:// 或 https:// 开头`);
  }
  // The other fields stay, among them `apiKey`, which `saveEndpoint` still needs. An address that
  // is no string has become an empty one.
  return { ...config, baseUrl };
}
