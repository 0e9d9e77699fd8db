/*
 * Builds the table of functions that answer the host's messages about configuration, providers,
 * sharing and presets. Each one turns a message into a toast, a window event or a change of state,
 * and holds nothing itself. Questions and notices about configuration go to `prompts`, while those
 * about preset upgrades go to the service store.
 */
import type { PageMessages } from '@velmor/shared/actions/host-actions';
import type { StoreApi } from 'zustand';
import { i18n } from '../../shell/base/translation.ts';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { toast } from '../../shell/kit/toast.ts';
import { toastPostponedKey } from '../../shell/state/postponed-keys.ts';
import { autoFixedInfoOf, type ConfigPrompts, recoveryRequestOf, recoveryText } from './config-prompts.ts';
import type { ServiceStore } from './service-store.ts';

const RECOVERY_TOAST_SECONDS = 6;

/**
 * Handlers are optional, so a table may cover a part of the messages. The mapped type ties each
 * handler's parameter to its message's name.
 */
export type PushHandlers = { [Name in keyof PageMessages]?: (params: PageMessages[Name]) => void };

/** The host's messages about the agent's configuration and data, providers, sharing and presets. */
export function configurationPushHandlers(store: ServiceStore, prompts: StoreApi<ConfigPrompts>): PushHandlers {
  return {
    haldenProvidersChanged: () => dispatchWindowEvent('halden:providers-changed'),
    // Events of any other type are ignored here.
    haldenEvent({ type }) {
      if (type === 'zarnRestartPostponed') toastPostponedKey('info', i18n.t('providerAuth.keyChangePostponed'));
    },
    haldenSharingRestored: () => dispatchWindowEvent('halden:sharing-restored'),

    haldenConfigRecovered({ action }) {
      toast.success(recoveryText(action), RECOVERY_TOAST_SECONDS);
      rendererLogger.info('[HaldenContext] Config recovered:', action);
    },
    // The info may be missing, and then the prompt that is already stored stays. Listeners are
    // told of the change either way.
    haldenConfigAutoFixed(params) {
      const autoFixedInfo = autoFixedInfoOf(params);
      if (autoFixedInfo) prompts.setState({ autoFixedInfo });
      dispatchWindowEvent('halden:mcp-pending-changed');
      rendererLogger.info('[HaldenContext] Config auto-fixed:', params);
    },
    // Appends to the latest state, so two messages in quick succession both stay in the list.
    haldenDatabaseSetAside({ file }) {
      prompts.setState(({ damagedDatabases }) => ({ damagedDatabases: [...damagedDatabases, file] }));
      rendererLogger.warn('[HaldenContext] Damaged database set aside:', file);
    },
    // There is one slot for the request: a later ask replaces an earlier one.
    haldenConfigErrorAsk(ask) {
      prompts.setState({ configRecoveryRequest: recoveryRequestOf(ask) });
      rendererLogger.warn('[HaldenContext] Config error ask:', ask.message);
    },

    // Lists that the host leaves out become empty arrays, so readers need no check. The earlier
    // result is cleared in the same update, so no listener sees it beside the new request.
    haldenPresetUpgradeAsk({ toAdd = [], toUpdate = [], preserved = [], ...ask }) {
      store.setState({ presetUpgradeResult: null, presetUpgradeRequest: { ...ask, toAdd, toUpdate, preserved } });
      rendererLogger.info(
        `[HaldenContext] Preset upgrade ask: ${ask.preset} ${ask.currentVersion} → ${ask.targetVersion}`,
      );
    },
    // A result without all three fields is dropped, and the stored state stays as it was.
    haldenPresetUpgradeResult({ requestId, workspaceId, status }) {
      if (requestId && workspaceId && status)
        store.setState({ presetUpgradeResult: { requestId, workspaceId, status } });
    },
  };
}
