import type { CloudResult } from '@velmor/shared/actions/account';
import { i18n } from '../../shell/base/translation.ts';
import { login } from '../../shell/catalogues/zh/login.ts';

export const CODE_LENGTH = 6;

/** The account service answers only in Chinese. These refusals have translated texts. */
const KNOWN_REFUSALS = ['wrongCode', 'tooOften', 'invalidPhone'] as const;

/** A mobile number of mainland China, without its "+86". */
export function isMobilePhone(phone: string): boolean {
  return /^1[3-9]\d{9}$/.test(phone);
}

/** The text that tells the user why a request failed: the service's message, or ours if there was no answer. */
export function loginFailureText({ msg, httpStatus }: CloudResult): string {
  if (httpStatus !== undefined) return i18n.t('login.serviceUnavailable');
  if (!msg) return i18n.t('login.noNetwork');
  const known = KNOWN_REFUSALS.find((key) => login[key] === msg);
  return known ? i18n.t(`login.${known}`) : msg;
}
