/*
 * Reads the image routing settings and the models that accept pictures, and lets the user change
 * them. The load runs after mounting and again whenever the providers change. A change goes to the
 * host first and reaches the shown state only when the host has accepted it, so the controls show
 * stored values and not wishes.
 */
import { Select, Switch } from 'antd';
import { Image } from 'lucide-react';
import { useCallback, useEffect, useId, useState } from 'react';
import { i18n, useTranslation } from '../../shell/base/translation.ts';
import { useWindowEvent } from '../../shell/base/use-window-event.ts';
import { toast } from '../../shell/kit/toast.ts';
import { loggedAttempt } from '../model/logged-attempt.ts';
import { workSettingsClient } from '../model/work-settings-client.ts';

interface ImageRouting {
  enabled: boolean;
  /**
   * Null stands for the automatic choice.
   */
  modelId: string | null;
  visionModels: { value: string; label: string }[];
}

/**
 * Stands in the select for a modelId of null, and choosing it stores null again.
 */
const AUTOMATIC = { value: '', label: 'Auto (first available)' };

/** Whether pictures go to a model that can see them, and to which. */
export function ImageRoutingSettings() {
  const { t } = useTranslation();
  const selectId = useId();
  // Until the first load ends, the switch shows on and the model select is hidden, because there
  // are no models yet.
  const [routing, setRouting] = useState<ImageRouting>({ enabled: true, modelId: null, visionModels: [] });

  // The error text comes from i18n and not from the hook's t. The callback therefore has no
  // dependencies and keeps its identity, and the effect below does not load again on later
  // renders.
  const load = useCallback(async () => {
    const loaded = await loggedAttempt('[ModelSettings] load failed:', loadImageRouting());
    // After a failed load the earlier values stay on the screen.
    if (loaded) setRouting(loaded);
    else toast.error(i18n.t('work.settings.loadFailed'));
  }, []);
  useEffect(() => void load(), [load]);
  // PlexaKeysPanel sends this event after a change of the local key, which can change the models
  // on offer.
  useWindowEvent('halden:providers-changed', () => void load());

  // Switching off passes { enabled: false }: when the host accepts, only enabled changes, and when
  // it refuses, the switch stays on. Merging into the old state keeps a change that another
  // request has made in the meantime.
  async function showOnceStored(request: Promise<boolean>, change: Partial<ImageRouting>) {
    if (await loggedAttempt('[ModelSettings] save failed:', request)) setRouting((old) => ({ ...old, ...change }));
    else toast.error(t('work.settings.saveFailed'));
  }
  // For a model that is gone the agent takes another one by itself.
  const isOffered = routing.visionModels.some(({ value }) => value === routing.modelId);
  const toggle = (enabled: boolean) => showOnceStored(workSettingsClient.setImageRoutingEnabled(enabled), { enabled });
  const choose = (modelId: string | null) =>
    showOnceStored(workSettingsClient.setImageAgentModel(modelId), { modelId });

  return (
    <section className="flex gap-3">
      <Image className="mt-0.75 shrink-0 text-ink-2" />
      <div className="min-w-0 flex-1">
        <div className="flex items-center justify-between gap-4">
          <h3 className="font-semibold">{t('halden.settingsPage.imageRouting')}</h3>
          <Switch
            size="small"
            aria-label={t('halden.settingsPage.imageRouting')}
            checked={routing.enabled}
            onChange={(enabled) => void toggle(enabled)}
          />
        </div>
        <p className="mt-0.5 text-ink-2 text-row">{t('halden.settingsPage.imageRoutingDesc')}</p>
        <p className="mt-0.5 text-cap text-ink-3">{t('halden.settingsPage.imageRoutingDisabledDesc')}</p>
        {routing.visionModels.length > 0 && (
          <div className="mt-4 border-line border-t pt-4">
            <label htmlFor={selectId} className="mb-1.5 block text-ink-2 text-row">
              {t('halden.settingsPage.visionModel')}
            </label>
            <Select
              id={selectId}
              className="w-80 max-w-full"
              options={[AUTOMATIC, ...routing.visionModels]}
              value={isOffered ? routing.modelId : AUTOMATIC.value}
              onChange={(id) => void choose(id || null)}
            />
          </div>
        )}
      </div>
    </section>
  );
}

/**
 * The three reads run side by side, and a rejection of one fails the whole load.
 */
async function loadImageRouting(): Promise<ImageRouting> {
  const [enabled, modelId, providers] = await Promise.all([
    workSettingsClient.getImageRoutingEnabled(),
    workSettingsClient.getImageAgentModel(),
    workSettingsClient.getAvailableProviders(),
  ]);
  // Providers that could not be read count as none, which hides the select. A model "M" of
  // provider "P" is labelled "M (P)", so that equal model names of two providers can be told
  // apart.
  const visionModels = (providers ?? []).flatMap((provider) =>
    provider.models
      .filter(({ supportsImage }) => supportsImage)
      .map(({ id, name }) => ({ value: id, label: `${name} (${provider.name})` })),
  );
  return { enabled, modelId, visionModels };
}
