/*
 * Leads the user through connecting an entry to Feishu. The connection hook holds the phase and
 * runs the work; the dialog shows what fits the phase: the form for the app's credentials, a link
 * to reopen the authorization page, or the outcome. Submitting the form calls `run` with the
 * credentials and retrying calls it without, while `correctApp` leads from a failed or cancelled
 * attempt back to the form.
 */
import { Input } from 'antd';
import { CircleCheck, CircleX } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { useTranslation } from '../../../shell/base/translation.ts';
import { Button } from '../../../shell/kit/button.tsx';
import { DialogActions } from '../../../shell/kit/dialog.tsx';
import { ExternalLink } from '../../../shell/kit/external-link.tsx';
import { Field } from '../../../shell/kit/field.tsx';
import { Spinner } from '../../../shell/kit/spinner.tsx';
import { useTypedInput } from '../../../shell/kit/typed-input.ts';
import { ErrorLine } from '../entries/entry-list.tsx';
import { McpDialog } from './mcp-dialog.tsx';
import { useFeishuConnection } from './use-feishu-connection.ts';

interface FeishuConnectDialogProps {
  /** The entry's name, fixed for as long as the dialog is mounted. */
  name: string;
  onSuccess(): Promise<void>;
  onClose(): void;
}

/**
 * `||` rather than `??`, so that a variable set to an empty text also gives the default.
 */
const APP_CONSOLE: string = import.meta.env.VITE_FEISHU_CONSOLE_URL || 'https://open.feishu.cn/app';
/**
 * Only shown here as text to copy; `select-all` selects the whole address with one click.
 */
const REDIRECT_URL = 'http://localhost:3000/callback';

export function FeishuConnectDialog({ name, onSuccess, onClose }: FeishuConnectDialogProps) {
  const { t } = useTranslation();
  const { state, setState, busy, error, setError, run, cancel } = useFeishuConnection(name, onSuccess);
  const { phase, message, authorizationUrl } = state;
  const { onInput, leave } = useTypedInput({ stored: phase !== 'needs-credentials' });
  const [appId, setAppId] = useState('');
  const [appSecret, setAppSecret] = useState('');
  // An outcome counts only when nothing is running, so the spinner never appears beside an outcome
  // icon, and the retry button is hidden during a run.
  const connected = phase === 'connected' && !busy;
  const failed = phase === 'failed' && !busy;
  const cancelled = phase === 'cancelled' && !busy;

  function correctApp(): void {
    // An id typed in this dialog wins over the one in the connection state, which fills the field
    // only if it is empty. The secret was cleared on submit and has to be entered again.
    setAppId((typed) => typed || (state.appId ?? ''));
    setState({ phase: 'needs-credentials', message: t('halden.mcp.feishu.checkApp') });
  }

  // Only the credentials form holds typed text, so only there does closing go through `leave`.
  // While busy, the dialog gets no dismiss handler, and the user has to cancel first.
  const dismiss = () => (phase === 'needs-credentials' ? leave(onClose) : onClose());

  function submit(event: FormEvent): void {
    event.preventDefault();
    // The id is checked without surrounding spaces: " cli_a1B2 " passes, while "cli_" and "app_a1"
    // do not. A secret of nothing but spaces counts as missing.
    if (!/^cli_[A-Za-z0-9]+$/.test(appId.trim()) || !appSecret.trim()) {
      setError(t('halden.mcp.feishu.invalidApp'));
      return;
    }
    // Empties the field as soon as the secret is handed on. The call below still gets it, since
    // `appSecret` is a constant of this render and changes only with the next.
    setAppSecret('');
    void run({ appId: appId.trim(), appSecret });
  }

  // The first button cancels while busy and closes otherwise. After a failed or cancelled attempt,
  // the way back to the form is offered only if an app id is known, either typed here or held in
  // the connection state; retrying is offered in both cases.
  return (
    <McpDialog title={t('halden.mcp.feishu.title')} onDismiss={busy ? undefined : dismiss}>
      <form onInput={onInput} onSubmit={submit}>
        <p role="status" className="mt-4 flex gap-2 text-ui [&>svg]:mt-0.75 [&>svg]:shrink-0">
          {busy && <Spinner />}
          {connected && <CircleCheck size={16} className="text-ok" />}
          {failed && <CircleX size={16} className="text-bad" />}
          <span className="select-text">{message}</span>
        </p>
        {phase === 'needs-credentials' && (
          <>
            <p className="mt-3 rounded-8 bg-surface-2 px-3 py-2 text-ink-2 text-row">
              {t('halden.mcp.feishu.introBefore')}
              <ExternalLink to={APP_CONSOLE} className="underline">
                {t('halden.mcp.feishu.console')}
              </ExternalLink>
              {t('halden.mcp.feishu.introAfter')}
              <code className="select-all font-mono text-cap text-ink-1">{REDIRECT_URL}</code>
              {t('halden.mcp.feishu.introEnd')}
            </p>
            <Field className="mt-4" label="App ID">
              {(id) => (
                <Input
                  id={id}
                  autoFocus
                  autoComplete="off"
                  spellCheck={false}
                  placeholder="cli_…"
                  disabled={busy}
                  value={appId}
                  onChange={({ target }) => setAppId(target.value)}
                />
              )}
            </Field>
            <Field className="mt-4" label="App Secret" hint={t('halden.mcp.feishu.note')}>
              {(id) => (
                <Input.Password
                  id={id}
                  autoComplete="new-password"
                  disabled={busy}
                  value={appSecret}
                  onChange={({ target }) => setAppSecret(target.value)}
                />
              )}
            </Field>
          </>
        )}
        {phase === 'authorizing' && authorizationUrl && (
          <p className="mt-2 pl-6 text-row">
            <ExternalLink to={authorizationUrl}>{t('halden.mcp.feishu.reopen')}</ExternalLink>
          </p>
        )}
        <ErrorLine text={error} className="mt-3" />
        <DialogActions>
          <Button data-autofocus look={connected ? 'primary' : 'plain'} onClick={busy ? () => void cancel() : onClose}>
            {busy ? t('halden.mcp.feishu.cancel') : t(connected ? 'common.done' : 'common.close')}
          </Button>
          {(failed || cancelled) && (appId !== '' || state.appId) && (
            <Button onClick={correctApp}>{t('halden.mcp.feishu.editApp')}</Button>
          )}
          {phase === 'needs-credentials' && (
            <Button type="submit" look="primary" disabled={busy}>
              {t('halden.mcp.feishu.continue')}
            </Button>
          )}
          {(failed || cancelled) && (
            <Button look="primary" onClick={() => void run()}>
              {t('common.retry')}
            </Button>
          )}
        </DialogActions>
      </form>
    </McpDialog>
  );
}
