import type { SelectedModel } from '@velmor/shared/actions/work';
import { useCallback, useState } from 'react';
import { useWindowEvent } from '../../shell/base/use-window-event.ts';
import { useSelectedModel } from './use-selected-model.ts';

/**
 * The model for a session's prompts: the one that was picked for it, else the stored one. A pick does not change the
 * stored one.
 */
export function useSessionModel(sessionId: string | null | undefined) {
  const settings = useSelectedModel();
  const { selectedModel, providers, configuredProviderIds } = settings;
  const [sessionModelOverrides, setOverrides] = useState<Record<string, SelectedModel | null>>({});
  // The pick for a session that does not exist yet. It ends when a session is selected.
  const [pending, setPending] = useState<SelectedModel | null>(null);
  if (sessionId && pending) setPending(null);
  const picked = (sessionId ? sessionModelOverrides[sessionId] : pending) ?? null;
  const override = picked && !isGone(picked, settings) ? picked : null;

  // The host replaces a stored model that is gone by its default. This stays at the old one until the user has seen that.
  const [expected, setExpected] = useState(selectedModel);
  const storedGone = expected !== null && selectedModel !== null && isGone(expected, settings);
  if (!storedGone && expected !== selectedModel) setExpected(selectedModel);

  const previous = picked ?? (storedGone ? expected : null);
  const model = override ?? selectedModel;

  const setPicked = useCallback(
    (choice: SelectedModel | null) => {
      if (sessionId) setOverrides((overrides) => ({ ...overrides, [sessionId]: choice }));
      else setPending(choice);
    },
    [sessionId],
  );

  const pick = useCallback(
    (provider: string, model: string, displayName: string) => setPicked({ provider, model, displayName }),
    [setPicked],
  );

  /** Gives the current pick to a session that was just created. */
  const carryOverTo = useCallback(
    (newSessionId: string) => {
      if (override) setOverrides((overrides) => ({ ...overrides, [newSessionId]: override }));
    },
    [override],
  );

  useWindowEvent('session:forked', (fork) =>
    setOverrides((overrides) => ({ ...overrides, [fork.forkId]: overrides[fork.sessionId] ?? null })),
  );

  /** A model that is gone, and in whose place `model` answers: perhaps one in the cloud for a local one. */
  const replaced = model && previous && previous.model !== model.model ? previous : null;

  /** Call when the user has seen `replaced`. The session then follows the stored model. */
  const acceptReplacement = useCallback(() => {
    if (!replaced) return;
    setPicked(null);
    setExpected(selectedModel);
  }, [replaced, setPicked, selectedModel]);

  return { model, providers, configuredProviderIds, pick, carryOverTo, replaced, acceptReplacement };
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
