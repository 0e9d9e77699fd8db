import type { SelectedModel } from '@velmor/shared/actions/work';
import { useCallback, useState } from 'react';
import { useStore } from 'zustand';
import type { Drafts } from '../editor/drafts.ts';
import { useSelectedModel } from './use-selected-model.ts';

/**
 * The model for a session's prompts: the one that was picked for it, else the stored one. A pick does not change the
 * stored one. `drafts` holds the pick.
 */
export function useSessionModel(sessionId: string | null | undefined, drafts: Drafts) {
  const settings = useSelectedModel();
  const { selectedModel, providers, configuredProviderIds } = settings;
  const picked = useStore(drafts.choices, () => drafts.choicesOf(sessionId ?? null).model) ?? null;
  const override = picked && !isGone(picked, settings) ? picked : null;

  // The host replaces a stored model that is gone by its default. This stays at the old one until the user has seen that.
  const [expected, setExpected] = useState(selectedModel);
  const storedGone = expected !== null && selectedModel !== null && isGone(expected, settings);
  if (!storedGone && expected !== selectedModel) setExpected(selectedModel);

  const previous = picked ?? (storedGone ? expected : null);
  const model = override ?? selectedModel;

  const setPicked = useCallback(
    (model: SelectedModel | null) => drafts.choose(sessionId ?? null, { model }),
    [sessionId, drafts],
  );

  const pick = useCallback(
    (provider: string, model: string, displayName: string) => setPicked({ provider, model, displayName }),
    [setPicked],
  );

  /** A model that is gone, and in whose place `model` answers: perhaps one in the cloud for a local one. */
  const replaced = model && previous && previous.model !== model.model ? previous : null;

  /** Call when the user has seen `replaced`. The session then follows the stored model. */
  const acceptReplacement = useCallback(() => {
    if (!replaced) return;
    setPicked(null);
    setExpected(selectedModel);
  }, [replaced, setPicked, selectedModel]);

  return {
    model,
    providers,
    configuredProviderIds,
    pick,
    replaced,
    acceptReplacement,
    isGone: (other: SelectedModel) => isGone(other, settings),
  };
}

/**
 * The endpoint was switched off, no longer offers the model, or has lost its key. Lists that could not be read prove
 * nothing.
 */
function isGone(
  { provider, model }: SelectedModel,
  { providers, configuredProviderIds }: ReturnType<typeof useSelectedModel>,
): boolean {
  if (providers.length === 0 || configuredProviderIds.size === 0) return false;
  const listed = providers.some(({ id, models }) => id === provider && models.some((each) => each.id === model));
  return !listed || !configuredProviderIds.has(provider.toLowerCase());
}
