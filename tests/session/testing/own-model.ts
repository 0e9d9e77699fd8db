import type { RunningProgram } from '../../testing/running-program.ts';

/** Selects the model of the endpoint at this address for every prompt. */
export async function selectOwnModel(program: RunningProgram, baseUrl: string): Promise<void> {
  const config = { baseUrl, enabled: true, apiKey: 'sk-own-key-0123456789', models: ['mine'] };
  await program.request('work:setOpenAICompatibleConfig', { config });
  const model = { provider: 'openai-compatible', model: 'openai-compatible/mine', displayName: 'Mine' };
  await program.request('work:setSelectedModel', { model });
}
