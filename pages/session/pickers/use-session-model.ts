import type { SelectedModel } from '@velmor/shared/actions/work';
import { useCallback, useState } from 'react';
import { useSelectedModel } from './use-selected-model.ts';

/** The model of a session's prompts: the one picked for it, else the stored one. A pick never changes the stored one. */
export function useSessionModel(sessionId: string | null | undefined) {
  const { selectedModel, providers, configuredProviderIds } = useSelectedModel();
  const [sessionModelOverrides, setOverrides] = useState<Record<string, SelectedModel>>({});
  // The pick for a session that does not exist yet. It ends when a session is selected.
  const [pending, setPending] = useState<SelectedModel | null>(null);
  if (sessionId && pending) setPending(null);
  const picked = sessionId ? sessionModelOverrides[sessionId] : pending;
  // An endpoint that was switched off is no longer listed, and the agent would refuse its models.
  const gone = providers.length > 0 && !providers.some(({ id }) => id === picked?.provider);
  const override = gone ? null : picked;

  const pick = useCallback(
    (provider: string, model: string, displayName: string) => {
      const choice = { provider, model, displayName };
      if (sessionId) setOverrides((overrides) => ({ ...overrides, [sessionId]: choice }));
      else setPending(choice);
    },
    [sessionId],
  );

  /** Gives the current pick to a session that was just created. */
  const carryOverTo = useCallback(
    (newSessionId: string) => {
      if (override) setOverrides((overrides) => ({ ...overrides, [newSessionId]: override }));
    },
    [override],
  );

  return { model: override ?? selectedModel, providers, configuredProviderIds, pick, carryOverTo };
}
