/*
 * Shows the upgrade dialog while the store holds a request for the `science` preset, and derives
 * the status that the dialog displays. An upgrade and a retry both remember the request together
 * with the result known at that moment. The status is then `updating` until the store holds a
 * different result for the same request. A success closes the dialog after a short delay, and
 * closing it then also dismisses the upgrade in the store.
 */
import type { PresetUpgradeChoice, PresetUpgradeRequest, PresetUpgradeResult } from '@velmor/shared/actions/halden';
import { useEffect, useEffectEvent, useState } from 'react';
import { sendToHost } from '../../shell/host/page-bridge.ts';
import { useHalden } from '../../shell/state/halden-context.ts';
import { PresetUpgradeDialog } from '../dialogs/preset-upgrade-dialog.tsx';
import type { SidebarNavigation } from './sidebar-navigation.ts';

const SUCCESS_SHOWN_MS = 1200;

/** The running upgrade. It ends with the first result that differs from the previous attempt's. */
interface Attempt {
  request: PresetUpgradeRequest;
  earlierResult: PresetUpgradeResult | null;
}

/** The dialog for the host's pending upgrade request, with the progress of the user's answer. */
export function PresetUpgrade({ navigation, onClose }: { navigation: SidebarNavigation; onClose(): void }) {
  const { request, result, resolvePresetUpgrade, dismissPresetUpgrade } = useHalden((halden) => ({
    request: halden.presetUpgradeRequest?.preset === 'science' ? halden.presetUpgradeRequest : null,
    result: halden.presetUpgradeResult,
    resolvePresetUpgrade: halden.resolvePresetUpgrade,
    dismissPresetUpgrade: halden.dismissPresetUpgrade,
  }));
  const [attempt, setAttempt] = useState<Attempt | null>(null);

  const ownResult = result?.requestId === request?.requestId ? result : null;
  // Results are compared by identity, because a retry may fail with the same status. With an
  // earlier `reload-failed` object A, the dialog stays at `updating` while the store holds A, and
  // leaves it when an equal object B arrives.
  const updating =
    attempt?.request.requestId === request?.requestId && (!ownResult || ownResult === attempt?.earlierResult);
  const status = updating ? 'updating' : ownResult?.status;

  const close = () => {
    onClose();
    if (status === 'success') dismissPresetUpgrade();
  };
  // The effect event calls the latest `close`. The timer therefore depends on the status alone,
  // and a new `onClose` from a render does not restart the wait.
  const closeByItself = useEffectEvent(close);
  useEffect(() => {
    if (status !== 'success') return;
    const timer = setTimeout(closeByItself, SUCCESS_SHOWN_MS);
    return () => clearTimeout(timer);
  }, [status]);

  if (!request) return null;

  const resolve = (requestId: string, choice: PresetUpgradeChoice) => {
    if (choice === 'upgrade') {
      setAttempt({ request, earlierResult: result });
      void navigation.selectAndLoad(request.workspaceId);
    } else {
      onClose();
    }
    resolvePresetUpgrade(requestId, choice);
  };
  const retry = () => {
    setAttempt({ request, earlierResult: result });
    sendToHost('halden:presetUpgradeRetry', { workspaceId: request.workspaceId });
  };
  return <PresetUpgradeDialog request={request} status={status} onResolve={resolve} onRetry={retry} onClose={close} />;
}
