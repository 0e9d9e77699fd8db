/*
 * Renders the embedded panel against a test host that answers by call name, and works it as a user
 * would. The tests look elements up by their Chinese texts, so they depend on that language being
 * shown.
 */
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it } from 'vitest';
import { KitProvider } from '../../shell/kit/kit-provider.tsx';
import { UserProvider } from '../../shell/state/user-provider.tsx';
import { failure, installTestHost, success } from '../../shell/testing/test-host.ts';
import { PlexaKeysPanel } from './plexa-keys-panel.tsx';

afterEach(cleanup);

const KEY = { id: 1, name: 'laptop', apiKey: 'sk-0123456789', createTime: '2026-12-27 20:51:42', disabled: false };

function showPanel(): void {
  render(
    <KitProvider>
      <UserProvider>
        <PlexaKeysPanel embedded />
      </UserProvider>
    </KitProvider>,
  );
}

it('does not call an account empty whose keys could not be loaded', async () => {
  // Taken in order: the first load gets the failure, and the retry gets the list with one key.
  const replies = [failure(''), success({ records: [KEY] })];
  installTestHost({ 'plexa:keys': () => replies.shift(), 'work:getApiKeyStatus': () => success(null) });
  showPanel();

  await screen.findByText('加载失败');
  // queryByText gives null for a missing text where getByText would throw, so absence can be
  // compared.
  expect([screen.queryByText('暂无数据'), screen.queryByText('0 个')]).toEqual([null, null]);
  await userEvent.click(screen.getByRole('button', { name: '重试' }));
  await screen.findByText('laptop');
  await screen.findByText('1 个');
});

it('keeps a new key on the screen after a click beside its dialog', async () => {
  installTestHost({
    'plexa:keys': () => success({ records: [] }),
    'plexa:create-key': () => success({ apiKey: 'sk-new' }),
    'work:getApiKeyStatus': () => success(null),
  });
  showPanel();
  await userEvent.click(await screen.findByRole('button', { name: /创建 API key/ }));
  // Enter submits the form through the field, without the create button.
  await userEvent.type(await screen.findByRole('textbox'), 'laptop{Enter}');
  await screen.findByText('sk-new');
  // The wrapper is the area around the dialog. The getByText after it throws if the click has
  // closed the dialog.
  await userEvent.click(document.querySelector('.ant-modal-wrap') as Element);
  screen.getByText('sk-new');
});
