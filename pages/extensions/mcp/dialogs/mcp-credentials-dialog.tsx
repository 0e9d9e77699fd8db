/*
 * Loads the fields an entry asks for, lets the user type their values and passes them on in a
 * fixed order: store, apply, connect. useCredentials holds that sequence and remembers in `stored`
 * whether the first step is done, so a later attempt resumes after it. The dialog draws from this
 * state: inputs while nothing is stored, then a notice and a button that applies again. Clearing
 * the stored values takes the same path but does not connect.
 */
import type { McpInputField, McpInputTarget } from '@velmor/shared/actions/mcp';
import { Input } from 'antd';
import { useCallback, useState } from 'react';
import { cn } from '../../../shell/base/class-names.ts';
import { messageOf } from '../../../shell/base/error-message.ts';
import { useStableCallback } from '../../../shell/base/stable-callback.ts';
import { useTranslation } from '../../../shell/base/translation.ts';
import { Button } from '../../../shell/kit/button.tsx';
import { DialogActions } from '../../../shell/kit/dialog.tsx';
import { Field } from '../../../shell/kit/field.tsx';
import { Spinner } from '../../../shell/kit/spinner.tsx';
import { useTypedInput } from '../../../shell/kit/typed-input.ts';
import { dataOf, mcpClient } from '../../model/mcp/mcp-client.ts';
import { ErrorLine } from '../entries/entry-list.tsx';
import { useReloadable } from '../entries/use-reloadable.ts';
import { McpDialog } from './mcp-dialog.tsx';

interface McpCredentialsDialogProps {
  /** Fixed for as long as the dialog is mounted. */
  target: McpInputTarget;
  /** Connects the entry after the agent server has got the values. */
  onConnected(): Promise<void>;
  onClose(): void;
}

/** The values that the host has stored since the dialog opened. */
type Stored = 'nothing' | 'saved' | 'cleared';

/** Asks for the values of an entry's "{env:NAME}" references, has the host store and apply them, and connects. */
export function McpCredentialsDialog(props: McpCredentialsDialogProps) {
  const { t } = useTranslation();
  const { target, onClose } = props;
  const { fields, values, setValues, phase, stored, error, apply } = useCredentials(props);
  const { onInput, leave } = useTypedInput({ stored: stored !== 'nothing' });
  const busy = phase === 'loading' || phase === 'applying';
  const done = phase === 'success';
  // Inputs show only until the host has stored or cleared the values. From then on there is
  // nothing typed to lose, so dismissing goes straight to onClose instead of through leave.
  const asks = stored === 'nothing';
  const waitingText = t(stored === 'cleared' ? 'halden.mcp.credentials.cleared' : 'halden.mcp.credentials.saved');
  const doneText = t(stored === 'cleared' ? 'halden.mcp.credentials.clearApplied' : 'halden.mcp.credentials.connected');
  const applyText = t(asks ? 'halden.mcp.credentials.saveAndConnect' : 'halden.mcp.credentials.applyAgain');

  // The key on the actions changes when the work succeeds. Close and Done are the same button in
  // the same place, and autoFocus acts only on mounting, so without the remount Done would not get
  // the focus.
  return (
    <McpDialog
      title={t('halden.mcp.credentials.title', { name: target.name })}
      onDismiss={busy ? undefined : asks ? () => leave(onClose) : onClose}
    >
      <form
        onInput={onInput}
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load a new page. Enter in a
          // field gets here too, so the busy check is made here and not only on the buttons.
          event.preventDefault();
          if (!busy) void apply(false);
        }}
      >
        <p className="text-ink-2 text-row">{t('halden.mcp.credentials.note')}</p>
        {phase === 'loading' && (
          <p role="status" className="mt-4 flex items-center gap-2 text-ink-3 text-row">
            <Spinner size={14} />
            {t('halden.mcp.credentials.loading')}
          </p>
        )}
        {asks &&
          fields.map(({ key, label, configured }, index) => (
            <Field className="mt-4" key={key} label={label}>
              {(id) => (
                <Input.Password
                  id={id}
                  autoFocus={index === 0}
                  autoComplete="new-password"
                  readOnly={busy}
                  value={values[key]}
                  placeholder={t(configured ? 'halden.mcp.credentials.keep' : 'halden.mcp.credentials.enter')}
                  onChange={(event) => setValues({ ...values, [key]: event.target.value })}
                />
              )}
            </Field>
          ))}
        {fields.length === 0 && !error && !busy && <Notice text={t('halden.mcp.credentials.noFields')} />}
        {!asks && <Notice text={done ? doneText : waitingText} className={cn(done && 'bg-ok-soft text-ok')} />}
        <ErrorLine text={error} className="mt-3" />
        <DialogActions key={String(done)}>
          {asks && fields.some(({ configured }) => configured) && (
            <Button look="text" disabled={busy} className="mr-auto text-bad" onClick={() => void apply(true)}>
              {t('halden.mcp.credentials.clear')}
            </Button>
          )}
          <Button autoFocus={done} look={done ? 'primary' : 'plain'} disabled={busy} onClick={onClose}>
            {t(done ? 'common.done' : 'common.close')}
          </Button>
          {!done && fields.length > 0 && (
            <Button type="submit" look="primary" busy={busy}>
              {busy ? t('halden.mcp.credentials.applying') : applyText}
            </Button>
          )}
        </DialogActions>
      </form>
    </McpDialog>
  );
}

