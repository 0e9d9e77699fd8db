/*
 * Takes a phone number and a code, and signs the user in through the host. Both requests pass the
 * same check of agreement and number first. Asking for a code starts a countdown that blocks the
 * next request; signing in verifies the code and then has the user state read again. Nothing here
 * leaves the view: that follows from the changed user state, which the gate around it watches.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { accountClient } from '../base/account-client.ts';
import { showHudToast } from '../base/hud-toast.ts';
import { useTranslation } from '../base/translation.ts';
import { BrandMark } from '../kit/brand.tsx';
import { Button } from '../kit/button.tsx';
import { ExternalLink } from '../kit/external-link.tsx';
import { TickBox } from '../kit/tick-box.tsx';
import { useLoginOpen } from '../state/user-provider.tsx';
import { AgreementConfirmDialog } from './agreement-dialog.tsx';

const RESEND_AFTER_SECONDS = 60;
/**
 * Limits the input field and is checked again before signing in, since the field also allows fewer
 * characters.
 */
const CODE_LENGTH = 6;
/**
 * Eleven digits without the country code, which is only drawn beside the field. A number that
 * begins with 13 and has nine more digits passes; one that begins with 12, or holds blanks, does
 * not.
 */
const MOBILE_PHONE = /^1[3-9]\d{9}$/;

/** Signs in with a phone number and the code that the account service sends to it. */
export function LoginView() {
  const { t, i18n } = useTranslation();
  const { updateUserInfo } = useLoginOpen();
  const [phone, setPhone] = useState('');
  const [code, setCode] = useState('');
  const [agreed, setAgreed] = useState(false);
  const [agreementOpen, setAgreementOpen] = useState(false);
  const [sending, setSending] = useState(false);
  const [signingIn, setSigningIn] = useState(false);
  const [countdown, setCountdown] = useCountdown();

  /** Says what is missing before the host is asked. */
  const mayAsk = () => {
    // One complaint at a time, the agreement first: with the box unticked and a wrong number, only
    // the dialog opens.
    if (!agreed) setAgreementOpen(true);
    else if (!MOBILE_PHONE.test(phone)) showHudToast(t('login.invalidPhone'));
    else return true;
    return false;
  };

  const sendCode = async () => {
    if (!mayAsk()) return;
    setSending(true);
    try {
      const answer = await accountClient.getVerifyCode({ phone });
      if (answer.code === 0) {
        // Set before `sending` is cleared, so the button has no moment in between in which it
        // could be pressed. An answer with another code leaves the countdown at 0, and the button
        // is free again at once.
        setCountdown(RESEND_AFTER_SECONDS);
        showHudToast(t('login.verifyCodeSent'));
      }
    } catch (error) {
      console.error('[LoginView] getVerifyCode error:', error);
    } finally {
      setSending(false);
    }
  };

  const signIn = async () => {
    if (!mayAsk()) return;
    // Counts characters only; whether the code is right is for the host to say.
    if (code.length !== CODE_LENGTH) return showHudToast(t('login.invalidCode'));
    // Stays on until the user state has been read too, not just until the code is verified.
    setSigningIn(true);
    try {
      const answer = await accountClient.verifyCode({ phone, code });
      // Only the host knows whether the answer signed somebody in, so the page shows what the host holds.
      if (answer.code === 0 && !(await updateUserInfo())) showHudToast(t('common.requestFailed'));
    } catch (error) {
      console.error('[LoginView] verifyCode error:', error);
    } finally {
      setSigningIn(false);
    }
  };

  // Chinese sets its words without blanks.
  const blank = i18n.language === 'en' ? ' ' : '';

  return (
    <main className="relative flex h-full select-none flex-col items-center justify-center bg-surface">
      <div className="drag absolute inset-x-0 top-0 h-8" />
      <div className="flex w-70 flex-col px-5">
        <BrandMark className="self-center" />
        <h1 className="mt-3 mb-7 text-center text-row font-semibold indent-[0.15em] tracking-[0.15em]">VELMOR</h1>

        <Field>
          <span className="border-line-2 border-r pr-2.5 text-ink-2 leading-4">+86</span>
          <input
            className="min-w-0 flex-1 select-text pl-2 outline-none"
            type="tel"
            autoComplete="tel-national"
            aria-label={t('login.phonePlaceholder')}
            placeholder={t('login.phonePlaceholder')}
            value={phone}
            onChange={(event) => setPhone(event.target.value)}
          />
        </Field>
        <Field className="mt-3">
          <input
            className="min-w-0 flex-1 select-text outline-none"
            inputMode="numeric"
            autoComplete="one-time-code"
            maxLength={CODE_LENGTH}
            aria-label={t('login.codePlaceholder')}
            placeholder={t('login.codePlaceholder')}
            value={code}
            onChange={(event) => setCode(event.target.value)}
          />
          <button
            type="button"
            className="shrink-0 rounded-4 text-accent-ink text-row tabular-nums disabled:text-ink-3"
            disabled={sending || countdown > 0}
            onClick={sendCode}
          >
            {countdown > 0 ? `${countdown}s` : t('login.getCode')}
          </button>
        </Field>

        <Button look="primary" size="large" className="mt-4 rounded-8" busy={signingIn} onClick={signIn}>
          {t('login.login')}
        </Button>
        <div className="mt-4 flex gap-2 text-cap text-ink-3">
          <TickBox
            className="mt-px"
            aria-label={t('login.agreement')}
            checked={agreed}
            onChange={(event) => setAgreed(event.target.checked)}
          />
          <p>
            {t('login.agreement')}
            <ExternalLink to="/legal/terms">{t('login.userAgreement')}</ExternalLink>
            {blank + t('login.and') + blank}
            <ExternalLink to="/legal/privacy">{t('login.privacyPolicy')}</ExternalLink>
          </p>
        </div>
      </div>

      <AgreementConfirmDialog
        open={agreementOpen}
        onConfirm={() => {
          // Ticks the box but does not resume the request that opened the dialog, so the user
          // presses the button again.
          setAgreed(true);
          setAgreementOpen(false);
        }}
        onCancel={() => setAgreementOpen(false)}
      />
    </main>
  );
}

/**
 * The frame around a whole row, which lights up when anything inside it has the focus, be it the
 * input or the code button.
 */
function Field({ className = '', children }: { className?: string; children: ReactNode }) {
  return (
    <div
      className={`flex h-10 items-center rounded-8 border border-line-2 px-[11px] text-ui transition-[border-color,box-shadow] focus-within:border-accent focus-within:shadow-[0_0_0_3px_var(--accent-ring)] en:text-row ${className}`}
    >
      {children}
    </div>
  );
}

/** Seconds that count down to 0 by themselves. */
function useCountdown() {
  const [seconds, setSeconds] = useState(0);
  useEffect(() => {
    // At 0 no timer is set, which ends the chain until a new number is given.
    if (seconds === 0) return;
    // One timer for each second: 60 becomes 59, the changed value runs the effect again, and that
    // sets the next timer. The cleanup keeps a replaced value or an unmounted view from leaving a
    // timer behind.
    const timer = window.setTimeout(() => setSeconds(seconds - 1), 1000);
    return () => window.clearTimeout(timer);
  }, [seconds]);
  // Without `as const` the type would be an array of either member, and the caller could not call
  // the setter.
  return [seconds, setSeconds] as const;
}
