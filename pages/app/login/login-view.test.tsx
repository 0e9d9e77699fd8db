/*
 * Renders the sign-in gate within the app's providers against a fake host, then checks the toasts
 * the user reads and the requests the host received. Tests that submit the form start from
 * `fillIn`, which installs the host before anything is drawn and leaves both fields filled and the
 * agreement ticked. The host reports a visitor there, so the gate shows the login form. The test
 * of the failure texts calls `loginFailureText` directly and draws nothing.
 */
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { MemoryRouter } from 'react-router';
import { afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { i18n } from '../../shell/base/translation.ts';
import { untypedHub } from '../../shell/host/event-hub.ts';
import { failure, installTestHost, lateAnswer, success, toasts } from '../../shell/testing/test-host.ts';
import { AppProviders } from '../app-providers.tsx';
import { AuthGate } from './auth-gate.tsx';
import { loginFailureText } from './login-rules.ts';

const PHONE = '13800138000';

// The test's document knows no modal dialogs; the agreement is tried in the real window.
beforeAll(() => {
  HTMLDialogElement.prototype.close = () => {};
});
// Without this, a form left from an earlier test would give the label queries two matches, and
// they would throw.
afterEach(cleanup);

function renderGate() {
  render(
    <MemoryRouter>
      <AppProviders>
        <AuthGate>The program</AuthGate>
      </AppProviders>
    </MemoryRouter>,
  );
}

async function fillIn(phone: string, code: string, handlers: Parameters<typeof installTestHost>[0] = {}) {
  const host = installTestHost({ getUserInfo: () => success({ userInfo: null, isVisitor: true }), ...handlers });
  renderGate();
  await userEvent.type(await screen.findByLabelText('请输入手机号'), phone);
  await userEvent.type(screen.getByLabelText('请输入验证码'), code);
  // The form checks the agreement before the phone number. Unticked, it would open the dialog and
  // none of the expected toasts would appear.
  await userEvent.click(screen.getByRole('checkbox'));
  return host;
}

const press = (name: string) => userEvent.click(screen.getByRole('button', { name }));

// The first number fails on its second digit, which must be 3 to 9, and the second has ten digits
// instead of eleven. The third repeats the prefix that the form already shows. The last row passes
// the phone check and fails because its code has 5 characters, not 6.
test.each([
  ['12800138000', '123456', '请输入正确的手机号'],
  ['1380013800', '123456', '请输入正确的手机号'],
  [`+86${PHONE}`, '123456', '请输入正确的手机号'],
  [PHONE, '12345', '请输入6位验证码'],
])('%s with %s is turned down before the host is asked', async (phone, code, reason) => {
  const host = await fillIn(phone, code);
  await press('登录');
  expect(toasts()).toEqual([reason]);
  expect(host.got('verifyCode')).toEqual([]);
});

// `success({})` has code 0, but the host still reports a visitor afterwards, so `updateUserInfo`
// turns out falsy and the toast appears. The answer is held back so that the second press falls
// into the running request.
test('an answer that has signed nobody in leaves the form as it is, and is asked for once', async () => {
  const late = lateAnswer();
  const host = await fillIn(PHONE, '123456', { verifyCode: late.handler });
  await press('登录');
  await press('登录');
  late.give(success({}));

  await waitFor(() => expect(toasts()).toEqual(['登录服务暂时不可用，请稍后再试']));
  expect(screen.getByLabelText('请输入验证码')).toHaveProperty('value', '123456');
  expect(host.got('verifyCode')).toEqual([{ phone: PHONE, code: '123456' }]);
  expect(host.got('window:setMode')).toEqual([{ mode: 'login' }]);
});

test('Enter asks for the code in the first field and signs in with it in the second', async () => {
  const host = await fillIn(PHONE, '1', { getVerifyCode: () => success(), verifyCode: () => success({}) });
  await userEvent.type(screen.getByLabelText('请输入手机号'), '{Enter}');
  await waitFor(() => expect(toasts()).toEqual(['验证码已发送']));
  // Nothing is clicked here: sending the code has moved the focus to the second field, where these
  // digits join the "1" already typed to make 123456.
  await userEvent.keyboard('23456{Enter}');
  await waitFor(() => expect(host.got('verifyCode')).toEqual([{ phone: PHONE, code: '123456' }]));
  expect(host.got('getVerifyCode')).toEqual([{ phone: PHONE }]);
});

test('a second code can be asked for a minute after the first', async () => {
  const host = await fillIn(PHONE, '1', { getVerifyCode: () => success() });
  // The clock is replaced only after the form is filled in, because `findByLabelText` and
  // `userEvent` wait on real timers. From here on `fireEvent` does the clicking for the same
  // reason.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const button = screen.getByRole('button', { name: '获取验证码' });

  const labels = [];
  // One click per second: the first sends and shows 60s, the sixtieth finds 1s, and the last tick
  // brings the count to 0 and the normal label back. The 59 clicks in between must not reach the
  // host.
  for (let second = 0; second < 60; second++) {
    await act(async () => fireEvent.click(button));
    labels.push(button.textContent);
    await act(() => vi.advanceTimersByTimeAsync(1000));
  }
  expect([labels[0], labels.at(-1), button.textContent]).toEqual(['60s', '1s', '获取验证码']);
  expect(host.got('getVerifyCode')).toHaveLength(1);
});

// The HTTP status is looked at first, then an empty message. Both rows with 1003 show that a
// refusal is recognised by its text, not by its code: a text without a translation is shown as it
// came.
test.each([
  [failure('', -1), 'No connection. Check your network.'],
  [{ ...failure('', -1), httpStatus: 503 }, 'Login is unavailable. Try again later.'],
  [failure('验证码错误或已过期', 1003), 'The code is wrong or has expired'],
  [failure('该账号已停用', 1003), '该账号已停用'],
])('%j reads in English as %j', async (answer, text) => {
  await i18n.changeLanguage('en');
  onTestFinished(async () => void (await i18n.changeLanguage('zh')));
  expect(loginFailureText(answer)).toBe(text);
});

test('the form says that the session has expired, also in a window that opens later', async () => {
  // The expiry is part of the answer about the user, so a window that was not open when the
  // session ended still learns of it.
  installTestHost({ getUserInfo: () => success({ userInfo: null, isVisitor: true, sessionExpired: true }) });
  renderGate();
  expect((await screen.findByRole('status')).textContent).toBe('登录已过期，请重新登录');
  await act(() => untypedHub.emit('auth:loggedOut', {}));
  expect(screen.queryByRole('status')).toBeNull();
});
