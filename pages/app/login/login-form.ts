import { useEffect, useRef, useState } from 'react';
import { showHudToast } from '../../shell/base/hud-toast.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { accountClient } from '../../shell/host/account-client.ts';
import { SILENT } from '../../shell/host/page-bridge.ts';
import { useLoginOpen } from '../../shell/state/user-provider.tsx';
import { CODE_LENGTH, isMobilePhone, loginFailureText } from './login-rules.ts';

const RESEND_AFTER_SECONDS = 60;
/** The code of a call that did not reach the service, or that it could not serve. */
const NO_ANSWER = -1;

export type LoginField = ReturnType<typeof useField>;

/** What is typed into the login view, and what its two buttons do. No failure empties a field. */
export function useLoginForm() {
  const { t } = useTranslation();
  const { updateUserInfo } = useLoginOpen();
  const phone = useField();
  const code = useField();
  const [agreed, setAgreed] = useState(false);
  const [agreementOpen, setAgreementOpen] = useState(false);
  const [countdown, setCountdown] = useCountdown();

  /** Says what is missing before the host is asked. */
  const mayAsk = () => {
    if (!agreed) setAgreementOpen(true);
    else if (!isMobilePhone(phone.value)) phone.refuse(t('login.invalidPhone'));
    else return true;
    return false;
  };

  const [sending, sendCode] = useRequest('getVerifyCode', async () => {
    if (!mayAsk()) return;
    const answer = await accountClient.getVerifyCode({ phone: phone.value }, SILENT);
    if (answer.code !== 0) return showHudToast(loginFailureText(answer));
    setCountdown(RESEND_AFTER_SECONDS);
    showHudToast(t('login.verifyCodeSent'));
    code.input.current?.focus();
  });

  const [signingIn, signIn] = useRequest('verifyCode', async () => {
    if (!mayAsk()) return;
    if (code.value.length !== CODE_LENGTH) return code.refuse(t('login.invalidCode'));
    const answer = await accountClient.verifyCode({ phone: phone.value, code: code.value }, SILENT);
    // Without an answer from the service, the code may still be valid.
    if (answer.code === NO_ANSWER) return showHudToast(loginFailureText(answer));
    if (answer.code !== 0) return code.refuse(loginFailureText(answer));
    // Only the host knows whether the answer has signed the user in, so the page reads the host's state.
    if (!(await updateUserInfo())) showHudToast(t('login.serviceUnavailable'));
  });

  return {
    phone,
    code,
    agreed,
    setAgreed,
    agreementOpen,
    setAgreementOpen,
    countdown,
    sending,
    sendCode,
    signingIn,
    signIn,
  };
}

/** A toast says only briefly what is wrong with a field; the field stays marked until it is changed. */
function useField() {
  const input = useRef<HTMLInputElement>(null);
  const [value, setValue] = useState('');
  const [invalid, setInvalid] = useState(false);
  return {
    input,
    value,
    invalid,
    change(typed: string) {
      setValue(typed);
      setInvalid(false);
    },
    refuse(reason: string) {
      setInvalid(true);
      showHudToast(reason);
      input.current?.focus();
    },
  };
}

/** Runs a request to the host, and returns whether it is running. */
function useRequest(name: string, request: () => Promise<void>) {
  const { t } = useTranslation();
  const [running, setRunning] = useState(false);
  const run = () => {
    setRunning(true);
    request()
      .catch((error: unknown) => {
        console.error(`[LoginView] ${name} error:`, error);
        showHudToast(t('common.requestFailed'));
      })
      .finally(() => setRunning(false));
  };
  return [running, run] as const;
}

/** Seconds that count down to 0 by themselves. */
function useCountdown() {
  const [seconds, setSeconds] = useState(0);
  useEffect(() => {
    if (seconds === 0) return;
    const timer = window.setTimeout(() => setSeconds(seconds - 1), 1000);
    return () => window.clearTimeout(timer);
  }, [seconds]);
  return [seconds, setSeconds] as const;
}
