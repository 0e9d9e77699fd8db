/*
 * Draws the login form and leaves its state and both requests to `useLoginForm`. Each `Field`
 * receives one of that hook's field objects, which supplies the value and the invalid mark and
 * takes the input's ref, so that a refusal can move the focus there. Buttons and the Enter key
 * lead to the same two actions, `sendCode` and `signIn`. If the agreement is not ticked, either
 * action opens the dialog at the bottom instead of asking the host.
 */
import type { ComponentProps, KeyboardEvent, ReactNode } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { BrandMark } from '../../shell/kit/brand.tsx';
import { Button } from '../../shell/kit/button.tsx';
import { ExternalLink } from '../../shell/kit/external-link.tsx';
import { TickBox } from '../../shell/kit/tick-box.tsx';
import { useUnzoomedWindow } from '../../shell/state/window-zoom.ts';
import { AgreementConfirmDialog } from './agreement-dialog.tsx';
import { type LoginField, useLoginForm } from './login-form.ts';
import { CODE_LENGTH } from './login-rules.ts';

/** Signs in with a phone number and the code that the account service sends to it. */
export function LoginView({ sessionExpired }: { sessionExpired: boolean }) {
  const { t } = useTranslation();
  const form = useLoginForm();
  useUnzoomedWindow();
  // True while the code is being requested and for the 60 seconds after a success. The hook sets
  // the countdown before `sending` turns false, so there is no gap for a second request. After a
  // failure the countdown stays at 0, and the user can try again at once.
  const resting = form.sending || form.countdown > 0;

  return (
    <main className="relative flex h-full flex-col items-center justify-center bg-surface">
      <div className="drag absolute inset-x-0 top-0 h-8" />
      <div className="flex w-70 flex-col px-5">
        <BrandMark className="self-center" />
        <h1 className="mt-3 mb-7 text-center indent-[0.15em] font-semibold text-row tracking-[0.15em]">VELMOR</h1>
        {sessionExpired && (
          <p role="status" className="-mt-4 mb-4 text-center text-ink-2 text-row">
            {t('login.sessionExpired')}
          </p>
        )}

        <div className="flex flex-col gap-3">
          <Field
            autoFocus
            field={form.phone}
            label={t('login.phonePlaceholder')}
            type="tel"
            onEnter={resting ? undefined : form.sendCode}
            before={<span className="mr-2 border-line-2 border-r pr-2.5 text-ink-2 leading-4">+86</span>}
          />
          <Field
            field={form.code}
            label={t('login.codePlaceholder')}
            inputMode="numeric"
            maxLength={CODE_LENGTH}
            onEnter={form.signingIn ? undefined : form.signIn}
            after={
              <button
                type="button"
                className="-mr-1 shrink-0 rounded-4 px-1 text-accent-ink text-row tabular-nums aria-disabled:text-ink-3"
                // Not disabled: that would take the keyboard's focus away.
                aria-disabled={resting}
                onClick={resting ? undefined : form.sendCode}
              >
                {form.countdown > 0 ? `${form.countdown}s` : t('login.getCode')}
              </button>
            }
          />
        </div>

        <Button look="primary" size="large" className="mt-4 rounded-8" busy={form.signingIn} onClick={form.signIn}>
          {t('login.login')}
        </Button>
        <Agreement agreed={form.agreed} onChange={form.setAgreed} />
      </div>

      <AgreementConfirmDialog
        open={form.agreementOpen}
        onConfirm={() => {
          // Confirming only ticks the box. The action that opened the dialog is not repeated, so
          // the user presses the button again.
          form.setAgreed(true);
          form.setAgreementOpen(false);
        }}
        onCancel={() => form.setAgreementOpen(false)}
      />
    </main>
  );
}

/**
 * Whatever is not named here, such as `type` or `maxLength`, is handed on to the input element.
 */
interface FieldProps extends ComponentProps<'input'> {
  field: LoginField;
  label: string;
  /**
   * Left undefined while the action must not run again. Enter then does nothing, but its default
   * action is still suppressed.
   */
  onEnter?: () => void;
  before?: ReactNode;
  after?: ReactNode;
}

/**
 * The caller's props are spread first, so the ref, key handler, value and change handler set here
 * win over anything passed under the same name. `before` and `after` sit inside the border, next
 * to the input, and are not part of its value: "+86" never reaches `field.value`.
 */
function Field({ field, label, onEnter, before, after, ...props }: FieldProps) {
  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== 'Enter') return;
    // Otherwise the same key would also press the button of the dialog that it opens.
    event.preventDefault();
    onEnter?.();
  }
  // An invalid field gets no focus ring. `refuse` marks and focuses the field together, so a ring
  // that followed the focus would hide the red border just when it is needed. Typing clears the
  // mark and brings the ring back.
  return (
    <div
      className={cn(
        'flex h-10 items-center rounded-8 border px-[11px] en:text-row text-ui ring-accent-ring transition-[border-color,box-shadow]',
        field.invalid ? 'border-bad' : 'border-line-2 has-[input:focus]:border-accent has-[input:focus]:ring-3',
      )}
    >
      {before}
      <input
        {...props}
        ref={field.input}
        onKeyDown={onKeyDown}
        className="h-full min-w-0 flex-1 outline-none"
        autoComplete="off"
        spellCheck={false}
        aria-label={label}
        aria-invalid={field.invalid}
        placeholder={label}
        value={field.value}
        onChange={(event) => field.change(event.target.value)}
      />
      {after}
    </div>
  );
}

function Agreement({ agreed, onChange }: { agreed: boolean; onChange: (agreed: boolean) => void }) {
  const { t, i18n } = useTranslation();
  // Chinese sets its words without blanks.
  const blank = i18n.language === 'en' ? ' ' : '';
  // The blanks are joined to the word in an expression because JSX drops white space that contains
  // a line break. English gets " and " between the two links, Chinese the bare word. `htmlFor` and
  // the box's `id` must stay equal, or a click on the text no longer ticks the box.
  return (
    <div className="mt-4 flex gap-2 text-cap text-ink-3">
      <TickBox id="agreed" className="mt-px" checked={agreed} onChange={(event) => onChange(event.target.checked)} />
      <label htmlFor="agreed">
        {t('login.agreement')}
        <ExternalLink to="/legal/terms">{t('login.userAgreement')}</ExternalLink>
        {blank + t('login.and') + blank}
        <ExternalLink to="/legal/privacy">{t('login.privacyPolicy')}</ExternalLink>
      </label>
    </div>
  );
}
