/*
 * Forking takes two steps: `onForkMessage` stores the chosen id, which opens the dialog, and
 * `onConfirm` clears it and starts `fork`. Both steps ask `mayFork`, since a run can begin while
 * the dialog is open. Once the fork exists, the workspace's sessions are refreshed before it is
 * selected.
 */
import { useRef, useState } from 'react';
import { useStableCallback } from '../../../shell/base/stable-callback.ts';
import { useTranslation } from '../../../shell/base/translation.ts';
import { rendererLogger } from '../../../shell/host/page-logger.ts';
import { toast } from '../../../shell/kit/toast.ts';
import { useHaldenStore } from '../../../shell/state/halden-context.ts';
import { forkPointMessageId } from '../../../work-area/model/fork-registry.ts';
import { forkSession } from '../../../work-area/model/fork-session.ts';
import { isPageMadeMessage } from '../../model/runtime/messages/message-cards.ts';
import type { RuntimeState } from '../../model/runtime/runtime-state.ts';
import type { Selection } from './use-selection.ts';

/** Forks the open session at a message, after a question. Use it in a view that unmounts when the selection changes. */
export function useMessageFork(selection: Selection, { messages, status }: RuntimeState) {
  const { client, workspaceId, sessionId } = selection;
  const { t } = useTranslation();
  const halden = useHaldenStore();
  const [requestedId, setRequestedId] = useState<string | null>(null);
  // A ref, because it must hold at once: a second call before the next render would still see the
  // old value of a state.
  const forking = useRef(false);

  function mayFork(): boolean {
    // A fork under way refuses silently; a session that is not idle tells the user why.
    if (forking.current) return false;
    if (status.type !== 'idle') toast.info(t('session.forkBusy'));
    return status.type === 'idle';
  }

  async function fork(messageId: string) {
    // `mayFork` is asked last, so that no toast appears when there is no client or session to
    // fork.
    if (!client || !sessionId || !mayFork()) return;
    const { refreshWorkspaceSessions, setSelectedSessionId } = halden.getState();
    // The server cannot fork at a stop card or an error card, which only the page knows.
    const stored = messages.filter(({ info }) => info.id === messageId || !isPageMadeMessage(info.id));
    forking.current = true;
    try {
      const forkId = await forkSession(client, { workspaceId, sessionId }, forkPointMessageId(stored, messageId));
      await refreshWorkspaceSessions(workspaceId);
      // The user may have gone to another session during the two waits, and must not be pulled
      // away from it.
      if (selection.isCurrent()) setSelectedSessionId(forkId);
    } catch (error) {
      rendererLogger.error('[SessionSurface] Fork from message failed:', error);
      toast.error(t('session.forkFailed'));
    } finally {
      // Also reached after a failure; otherwise one failed fork would block later ones for as long
      // as the view is mounted.
      forking.current = false;
    }
  }

  return {
    onForkMessage: useStableCallback((messageId: string) => {
      if (mayFork()) setRequestedId(messageId);
    }),
    dialogProps: {
      open: requestedId !== null,
      title: t('session.forkConfirmTitle'),
      message: t('session.forkMessageConfirmMessage'),
      confirmLabel: t('session.forkConfirmAction'),
      cancelLabel: t('common.cancel'),
      onCancel: () => setRequestedId(null),
      onConfirm() {
        setRequestedId(null);
        // Still the confirmed id: the reset above only affects the next render.
        if (requestedId) void fork(requestedId);
      },
    },
  };
}
