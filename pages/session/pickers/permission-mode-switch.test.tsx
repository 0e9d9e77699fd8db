/*
 * Checks which source decides about full access when the host's answer and the workspace list
 * disagree. Only the first workspace has a switch, so only its mode gets into the shared store
 * that the hook reads.
 */
import { render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { createStore } from 'zustand';
import { KitProvider } from '../../shell/kit/kit-provider.tsx';
import { HaldenContext, type HaldenStore } from '../../shell/state/halden-context.ts';
import { installTestHost, success } from '../../shell/testing/test-host.ts';
import { PermissionModeSwitch, useFullAccess } from './permission-mode-switch.tsx';

/**
 * Prints the id with the hook's result, so that one text query checks both.
 */
function Access({ workspaceId }: { workspaceId: string }) {
  return <p>{`${workspaceId}: ${useFullAccess(workspaceId)}`}</p>;
}

test('full access is what the host reports, then what the list says, and nothing unknown', async () => {
  installTestHost({ 'halden:getPermissionMode': () => success({ permissionMode: 'ask' }) });
  const workspaces = [
    { id: 'reported', permissionMode: 'allow' },
    { id: 'listed', permissionMode: 'allow' },
  ];
  const store = createStore(() => ({ workspaces })) as unknown as HaldenStore;
  render(
    <KitProvider>
      <HaldenContext value={store}>
        <PermissionModeSwitch workspaceId="reported" />
        {['reported', 'listed', 'unknown'].map((id) => (
          <Access key={id} workspaceId={id} />
        ))}
      </HaldenContext>
    </KitProvider>,
  );
  // Has to wait: the listed 'allow' applies until the host's 'ask' arrives and replaces it.
  await screen.findByText('reported: false');
  // No switch has reported this workspace, so the list decides.
  expect(screen.getByText('listed: true')).toBeTruthy();
  expect(screen.getByText('unknown: false')).toBeTruthy();
});
