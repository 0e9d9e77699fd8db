/*
 * Checks how one item of the router's list becomes a model entry: which values are taken over,
 * which fall back to defaults, and which are derived from the id.
 */
import { expect, test } from 'vitest';
import { toPlexaModelEntry } from './plexa-models.ts';

const seeing = { attachment: true, modalities: { input: ['text', 'image', 'pdf'] } };
const blind = { attachment: false, modalities: { input: ['text'], output: ['text'] } };

// A length of 200,000 already earns the 16,384-token answer. "glm-4.5v" sees images because its
// "v" ends a word, while the "v" in "glm-5-vast" does not. The minimax id grants attachments even
// though its stated input stays text only.
test.each([
  [{ id: 'a/b' }, { ...blind, name: 'a/b', reasoning: false, limit: { context: 131_072, output: 8192 } }],
  [{ id: 'a/b', context_length: 200_000 }, { limit: { context: 200_000, output: 16_384 } }],
  [
    { id: 'a/b', context_length: -1, is_recommended: 1 },
    { isRecommended: false, limit: { context: 131_072 } },
  ],
  [
    { id: 'a/b', input_modalities: ['text', 'file'] },
    { attachment: true, modalities: { input: ['text', 'pdf'] } },
  ],
  [{ id: 'a/b', input_modalities: ['TEXT', 'text', 'smell'], output_modalities: ['smell'] }, blind],
  [{ id: 'Anthropic/Claude-Sonnet-9' }, { ...seeing, reasoning: true, limit: { output: 16_384 } }],
  [{ id: 'z-ai/glm-4.5v' }, { ...seeing, reasoning: false }],
  [{ id: 'z-ai/glm-5-vast' }, { ...blind, reasoning: true }],
  [
    { id: 'minimax/m', input_modalities: ['text'] },
    { attachment: true, modalities: { input: ['text'] } },
  ],
])("the router's model %j", (model, entry) => {
  expect(toPlexaModelEntry(model)).toMatchObject(entry);
});
