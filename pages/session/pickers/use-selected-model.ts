/*
 * Loads the host's selected model, its providers and its key status, and keeps them as one state
 * object. The first render, the window event and a successful switch all go through `refresh`,
 * which asks for the three together. Overlapping refreshes are numbered, and the newest one alone
 * may write state.
 */
import type { ModelProvider, SelectedModel } from '@velmor/shared/actions/work';
import { useCallback, useEffect, useRef, useState } from 'react';
import { workSettingsClient } from '../../settings/model/work-settings-client.ts';
import { useWindowEvent } from '../../shell/base/use-window-event.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';

interface ModelSettings {
  selectedModel: SelectedModel | null;
  providers: readonly ModelProvider[];
  /** The providers that have an API key, in lower case. */
  configuredProviderIds: ReadonlySet<string>;
}

/**
 * Empty lists stand for "not known": `useSessionModel` then treats no model as gone.
 */
const NOT_LOADED: ModelSettings = { selectedModel: null, providers: [], configuredProviderIds: new Set() };

/** The host's stored model and its providers, reloaded whenever they change. */
export function useSelectedModel() {
  const [settings, setSettings] = useState(NOT_LOADED);
  const [loading, setLoading] = useState(false);
  const lastRefresh = useRef(0);

  const refresh = useCallback(async () => {
    // If refresh 2 starts while 1 is waiting, 1 finds 2 in the ref and drops its result. `loading`
    // then stays true until 2 ends.
    const ownRefresh = ++lastRefresh.current;
    setLoading(true);
    const loaded = await loadSettings().catch((error) =>
      rendererLogger.error('[useSelectedModel] refresh failed:', error),
    );
    if (ownRefresh !== lastRefresh.current) return;
    // After a failed load, the earlier settings stay in place.
    if (loaded) setSettings(loaded);
    setLoading(false);
  }, []);

  /** Stores a new selection. Resolves to whether the host accepted it. */
  const switchTo = useCallback(
    async (provider: string, model: string, displayName: string) => {
      const selectedModel = { provider, model, displayName };
      const accepted = await workSettingsClient
        .setSelectedModel(selectedModel)
        .catch((error) => rendererLogger.error('[useSelectedModel] switch failed:', error));
      if (!accepted) return false;
      // The new selection shows at once and remains even if the reload that follows fails.
      setSettings((current) => ({ ...current, selectedModel }));
      await refresh();
      return true;
    },
    [refresh],
  );

  useEffect(() => void refresh(), [refresh]);
  useWindowEvent('halden:providers-changed', () => void refresh());

  return { ...settings, loading, refresh, switchTo };
}

async function loadSettings(): Promise<ModelSettings> {
  // One rejected call rejects the whole load, so new and old parts are not mixed.
  const [providers, keys, selectedModel] = await Promise.all([
    workSettingsClient.getAvailableProviders(),
    workSettingsClient.getAllApiKeyStatus(),
    workSettingsClient.getSelectedModel(),
  ]);
  const configured = Object.entries(keys ?? {}).flatMap(([id, { exists, keyless }]) =>
    exists || keyless ? id.toLowerCase() : [],
  );
  return { selectedModel, providers: providers ?? [], configuredProviderIds: new Set(configured) };
}
