/*
 * Turns the "work:" calls to the host into plain results, so that callers need not look at reply
 * codes. Writes pass through accepted and give true or false. Reads pass through dataOf and give
 * the data or null, and several of them then pick a single field from it.
 */
import type { ActionResult } from '@velmor/shared/action-message';
import type { SelectedModel } from '@velmor/shared/actions/work';
import { callHost } from '../../shell/host/page-bridge.ts';

/** The host's model settings. A refusal shows a toast and returns null or false. It never throws. */
export const workSettingsClient = {
  saveApiKey: (provider: string, apiKey: string) => accepted(callHost('work:saveApiKey', { provider, apiKey })),
  getApiKeyStatus: (provider: string) => dataOf(callHost('work:getApiKeyStatus', { provider })),
  deleteApiKey: (provider: string) => accepted(callHost('work:deleteApiKey', { provider })),
  getAllApiKeyStatus: () => dataOf(callHost('work:getAllApiKeyStatus')),
  // A refused request gives null here, so it counts as having no key.
  hasAnyApiKey: async () => (await dataOf(callHost('work:hasAnyApiKey')))?.hasKey === true,

  // Null means either that no model is set or that the request was refused; callers cannot tell
  // the two apart.
  getSelectedModel: async () => (await dataOf(callHost('work:getSelectedModel')))?.model ?? null,
  setSelectedModel: (model: SelectedModel) => accepted(callHost('work:setSelectedModel', { model })),
  getAvailableProviders: async () => (await dataOf(callHost('work:getAvailableProviders')))?.providers ?? null,
  refreshPlexaModels: (region: 'cn') => dataOf(callHost('work:refreshPlexaModels', { region })),

  /** On unless the host says that it is off. */
  getImageRoutingEnabled: async () => (await dataOf(callHost('work:getImageRoutingEnabled')))?.enabled ?? true,
  setImageRoutingEnabled: (enabled: boolean) => accepted(callHost('work:setImageRoutingEnabled', { enabled })),
  getImageAgentModel: async () => (await dataOf(callHost('work:getImageAgentModel')))?.modelId ?? null,
  setImageAgentModel: (modelId: string | null) => accepted(callHost('work:setImageAgentModel', { modelId })),
};

async function accepted(request: Promise<{ code: number }>): Promise<boolean> {
  return (await request).code === 0;
}

/**
 * Code 0 with data gives that data. Code 0 without data gives null, the same as any other code.
 */
async function dataOf<Data>(request: Promise<ActionResult<Data> | ActionResult<null>>): Promise<Data | null> {
  const { code, data } = await request;
  return code === 0 ? (data ?? null) : null;
}
