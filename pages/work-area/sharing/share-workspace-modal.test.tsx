/*
 * Drives the sharing modal with simulated clicks and keys, and checks what it shows and which
 * handlers it calls. showModal renders it with defaults and returns a change function, which plays
 * the part of the owner who answers a callback with new props. Elements are looked up by their
 * Chinese texts, so a changed translation can break a test.
 */
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import type { ComponentProps } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { KitProvider } from '../../shell/kit/kit-provider.tsx';
import { installTestHost } from '../../shell/testing/test-host.ts';
import { ShareWorkspaceModal } from './share-workspace-modal.tsx';

// Unmounts the modal after each test; otherwise the next test's queries could also match the old
// one.
afterEach(cleanup);

function showModal(props: Partial<ComponentProps<typeof ShareWorkspaceModal>> = {}) {
  installTestHost();
  const onClose = vi.fn();
  // The later spread wins, so changed overrides props and props overrides the defaults. Each
  // change starts again from the first props and doesn't build on an earlier change.
  const modal = (changed: typeof props = {}) => (
    <KitProvider>
      <ShareWorkspaceModal
        open
        onClose={onClose}
        workspaceName="team/项目"
        workspaceDetail="/home/me/project"
        fields={[]}
        {...props}
        {...changed}
      />
    </KitProvider>
  );
  const { rerender } = render(modal());
  return { onClose, change: (changed: typeof props) => rerender(modal(changed)) };
}

/**
 * Waits for the button, since a new view may not be there yet. The accessible name of an option
 * card is its title followed by its description, hence the patterns that match only the start.
 */
const press = async (name: string | RegExp) => userEvent.click(await screen.findByRole('button', { name }));
const isDisabled = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name }).disabled;

test('Escape goes back one view at a time, and then closes', async () => {
  const { onClose } = showModal();
  // The badge has just the last part of 'team/项目', while the template name further down is built
  // from the whole name.
  screen.getByText('项目');
  await press(/^模板/);
  await press(/^与团队共享/);
  expect(screen.getByLabelText<HTMLInputElement>('模板名称').value).toBe('team/项目 模板');
  // The name is filled in, but no handler for saving to the team was passed.
  expect(isDisabled('保存到团队')).toBe(true);
  await userEvent.keyboard('{Escape}');
  await screen.findByRole('button', { name: /^公开模板/ });
  await userEvent.keyboard('{Escape}');
  await screen.findByText('/home/me/project');
  expect(onClose).not.toHaveBeenCalled();
  await userEvent.keyboard('{Escape}');
  expect(onClose).toHaveBeenCalledTimes(1);
});

test('the access view shows each credential in its place', async () => {
  const secret = { value: 'hidden', secret: true };
  showModal({
    fields: [
      { label: 'Invite Link', value: 'https://invite' },
      { label: 'Collaborator token', ...secret },
      { label: 'My OWNER token', ...secret },
      { label: 'second collaborator token', value: 'never shown' },
      { label: 'Server URL', value: '', placeholder: 'http://…' },
    ],
  });
  await press(/^访问控制/);
  const shown = () =>
    [...document.querySelectorAll('input')].map((field) => [field.getAttribute('aria-label'), field.type, field.value]);
  // Of the five fields only two have an input at first, and the owner's token appears under the
  // caption for a password.
  expect(shown()).toEqual([
    ['密码', 'password', 'hidden'],
    ['Server URL', 'text', 'http://…'],
  ]);
  await press('显示密码');
  expect(shown()[0]).toEqual(['密码', 'text', 'hidden']);
  await press('协作者访问（可选）');
  expect(shown()[2]).toEqual(['Collaborator token', 'password', 'hidden']);
  expect(isDisabled('设置')).toBe(true);
});

test('the choice of remote access is saved on request, and follows what the owner reports', async () => {
  const onSave = vi.fn();
  const remoteAccess = { enabled: false, busy: false, error: '', onSave };
  const { change } = showModal({ remoteAccess });
  await press(/^访问控制/);
  expect(isDisabled('保存')).toBe(true);
  await userEvent.click(screen.getByRole('switch'));
  await press('保存');
  expect(onSave.mock.calls).toEqual([[true]]);
  // onSave is a mock and changes nothing, so this render stands for the owner reporting that
  // remote access is on. The choice then equals the reported state, and there is nothing left to
  // save.
  change({ remoteAccess: { ...remoteAccess, enabled: true } });
  await waitFor(() => expect(isDisabled('保存')).toBe(true));
  screen.getByText('远程访问已开启。');
});

test('nothing is published before the user has decided about sensitive configuration', async () => {
  const publishing = {
    onShareWorkspaceProfile: vi.fn(),
    onShareWorkspaceProfileSensitiveModeChange: vi.fn(),
    shareWorkspaceProfileSensitiveWarnings: [{ id: '1', label: 'MCP', detail: 'remote address' }],
  };
  const { change } = showModal(publishing);
  await press(/^模板/);
  await press(/^公开模板/);
  expect(isDisabled('创建模板链接')).toBe(true);
  screen.getByText('请先选择如何处理敏感配置。');
  await press('排除敏感配置');
  expect(publishing.onShareWorkspaceProfileSensitiveModeChange.mock.calls).toEqual([['exclude']]);
  // Pressing the button only reported the mode. The link can be created once the owner passes that
  // mode back.
  change({ shareWorkspaceProfileSensitiveMode: 'exclude' });
  await press('创建模板链接');
  expect(publishing.onShareWorkspaceProfile).toHaveBeenCalledTimes(1);
});
