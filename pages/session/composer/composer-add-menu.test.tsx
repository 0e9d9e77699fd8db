import { render, screen } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { expect, test, vi } from 'vitest';
import { ComposerAddMenu } from './composer-add-menu.tsx';

test("a project's MCP server that awaits consent is listed, and leads to where the user can give it", async () => {
  const brought = { name: 'brought', unavailable: true, awaitsConsent: true };
  const [ignore, onPick, onManage] = [vi.fn(), vi.fn(), vi.fn()];
  render(
    <ComposerAddMenu
      workspaceId="ws"
      disabled={false}
      selectedMcp={null}
      listMcps={async () => [{ name: 'own' }, { name: 'off', unavailable: true }, brought]}
      onFiles={ignore}
      onSelectImage={ignore}
      onPick={onPick}
      onManage={onManage}
    />,
  );
  await userEvent.click(screen.getByRole('button'));
  await screen.findByText('own');
  expect(screen.queryByText('off')).toBeNull();
  await userEvent.click(screen.getByRole('button', { name: /brought.*待允许/ }));
  expect([onManage.mock.calls, onPick.mock.calls]).toEqual([[['mcp', brought]], []]);
});
