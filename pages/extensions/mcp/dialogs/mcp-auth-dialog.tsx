/*
 * Asks the host to authorise a remote MCP server, then connects the entry, and shows a status
 * panel for the phase it is in. The work starts when the dialog opens: useAuthorization waits for
 * the host's answer, notes that the authorisation is saved and calls onSuccess to connect. A ref
 * decides whether a pending answer still counts, so a cancel or an unmount can overtake the
 * request. The dialog itself only draws the phase, passes no dismiss handler while work runs, and
 * offers cancel, done or retry to match.
 */
import type { McpInputTarget } from '@velmor/shared/actions/mcp';
import { Ban, Check, CircleX } from 'lucide-react';
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import { cn } from '../../../shell/base/class-names.ts';
import { messageOf } from '../../../shell/base/error-message.ts';
import { useStableCallback } from '../../../shell/base/stable-callback.ts';
import { useTranslation } from '../../../shell/base/translation.ts';
import { Button } from '../../../shell/kit/button.tsx';
import { DialogActions } from '../../../shell/kit/dialog.tsx';
import { Spinner } from '../../../shell/kit/spinner.tsx';
import { mcpClient } from '../../model/mcp/mcp-client.ts';
import { ErrorLine } from '../entries/entry-list.tsx';
import { McpDialog, useWorkWhileOpen } from './mcp-dialog.tsx';

interface McpAuthDialogProps {
  /** Fixed for as long as the dialog is mounted. */
  target: McpInputTarget;
  /** Connects the entry after its authorisation was saved. */
  onSuccess(): Promise<void>;
  onClose(): void;
}

/**
 * A run goes from running to syncing and ends in success or failed. Running can also end directly
 * in failed or cancelled, and a retry with a saved authorisation begins at syncing.
 */
type Phase = 'running' | 'syncing' | 'success' | 'failed' | 'cancelled';

const CANCELLED_BY_USER = 499;
const FALLBACK_ERROR = 'Authorization Failed';

/** Has the host authorise one remote server in the browser. Closing the dialog cancels that. */
export function McpAuthDialog(props: McpAuthDialogProps) {
  const { t } = useTranslation();
  const { phase, error, saved, run, cancel } = useAuthorization(props);
  const working = phase === 'running' || phase === 'syncing';

  // A stray click must not end the consent in the browser, but Escape may.
  const onKey = useEffectEvent(({ key }: KeyboardEvent) => key === 'Escape' && phase === 'running' && void cancel());
  // The listener is added once. The effect event reads the phase of the latest render, so the
  // empty dependency list does not leave it with an old one.
  useEffect(() => {
    const hear = (event: KeyboardEvent) => onKey(event);
    window.addEventListener('keydown', hear);
    return () => window.removeEventListener('keydown', hear);
  }, []);

  // The failed view has no text of its own, because the reason stands in the error line below. Its
  // title tells whether the authorisation or only the connection failed.
  const views: Record<Phase, StatusProps> = {
    running: {
      icon: <Spinner size={20} />,
      title: t('halden.mcp.authBrowserTitle'),
      text: t('halden.mcp.auth.opening'),
    },
    syncing: {
      icon: <Spinner size={20} />,
      title: t('halden.mcp.auth.syncingTitle'),
      text: t('halden.mcp.auth.syncing'),
    },
    success: {
      icon: <Check size={20} />,
      tone: 'bg-ok-soft text-ok',
      title: t('halden.mcp.authComplete'),
      text: t('halden.mcp.authCompleteHint'),
    },
    failed: {
      icon: <CircleX size={20} />,
      tone: 'bg-bad-soft text-bad',
      title: t(saved ? 'halden.mcp.auth.notConnected' : 'halden.mcp.authFailed'),
    },
    cancelled: { icon: <Ban size={20} />, title: t('halden.mcp.authCancelled') },
  };

  return (
    <McpDialog
      title={t('halden.mcp.authTitle', { name: props.target.name })}
      onDismiss={working ? undefined : props.onClose}
    >
      <Status {...views[phase]} />
      <ErrorLine text={error} className="mt-4 max-h-40 overflow-y-auto" />
      {working && (
        <p className="mt-4 rounded-8 bg-surface-2 px-3 py-2 text-cap text-ink-3">{t('halden.mcp.auth.note')}</p>
      )}
      {phase !== 'syncing' && (
        <DialogActions key={phase}>
          {phase === 'running' && (
            <Button data-autofocus onClick={() => void cancel()}>
              {t('halden.mcp.auth.cancel')}
            </Button>
          )}
          {phase === 'success' && (
            <Button autoFocus look="primary" onClick={props.onClose}>
              {t('common.done')}
            </Button>
          )}
          {(phase === 'failed' || phase === 'cancelled') && (
            <>
              <Button onClick={props.onClose}>{t('common.close')}</Button>
              <Button autoFocus look="primary" onClick={() => void run()}>
                {t('common.retry')}
              </Button>
            </>
          )}
        </DialogActions>
      )}
    </McpDialog>
  );
}

