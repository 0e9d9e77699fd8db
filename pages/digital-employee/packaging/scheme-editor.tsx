/*
 * Shows a dialog with the form for one scheme and hands the result to onSave, without sending any
 * request itself. The fields keep the text as it was typed, and a scheme is built from them only
 * on saving. The given scheme fills the form once, when the dialog is mounted, so the input
 * survives a refused save, after which the parent passes the error in.
 */
import type { DeliveryScheme } from '@velmor/shared/digital-employee/packaging';
import { Input } from 'antd';
import { useState } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { Dialog, DialogActions } from '../../shell/kit/dialog.tsx';
import { Field } from '../../shell/kit/field.tsx';
import { useTypedInput } from '../../shell/kit/typed-input.ts';
import { Notice } from '../form/notice.tsx';

interface SchemeEditorProps {
  /**
   * Also the source of the fields that the form does not show, such as the id and the MCP
   * connection.
   */
  scheme: DeliveryScheme;
  isNew: boolean;
  saving: boolean;
  /**
   * An empty text shows no notice.
   */
  error: string;
  onSave(scheme: DeliveryScheme): void;
  onClose(): void;
}

/**
 * For commands and paths. Ligatures are off so that each character is shown as it was typed.
 */
const CODE = { spellCheck: false, autoComplete: 'off', className: 'font-mono text-row [font-variant-ligatures:none]' };

/** Creates or edits a scheme that builds a project. */
export function SchemeEditor({ scheme, isNew, saving, error, onSave, onClose }: SchemeEditorProps) {
  const { t } = useTranslation();
  const { onInput, leave } = useTypedInput();
  // Both the first text of the field and the mark by which an unchanged list is recognised.
  const storedArtifacts = scheme.artifactPatterns.join(', ');
  const [form, setForm] = useState({
    name: scheme.name,
    command: scheme.command,
    workingDirectory: scheme.workingDirectory ?? '',
    // Store the text unchanged, so that the user can type a comma before the next path.
    artifacts: storedArtifacts,
    confirmation: scheme.confirmation ?? '',
  });
  // A stored pattern may contain a comma itself, so an unchanged list is not split.
  const artifactPatterns =
    form.artifacts === storedArtifacts
      ? scheme.artifactPatterns
      : form.artifacts.split(/[,，]/).flatMap((pattern) => pattern.trim() || []);
  // A list of nothing but commas and spaces yields no pattern and therefore cannot be saved.
  const complete = form.name.trim() !== '' && form.command.trim() !== '' && artifactPatterns.length > 0;

  const bind = (key: keyof typeof form) => ({
    value: form[key],
    onChange: ({ target }: { target: { value: string } }) => setForm({ ...form, [key]: target.value }),
  });
  // An empty directory or confirmation becomes undefined, so a field that was missing before does
  // not count as edited when the page compares the two schemes.
  const save = () =>
    onSave({
      ...scheme,
      name: form.name,
      command: form.command,
      workingDirectory: form.workingDirectory || undefined,
      artifactPatterns,
      confirmation: form.confirmation || undefined,
    });

  return (
    <Dialog
      title={t(isNew ? 'halden.digitalEmployeeText.text181' : 'halden.digitalEmployeeText.text180')}
      width={520}
      maskCloses={false}
      onDismiss={() => leave(onClose)}
    >
      <form
        className="mt-3 grid gap-4"
        onInput={onInput}
        onSubmit={(event) => {
          // Otherwise the browser would submit the form itself and load a new page.
          event.preventDefault();
          // The Enter key submits as well, so the conditions are checked here too. A second save
          // cannot start while one is running.
          if (complete && !saving) save();
        }}
      >
        <Field label={t('halden.digitalEmployeeText.text182')}>
          {(id) => (
            <Input id={id} data-autofocus placeholder={t('halden.digitalEmployeeText.text183')} {...bind('name')} />
          )}
        </Field>
        <Field label={t('halden.digitalEmployeeText.text184')}>
          {(id) => (
            <Input
              id={id}
              disabled={scheme.mcp !== undefined}
              placeholder={t('halden.digitalEmployeeText.text185')}
              {...CODE}
              {...bind('command')}
            />
          )}
        </Field>
        <Field label={t('halden.digitalEmployeeText.text186')}>
          {(id) => (
            <Input
              id={id}
              placeholder={t('halden.digitalEmployeeText.text187')}
              {...CODE}
              {...bind('workingDirectory')}
            />
          )}
        </Field>
        <Field label={t('halden.digitalEmployeeText.text188')}>
          {(id) => (
            <Input id={id} placeholder={t('halden.digitalEmployeeText.text189')} {...CODE} {...bind('artifacts')} />
          )}
        </Field>
        <Field label={t('halden.digitalEmployeeText.text190')}>
          {(id) => <Input id={id} placeholder={t('halden.digitalEmployeeText.text191')} {...bind('confirmation')} />}
        </Field>
        {error && <Notice tone="bad">{error}</Notice>}
        <DialogActions>
          <Button onClick={onClose}>{t('halden.digitalEmployeeText.text138')}</Button>
          <Button type="submit" look="primary" busy={saving} disabled={!complete}>
            {t(saving ? 'halden.digitalEmployeeText.text192' : 'halden.digitalEmployeeText.text193')}
          </Button>
        </DialogActions>
      </form>
    </Dialog>
  );
}
