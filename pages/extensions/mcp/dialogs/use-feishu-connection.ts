import type { FeishuAppCredentials, FeishuCliState } from '@velmor/shared/actions/mcp';
import { useRef, useState } from 'react';
import { useStableCallback } from '../../../shell/base/stable-callback.ts';
import { useTranslation } from '../../../shell/base/translation.ts';
import { mcpClient } from '../../model/mcp/mcp-client.ts';
import { useWorkWhileOpen } from './mcp-dialog.tsx';

const POLL_INTERVAL_MS = 750;
const ALREADY_CONNECTING = 409;
const WORKING_PHASES = ['checking', 'installing', 'authorizing', 'verifying'];

/**
 * Connects through one long request of the host, and polls its progress meanwhile. The first attempt starts
 * automatically.
 */
export function useFeishuConnection(name: string, onSuccess: () => Promise<void>) {
  const { t } = useTranslation();
  const [state, setState] = useState<FeishuCliState>({ phase: 'checking', message: t('halden.mcp.feishu.preparing') });
  const [busy, setBusy] = useState(true);
  const [error, setError] = useState('');
  const reportSuccess = useStableCallback(onSuccess);
  /** The request in flight. It is aborted when the host has answered or the dialog closes. */
  const request = useRef<AbortController | null>(null);
  const inFlight = () => request.current?.signal.aborted === false;

  async function run(credentials?: FeishuAppCredentials): Promise<void> {
    if (inFlight()) return;
    const own = new AbortController();
    request.current = own;
    setBusy(true);
    setError('');
    setState({ phase: 'checking', message: t('halden.mcp.feishu.checking') });
    const ended = pollProgress(own.signal, setState);
    let reply = await mcpClient
      .connectMcpCli(name, credentials)
      .catch(() => ({ code: -1, data: null, msg: t('halden.mcp.feishu.requestFailed') }));
    // The window was reloaded during a connection, which goes on in the host.
    if (reply.code === ALREADY_CONNECTING) reply = { ...reply, data: await ended };
    if (own.signal.aborted) return;
    own.abort();
    setState(reply.data ?? { phase: 'failed', message: reply.msg || t('halden.mcp.feishu.failed') });
    setBusy(false);
    if (reply.data?.phase === 'connected') await reportSuccess();
  }

  async function cancel(): Promise<void> {
    const answer = await mcpClient.cancelMcpCli().catch(() => null);
    if (answer?.code !== 0) setError(t('halden.mcp.feishu.cancelFailed'));
    // The run's own answer may have come first, and then it stands.
    else if (inFlight()) setState({ phase: 'cancelled', message: t('halden.mcp.feishu.cancelling') });
  }

  useWorkWhileOpen(run, () => {
    if (inFlight()) void mcpClient.cancelMcpCli();
    request.current?.abort();
  });
  return { state, setState, busy, error, setError, run, cancel };
}

/** Resolves to the state in which the connection has ended. */
function pollProgress(until: AbortSignal, show: (state: FeishuCliState) => void): Promise<FeishuCliState> {
  let waiting = false;
  let end: (state: FeishuCliState) => void;
  const ended = new Promise<FeishuCliState>((resolve) => {
    end = resolve;
  });
  async function poll(): Promise<void> {
    if (waiting) return;
    waiting = true;
    // The next poll or the final answer makes up for one that fails.
    const answer = await mcpClient.getMcpCliState().catch(() => null);
    waiting = false;
    if (!answer?.data || until.aborted) return;
    show(answer.data);
    if (!WORKING_PHASES.includes(answer.data.phase)) end(answer.data);
  }
  const timer = setInterval(() => void poll(), POLL_INTERVAL_MS);
  until.addEventListener('abort', () => clearInterval(timer));
  return ended;
}
