/*
 * Renders the Windows buttons against a test host, plays the host's maximised event and checks
 * that each button sends its message once.
 */
import { act, render, screen } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { expect, test, vi } from 'vitest';
import { eventHub } from '../../shell/host/event-hub.ts';
import { installTestHost } from '../../shell/testing/test-host.ts';
import { WindowControls } from './window-controls.tsx';

// The component renders null on other platforms, so the check is replaced; vi.mock is hoisted
// above the imports.
vi.mock('../../shell/base/platform.ts', () => ({ isWindowsPlatform: true }));

test('on Windows, a window that starts maximised offers to restore itself', async () => {
  const host = installTestHost();
  render(<WindowControls />);
  expect(host.got('window:queryMaximized')).toHaveLength(1);
  await act(() => eventHub.emit('window:maximizedChanged', { maximized: true }));

  // The second name is found only after the event above, because the state starts as not
  // maximised.
  for (const [name, action] of [
    ['最小化', 'window:minimize'],
    ['还原', 'window:toggleMaximize'],
    ['关闭', 'window:close'],
  ] as const) {
    await userEvent.click(screen.getByRole('button', { name }));
    expect(host.got(action), name).toEqual([{}]);
  }
});
