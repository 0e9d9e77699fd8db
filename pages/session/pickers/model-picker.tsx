/*
 * Offers the models of the providers in a searchable dialog and turns a click into a choice or a
 * way to the settings. The current model, the provider list and the set of configured providers
 * each come from the props if given, otherwise from the shared selection hook. They are combined
 * with the query on each render, so the rows follow both sources without a copy in state. A click
 * on a configured provider's model goes to the owner's handler if there is one, and otherwise
 * switches the stored selection.
 */
import type { ModelProvider, ProviderModel, SelectedModel } from '@velmor/shared/actions/work';
import { Input } from 'antd';
import { Box, Check, KeyRound, Search, SearchX, Settings } from 'lucide-react';
import { memo, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { useHubEvent } from '../../shell/host/hub-event.ts';
import { Button } from '../../shell/kit/button.tsx';
import { Dialog } from '../../shell/kit/dialog.tsx';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import { listProviders } from '../model/prompt/model-list.ts';
import { moveFocusByArrows } from './picker-look.ts';
import { useSelectedModel } from './use-selected-model.ts';

interface ModelPickerProps {
  open: boolean;
  onClose(): void;
  /** Opens the settings page of the API keys. */
  onOpenSettings?(): void;
  /** Takes the pick in place of the host's stored selection. The owner then closes the dialog. */
  onPick?(provider: string, model: string, displayName: string): void;
  /**
   * Null counts as not given, just like undefined: the hook's selection is then marked as current.
   */
  currentModel?: Pick<SelectedModel, 'provider' | 'model'> | null;
  /**
   * Replaces the hook's list as a whole. An empty array counts as given and leaves the dialog
   * without models.
   */
  externalProviders?: readonly ModelProvider[];
  /**
   * Falls back separately from the providers. An owner that passes only one of the two has it
   * combined with the hook's value for the other, so their provider ids must match.
   */
  externalConfiguredIds?: ReadonlySet<string>;
}

/** A dialog with the models of all providers. Choosing a model whose provider has no API key opens the settings. */
export const ModelPicker = memo(function ModelPicker(props: ModelPickerProps) {
  const { open, onClose, onOpenSettings, onPick } = props;
  const { t } = useTranslation();
  // Called even when the props replace all its values, since a hook may not be called
  // conditionally.
  const own = useSelectedModel();
  const [query, setQuery] = useState('');
  // A row is current only if both provider and model id match. With provider 'a' and model 'm'
  // selected, a model 'm' of provider 'b' stays unmarked.
  const current = props.currentModel ?? own.selectedModel;
  const providers = listProviders(
    props.externalProviders ?? own.providers,
    props.externalConfiguredIds ?? own.configuredProviderIds,
    query,
  );

  // Serves both the button at the bottom and the rows of providers without a key. If the owner
  // gives no way to the settings, the button is missing and such a row only closes the dialog.
  function openSettings() {
    onClose();
    onOpenSettings?.();
  }

  // With an owner's handler, this neither waits nor closes. Otherwise the dialog closes only after
  // the switch has succeeded, so a failed one leaves the list open for another choice.
  async function pick(providerId: string, { id, name }: ProviderModel) {
    if (onPick) onPick(providerId, id, name);
    else if (await own.switchTo(providerId, id, name)) onClose();
  }

  // The dialog would stay in front of the new chat.
  useHubEvent('window:newChat', onClose);

  // Must stay below the hooks, which have to run in the same order whether the dialog is open or
  // not. While the owner keeps the component mounted, the query outlives closing.
  if (!open) return null;
  return (
    <Dialog
      onDismiss={onClose}
      width={520}
      // Anchored at the top, so that the search field stays in place while the list shrinks.
      top="10vh"
      title={
        <span className="flex items-center gap-2">
          <Box className="text-ink-2" />
          {t('modelPicker.selectModel')}
        </span>
      }
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it only hears the keys of its field and buttons. */}
      <div className="pt-2" onKeyDown={moveFocusByArrows}>
        <Input
          data-autofocus
          allowClear={{ tabIndex: -1, label: t('common.clear') }}
          prefix={<Search size={14} className="text-ink-3" />}
          placeholder={t('modelPicker.searchPlaceholder')}
          aria-label={t('modelPicker.searchPlaceholder')}
          value={query}
          onChange={(event) => setQuery(event.target.value)}
        />
        <div className="-mx-2.5 mt-2 max-h-[60vh] overflow-y-auto">
          {providers.length === 0 && <EmptyState icon={SearchX} title={t('modelPicker.noMatch')} />}
          {providers.map(({ id, name, models, configured }) => (
            <section key={id} aria-label={name}>
              <h3 className="flex h-9 items-center gap-2 px-2.5 pt-1 text-cap text-ink-3">
                {name}
                {!configured && (
                  <span className="rounded-full bg-warn-soft px-2 py-0.5 text-warn">
                    {t('modelPicker.notConfigured')}
                  </span>
                )}
              </h3>
              {models.map((model) => (
                <ModelRow
                  key={model.id}
                  model={model}
                  configured={configured}
                  current={current?.provider === id && current.model === model.id}
                  onClick={configured ? () => void pick(id, model) : openSettings}
                />
              ))}
            </section>
          ))}
        </div>
      </div>
      {onOpenSettings && (
        <div className="mt-3 flex justify-end border-line border-t pt-3">
          <Button icon={<KeyRound size={14} />} onClick={openSettings}>
            {t('modelPicker.manageApiKey')}
          </Button>
        </div>
      )}
    </Dialog>
  );
});

/**
 * The row does not decide what a click does; the dialog passes the handler that fits the provider.
 * A row without a configured provider is therefore only dimmed and given a settings icon.
 * Disabling it would cut off the way to the settings.
 */
function ModelRow(props: { model: ProviderModel; configured: boolean; current: boolean; onClick(): void }) {
  const { model, configured, current, onClick } = props;
  return (
    <button
      type="button"
      aria-current={current}
      onClick={onClick}
      className={cn(
        'flex w-full items-center gap-3 rounded-6 px-2.5 py-1.5 text-left -outline-offset-2',
        current ? 'bg-accent-soft' : 'hover:bg-hover',
      )}
    >
      <span className="min-w-0 flex-1">
        <span className={cn('block truncate text-ui', !configured && 'text-ink-3')}>{model.name}</span>
        <code className="block truncate text-cap text-ink-3">{model.id}</code>
      </span>
      {current && <Check className="shrink-0 text-accent-ink" />}
      {!configured && <Settings size={14} className="shrink-0 text-ink-3" />}
    </button>
  );
}
