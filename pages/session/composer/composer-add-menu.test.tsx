/*
 * Opens the menu with two MCP servers, one awaiting consent, and follows the link to their
 * management page.
 */
import { render, screen } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { expect, test, vi } from 'vitest';
import { ComposerAddMenu } from './composer-add-menu.tsx';

test("while a project's MCP server awaits consent, the link below the list says so and leads to it", async () => {
  const [ignore, onManage] = [vi.fn(), vi.fn()];
  render(
    <ComposerAddMenu
      workspaceId="ws"
      disabled={false}
      selectedMcp={null}
      listMcps={async () => [{ name: 'own' }, { name: 'brought', unavailable: true, awaitsConsent: true }]}
      onFiles={ignore}
      onSelectImage={ignore}
      onPick={ignore}
      onManage={onManage}
    />,
  );
  await userEvent.click(screen.getByRole('button'));
  await userEvent.click(await screen.findByRole('button', { name: /管理 MCP.*待允许/ }));
  // Two items are too few for the link by count; it shows because the unavailable one is not
  // offered. `true` reports the pending consent.
  expect(onManage.mock.calls).toEqual([['mcp', true]]);
});