/**
 * The target is taken apart so that `load` depends on its three values. A new but equal target
 * object then does not change the callback.
 */
function useCredentials({ target: { name, workspacePath, scope }, onConnected }: McpCredentialsDialogProps) {
  const load = useCallback(
    async () => (await dataOf(mcpClient.listMcpInputs({ name, workspacePath, scope }))) ?? [],
    [name, workspacePath, scope],
  );
  const listing = useReloadable<McpInputField[]>(load, []);
  // Holds only the fields that were typed in, by key. An untouched field is missing from what is
  // saved, while one that was typed in and emptied is sent as an empty string.
  const [values, setValues] = useState<Record<string, string>>({});
  const [stored, setStored] = useState<Stored>('nothing');
  const [{ phase, error }, setState] = useState<{ phase: 'editing' | 'applying' | 'success'; error?: string }>({
    phase: 'editing',
  });
  const connect = useStableCallback(onConnected);

  /** After a failure the values are stored already, so the next try only applies and connects. */
  async function apply(clear: boolean): Promise<void> {
    const target = { name, workspacePath, scope };
    setState({ phase: 'applying' });
    try {
      // Skipped on a retry after the values were stored or cleared, so nothing is saved twice.
      if (stored === 'nothing') {
        await dataOf(clear ? mcpClient.clearMcpInputs(target) : mcpClient.saveMcpInputs(target, values));
        // Typed secrets are dropped once the host has them. This comes after the await, so a
        // failed save leaves them in the inputs.
        setValues({});
        setStored(clear ? 'cleared' : 'saved');
      }
      // Must come before connecting, since the connection needs the new values.
      await dataOf(mcpClient.applyMcpInputs(target));
      // Both checks are needed. `stored` is still the value from before this call, so on the first
      // clear only `clear` is true. If applying then fails, the retry comes through the form as
      // apply(false), and only `stored`, now 'cleared', prevents the connection.
      if (!clear && stored !== 'cleared') await connect();
      setState({ phase: 'success' });
    } catch (failure) {
      // Back to editing, which enables the buttons again. `stored` is left alone and decides where
      // the next attempt resumes.
      setState({ phase: 'editing', error: messageOf(failure) });
    }
  }

  // Loading the fields takes precedence over the phase of the work, and an error of the work over
  // one of the listing.
  const shownPhase = listing.loading ? ('loading' as const) : phase;
  return { fields: listing.data, values, setValues, phase: shownPhase, stored, error: error ?? listing.error, apply };
}

function Notice({ text, className }: { text: string; className?: string }) {
  return (
    <p role="status" className={cn('mt-4 rounded-8 bg-surface-2 px-3 py-2 text-ink-2 text-row', className)}>
      {text}
    </p>
  );
}