function useAuthorization({ target, onSuccess, onClose }: McpAuthDialogProps) {
  const { t } = useTranslation();
  // Each phase change replaces the whole object, which also clears the previous error. Only a
  // failed cancel keeps the phase and adds an error to it.
  const [state, setState] = useState<{ phase: Phase; error?: string }>({ phase: 'running' });
  const [saved, setSaved] = useState(false);
  const connect = useStableCallback(onSuccess);
  /** Set while the host waits for the browser. If it is cleared, the host's answer is ignored. */
  const asking = useRef(false);

  /** A saved authorisation survives a failed connection: a retry does not send the user to the browser again. */
  async function run(): Promise<void> {
    // The order matters: a call during a pending request returns first, and a saved authorisation
    // skips authorize(). When authorize() returns false, the phase is already right or the dialog
    // is closing, so nothing is left to set.
    if (asking.current || (!saved && !(await authorize()))) return;
    setSaved(true);
    setState({ phase: 'syncing' });
    await connect().then(
      () => setState({ phase: 'success' }),
      () => setState({ phase: 'failed', error: t('halden.mcp.auth.savedNotConnected') }),
    );
  }

  async function authorize(): Promise<boolean> {
    asking.current = true;
    setState({ phase: 'running' });
    // A rejected request becomes an answer with code -1, so it takes the same path as a refusal by
    // the host and ends in failed.
    const { code, msg } = await mcpClient.authorizeMcp(target).catch((cause) => ({ code: -1, msg: messageOf(cause) }));
    // The flag was cleared during the wait, by a cancel or an unmount. The late answer, even a
    // success, must then neither change the phase nor start the connection.
    if (!asking.current) return false;
    asking.current = false;
    if (code === CANCELLED_BY_USER) setState({ phase: 'cancelled' });
    else if (code !== 0) setState({ phase: 'failed', error: msg || FALLBACK_ERROR });
    return code === 0;
  }

  async function cancel(): Promise<void> {
    const answer = await mcpClient.cancelMcpAuthorize(target).catch(() => null);
    // A refused and a rejected cancel both end here. The flag stays set, so the host's answer to
    // the authorisation still counts and the user can cancel again.
    if (answer?.code !== 0) return setState((old) => ({ ...old, error: t('halden.mcp.auth.cancelFailed') }));
    // Cleared before onClose, or the stop step at unmount would send a second cancel.
    asking.current = false;
    onClose();
  }

  useWorkWhileOpen(run, () => {
    // The flag is read before it is cleared. Once the host has answered, closing sends no cancel.
    if (asking.current) void mcpClient.cancelMcpAuthorize(target);
    asking.current = false;
  });
  return { ...state, saved, run, cancel };
}

interface StatusProps {
  icon: ReactNode;
  tone?: string;
  title: string;
  text?: string;
}

function Status({ icon, tone = 'bg-surface-3 text-ink-3', title, text }: StatusProps) {
  return (
    <div role="status" className="mt-5 flex items-center gap-3">
      <span className={cn('grid size-10 shrink-0 place-items-center rounded-full', tone)}>{icon}</span>
      <div className="min-w-0">
        <h3 className="font-medium text-ui">{title}</h3>
        {text && <p className="text-ink-2 text-row">{text}</p>}
      </div>
    </div>
  );
}
