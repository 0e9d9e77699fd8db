/*
 * Edits one MCP entry as a form, for adding and for changing alike. All inputs write into a single
 * form state, which buildMcpConfig turns into the stored entry when the form is submitted. The
 * caller's onSave then does the saving and closes the dialog; if anything on that way throws, a
 * toast tells why and the form stays as typed. Dismissing goes through leave, which knows from
 * onInput that something was typed.
 */
import type { StoredMcpEntry } from '@velmor/shared/actions/mcp';
import { Input, Radio } from 'antd';
import { type FormEvent, useId, useState } from 'react';
import { messageOf } from '../../../shell/base/error-message.ts';
import { useTranslation } from '../../../shell/base/translation.ts';
import { Button } from '../../../shell/kit/button.tsx';
import { DialogActions } from '../../../shell/kit/dialog.tsx';
import { Field } from '../../../shell/kit/field.tsx';
import { toast } from '../../../shell/kit/toast.ts';
import { useTypedInput } from '../../../shell/kit/typed-input.ts';
import { buildMcpConfig, type McpForm } from '../../model/mcp/mcp-config-form.ts';
import { McpDialog } from './mcp-dialog.tsx';

interface McpEntryDialogProps {
  /** With a name, that entry is edited and the name is fixed. */
  initial: McpForm;
  /** Closes the dialog once the host has taken the entry. What it throws is shown as a toast. */
  onSave(name: string, config: StoredMcpEntry): Promise<void>;
  onClose(): void;
}

/** The message of a refusal contains a suggestion, which takes time to read. */
const FAILURE_TOAST_SECONDS = 6;

/**
 * Only a placeholder: it shows the expected JSON and is never part of the saved entry.
 */
const EXTRA_EXAMPLE = `{
  "environment": { "KEY": "VALUE" },
  "headers": { "Authorization": "Bearer {env:MY_MCP_TOKEN}" }
}`;
/**
 * For the fields that hold commands, URLs and JSON. Ligatures are off so that character pairs
 * appear as they were typed.
 */
const CODE = { autoComplete: 'off', spellCheck: false, className: 'font-mono text-row [font-variant-ligatures:none]' };

export function McpEntryDialog({ initial, onSave, onClose }: McpEntryDialogProps) {
  const { t } = useTranslation();
  const { onInput, leave } = useTypedInput();
  const [form, setForm] = useState(initial);
  const [saving, setSaving] = useState(false);
  const typeLabel = useId();
  // An empty initial name means a new entry. This decides the texts, where the focus goes and
  // whether the name can be changed.
  const editing = initial.name !== '';
  const name = form.name.trim();

  // Gives a text field its value and change handler. `type` is left out because the radio group
  // sets it. The form keeps both command and URL, so switching the type back and forth loses
  // neither.
  const bind = (key: Exclude<keyof McpForm, 'type'>) => ({
    value: form[key],
    onChange: ({ target }: { target: { value: string } }) => setForm({ ...form, [key]: target.value }),
  });

  async function save(event: FormEvent): Promise<void> {
    event.preventDefault();
    // A name of blanks only counts as empty after trimming. The second check stops another submit
    // while the first is still being saved.
    if (!name || saving) return;
    setSaving(true);
    try {
      // The config is built inside the try, so an error from building it becomes a toast like one
      // from saving.
      await onSave(name, buildMcpConfig(form.type, form.command, form.url, form.extra));
    } catch (error) {
      // Only an Error brings its own message. Any other thrown value gets the general text.
      toast.error(error instanceof Error ? messageOf(error) : t('halden.mcp.savedNotApplied'), FAILURE_TOAST_SECONDS);
    } finally {
      setSaving(false);
    }
  }

  // For the name field, `!editing || undefined` leaves the focus attribute out while editing. A
  // plain false would be rendered as the text "false", and the attribute would still be there.
  return (
    <McpDialog
      title={t(editing ? 'halden.mcp.editMcp' : 'halden.mcp.addMcp')}
      width={580}
      onDismiss={() => leave(onClose)}
    >
      <form onInput={onInput} onSubmit={(event) => void save(event)}>
        <Field className="mt-4" label={t('halden.mcp.name')}>
          {(id) => (
            <Input
              id={id}
              data-autofocus={!editing || undefined}
              readOnly={editing}
              variant={editing ? 'filled' : 'outlined'}
              autoComplete="off"
              spellCheck={false}
              placeholder="external-chrome"
              {...bind('name')}
            />
          )}
        </Field>
        <p id={typeLabel} className="mt-4 mb-1.5 text-ink-2 text-row">
          {t('halden.mcp.type')}
        </p>
        <Radio.Group
          aria-labelledby={typeLabel}
          value={form.type}
          options={[
            { value: 'local', label: t('halden.mcp.localType') },
            { value: 'remote', label: t('halden.mcp.remoteType') },
          ]}
          onChange={({ target }) => setForm({ ...form, type: target.value })}
        />
        {form.type === 'local' ? (
          <Field className="mt-4" label={t('halden.mcp.command')} hint={t('halden.mcp.commandHint')}>
            {(id) => (
              <Input
                id={id}
                data-autofocus
                placeholder="npx -y chrome-devtools-mcp@latest"
                {...CODE}
                {...bind('command')}
              />
            )}
          </Field>
        ) : (
          <Field className="mt-4" label="URL" hint={t('halden.mcp.sseEndpointHint')}>
            {(id) => <Input id={id} data-autofocus placeholder="https://example.com/sse" {...CODE} {...bind('url')} />}
          </Field>
        )}
        <Field className="mt-4" label={t('halden.mcp.envVarHeadersConfig')}>
          {(id) => <Input.TextArea id={id} rows={5} placeholder={EXTRA_EXAMPLE} {...CODE} {...bind('extra')} />}
        </Field>
        <DialogActions>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          <Button type="submit" look="primary" busy={saving} disabled={!name}>
            {t(editing ? 'common.save' : 'common.add')}
          </Button>
        </DialogActions>
      </form>
    </McpDialog>
  );
}
