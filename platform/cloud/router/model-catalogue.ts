/** A model as the router lists it. */
export interface CatalogueModel {
  id: string;
  name: string;
  context_length: number;
  input_modalities: string[];
  output_modalities: string[];
  is_recommended: boolean;
  is_stream: boolean;
}

/** The models that the program knows from the start: under other ids, a user's choice would be lost. */
export const STANDARD_MODELS: CatalogueModel[] = [
  model('deepseek/deepseek-v4-flash', 'DeepSeek V4 Flash', 1_000_000, ['text', 'image'], true),
  model('z-ai/glm-5.3-flash', 'GLM-5.3-Flash', 200_000, ['text']),
  model('z-ai/glm-5.3', 'GLM-5.3', 200_000, ['text']),
  model('moonshotai/kimi-k3', 'Kimi K3', 262_144, ['text', 'image']),
];

function model(id: string, name: string, context: number, input: string[], recommended = false): CatalogueModel {
  return {
    id,
    name,
    context_length: context,
    input_modalities: input,
    output_modalities: ['text'],
    is_recommended: recommended,
    is_stream: true,
  };
}
