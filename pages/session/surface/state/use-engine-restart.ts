import { useState } from 'react';
import { useTranslation } from '../../../shell/base/translation.ts';
import { callHost, SILENT } from '../../../shell/host/page-bridge.ts';
import { toast } from '../../../shell/kit/toast.ts';
import { type HaldenStore, useHaldenStore } from '../../../shell/state/halden-context.ts';
import type { SessionRuntimeResult } from '../../runtime/use-session-runtime.ts';
import { showFailure } from './failure-toast.ts';
import type { Selection } from './use-selection.ts';

const NEW_CLIENT_TIMEOUT_MS = 15_000;

/** The dialog that offers to restart a broken engine and to send the lost prompt again. */
export function useEngineRestart(selection: Selection, runtime: SessionRuntimeResult) {
  const { corruptedRecovery, sendPrompt, clearCorruptedRecovery } = runtime;
  const { t } = useTranslation();
  const halden = useHaldenStore();
  const [restarting, setRestarting] = useState(false);

  async function restartEngineAndRetry() {
    if (!corruptedRecovery || restarting) return;
    setRestarting(true);
    try {
      const reply = await callHost('halden:restartEngine', {}, SILENT);
      // The restarted server has a new port and new tokens.
      const ready = 'ok' in reply && reply.ok && (await clientArrives(halden, reply.info?.token));
      if (!ready) toast.error(t('session.engineRestartFailedHelp'));
      else if (selection.isCurrent()) {
        await sendPrompt(corruptedRecovery.payload);
        if (selection.isCurrent()) clearCorruptedRecovery();
      }
    } catch (error) {
      showFailure(error, 'session.engineRestartFailed');
    } finally {
      setRestarting(false);
    }
  }

  return {
    open: corruptedRecovery !== null,
    variant: 'danger' as const,
    title: t('session.corruptedTitle'),
    message: t('session.corruptedMessage'),
    confirmLabel: t(restarting ? 'session.restarting' : 'session.restartEngineAndRetry'),
    cancelLabel: t('common.cancel'),
    onConfirm: () => void restartEngineAndRetry(),
    onCancel: clearCorruptedRecovery,
  };
}

/** Resolves to whether the page got a client with this token in time. */
function clientArrives(halden: HaldenStore, token: string | null | undefined): Promise<boolean> {
  return new Promise((resolve) => {
    const finish = (arrived: boolean) => {
      window.clearTimeout(timer);
      unsubscribe();
      // A task later, the views have rendered with the new client.
      window.setTimeout(() => resolve(arrived));
    };
    const check = () => {
      if (token && halden.getState().client?.token === token) finish(true);
    };
    const timer = window.setTimeout(() => finish(false), NEW_CLIENT_TIMEOUT_MS);
    const unsubscribe = halden.subscribe(check);
    check();
  });
}
