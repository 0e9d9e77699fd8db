import type { SelectedModel } from '@velmor/shared/actions/work';
import { useCallback, useState } from 'react';
import { useStore } from 'zustand';
import { useWindowEvent } from '../../shell/base/use-window-event.ts';
import type { KeptDrafts } from '../editor/kept-drafts.ts';
import { useSelectedModel } from './use-selected-model.ts';
import { useSessionChoices } from './use-session-choices.ts';

/**
 * The model for a session's prompts: the one that was picked for it, else the stored one. A pick does not change the
 * stored one. `drafts` holds the pick for a session that does not exist yet.
 */
export function useSessionModel(sessionId: string | null | undefined, drafts: KeptDrafts) {
  const settings = useSelectedModel();
  const { selectedModel, providers, configuredProviderIds } = settings;
  const [sessionModelOverrides, recordFor] = useSessionChoices<SelectedModel | null>('models');
  const { model: forTask } = useStore(drafts.task);
  const picked = (sessionId ? sessionModelOverrides[sessionId] : forTask) ?? null;
  const override = picked && !isGone(picked, settings) ? picked : null;

  // The host replaces a stored model that is gone by its default. This stays at the old one until the user has seen that.
  const [expected, setExpected] = useState(selectedModel);
  const storedGone = expected !== null && selectedModel !== null && isGone(expected, settings);
  if (!storedGone && expected !== selectedModel) setExpected(selectedModel);

  const previous = picked ?? (storedGone ? expected : null);
  const model = override ?? selectedModel;

  const setPicked = useCallback(
    (choice: SelectedModel | null) => {
      if (sessionId) recordFor(sessionId, choice);
      else drafts.choose({ model: choice ?? undefined });
    },
    [sessionId, recordFor, drafts],
  );

  const pick = useCallback(
    (provider: string, model: string, displayName: string) => setPicked({ provider, model, displayName }),
    [setPicked],
  );

  /** Gives the current pick to a session that was just created. */
  const carryOverTo = useCallback(
    (newSessionId: string) => {
      if (override) recordFor(newSessionId, override);
    },
    [override, recordFor],
  );

  useWindowEvent('session:forked', (fork) => recordFor(fork.forkId, sessionModelOverrides[fork.sessionId] ?? null));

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
    recordFor,
    carryOverTo,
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
