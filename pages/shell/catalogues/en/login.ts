/*
 * Words the login by phone number and verification code, including consent to the agreements and
 * the reasons a login can fail.
 */
import type { Translated } from '../translated.ts';
import type { login as zh } from '../zh/login.ts';

/**
 * agreement ends in a space because more text follows it, while "and" has none, so its spacing
 * must come from the layout. invalidCode concerns the 6-digit form, wrongCode a code that was
 * refused.
 */
export const login: Translated<typeof zh> = {
  phonePlaceholder: 'Enter phone number',
  agreement: 'I have read and agree to ',
  userAgreement: 'Terms of Service',
  privacyPolicy: 'Privacy Policy',
  and: 'and',
  invalidPhone: 'Please enter a valid phone number',
  agreeRequired: 'Please read and agree to the relevant agreements',
  agreeRequiredDesc: 'Please read and agree to the Terms of Service and Privacy Policy',
  agreeAndContinue: 'Agree',
  codePlaceholder: 'Enter verification code',
  getCode: 'Get Code',
  login: 'Login',
  invalidCode: 'Please enter 6-digit code',
  verifyCodeSent: 'Verification code sent',
  wrongCode: 'The code is wrong or has expired',
  tooOften: 'Too many requests. Try again later.',
  noNetwork: 'No connection. Check your network.',
  serviceUnavailable: 'Login is unavailable. Try again later.',
  sessionExpired: 'Session expired. Please log in again.',
};
