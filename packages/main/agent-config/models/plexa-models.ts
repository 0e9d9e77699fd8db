import { fieldsOf, isRecord } from '@velmor/shared/is-record';

/** The model router, as the agent and the key store call it. */
export const PLEXA_PROVIDER = 'plexa-cn';

/** A model of the router, in the form that the agent's configuration takes. */
export interface PlexaModelEntry {
  /** "<vendor>/<model>" */
  id: string;
  name: string;
  isRecommended?: boolean;
  tool_call: boolean;
  reasoning?: boolean;
  attachment?: boolean;
  modalities: { input: string[]; output: string[] };
  /** In tokens. */
  limit: { context: number; output: number };
}

/** By key, which is the last part of the id, in the order of the router's list. */
export type PlexaModels = Record<string, PlexaModelEntry>;

/** The models that are used until the router has been reached once. */
export const FALLBACK_MODELS: PlexaModels = {
  'deepseek-v4-flash': {
    ...fallback('deepseek/deepseek-v4-flash', 'DeepSeek V4 Flash', ['text', 'image'], 1_000_000, 16_384),
    isRecommended: true,
    reasoning: true,
    attachment: true,
  },
  'glm-5.3-flash': fallback('z-ai/glm-5.3-flash', 'GLM-5.3-Flash', ['text'], 200_000, 16_384),
  'glm-5.3': { ...fallback('z-ai/glm-5.3', 'GLM-5.3', ['text'], 200_000, 16_384), reasoning: true },
  'kimi-k3': { ...fallback('moonshotai/kimi-k3', 'Kimi K3', ['text', 'image'], 262_144, 8192), attachment: true },
};

// The id of a model shows what the router's list does not say about it.
const REASONING_MODELS = [
  /^anthropic\/claude-(opus|sonnet)-/i,
  /^openai\/gpt-5/i,
  /^deepseek\/.*(reasoner|v4-pro)/i,
  /^z-ai\/glm-5/i,
  /^minimax\//i,
];
const VISION_MODELS = [
  /^anthropic\/claude-(opus|sonnet|haiku)-/i,
  /^openai\/gpt-(4o|4-?vision|5)/i,
  /^z-ai\/glm-.*(v\b|-vision)/i,
  /^(stepfun|minimax)\//i,
  /^google\/gemini/i,
  /^x-ai\/grok-.*vision/i,
];
const LONG_ANSWERING_MODELS = [/^anthropic\/claude-/i, /^openai\/gpt-[45]/i];

const MODALITIES = new Map([
  ['text', 'text'],
  ['image', 'image'],
  ['audio', 'audio'],
  ['video', 'video'],
  ['file', 'pdf'],
]);
const ATTACHABLE = ['image', 'pdf', 'video'];
const DEFAULT_CONTEXT_TOKENS = 131_072;
const LARGE_CONTEXT_TOKENS = 200_000;

export function plexaModelId(key: string): string {
  return `${PLEXA_PROVIDER}/${key}`;
}

export function seesImages(model: PlexaModelEntry): boolean {
  return model.modalities.input.includes('image');
}

export function pickDefaultPlexaModel(models: PlexaModels): { key: string; entry: PlexaModelEntry } | null {
  const all = Object.entries(models).map(([key, entry]) => ({ key, entry }));
  return all.find(({ entry }) => entry.isRecommended === true) ?? all[0] ?? null;
}

export function hasModelId(item: unknown): item is Record<string, unknown> & { id: string } {
  return isRecord(item) && typeof item.id === 'string';
}

/** Converts one item of the router's list. */
export function toPlexaModelEntry(model: Record<string, unknown> & { id: string }): PlexaModelEntry {
  const { id, name, context_length: length } = model;
  const context = typeof length === 'number' && length > 0 ? length : DEFAULT_CONTEXT_TOKENS;
  const input = modalitiesOf(model.input_modalities);
  const output = modalitiesOf(model.output_modalities);
  const defaults = defaultModalities(id);
  const answersLong = matches(LONG_ANSWERING_MODELS, id) || context >= LARGE_CONTEXT_TOKENS;
  return {
    id,
    name: typeof name === 'string' && name ? name : id,
    isRecommended: model.is_recommended === true,
    tool_call: true,
    reasoning: matches(REASONING_MODELS, id),
    attachment: input.some((kind) => ATTACHABLE.includes(kind)) || matches(VISION_MODELS, id),
    modalities: {
      input: input.length > 0 ? input : defaults.input,
      output: output.length > 0 ? output : defaults.output,
    },
    limit: { context, output: answersLong ? 16_384 : 8192 },
  };
}

/** Reads an entry of the cache, adding what older versions did not store. */
export function completeCachedEntry(entry: Record<string, unknown> & { id: string }): PlexaModelEntry {
  const { id, attachment, modalities } = entry;
  const completed = {
    ...entry,
    attachment: typeof attachment === 'boolean' ? attachment : matches(VISION_MODELS, id),
    modalities: Array.isArray(fieldsOf(modalities).input) ? modalities : defaultModalities(id),
  };
  // Every version has written the other fields, and the host only hands them on.
  return completed as PlexaModelEntry;
}

function defaultModalities(id: string): PlexaModelEntry['modalities'] {
  return { input: matches(VISION_MODELS, id) ? ['text', 'image', 'pdf'] : ['text'], output: ['text'] };
}

function modalitiesOf(names: unknown): string[] {
  if (!Array.isArray(names)) return [];
  return [...new Set(names.flatMap((name) => MODALITIES.get(String(name).toLowerCase()) ?? []))];
}

function matches(patterns: RegExp[], id: string): boolean {
  return patterns.some((pattern) => pattern.test(id));
}

function fallback(id: string, name: string, input: string[], context: number, output: number): PlexaModelEntry {
  return { id, name, tool_call: true, modalities: { input, output: ['text'] }, limit: { context, output } };
}
