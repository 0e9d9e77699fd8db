/*
 * Drives the market page through the real provider against a stubbed host: an install in the
 * plaza, then an uninstall in the own list. The host's answers decide what the lists show, and the
 * last check compares what both calls received.
 */
import { cleanup, render, screen, waitFor, within } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { afterEach, expect, it } from 'vitest';
import { stubResizeObserver } from '../../shell/testing/resize-observer.ts';
import { installTestHost, lateAnswer, success } from '../../shell/testing/test-host.ts';
import { McpMarketPage } from './mcp-market-page.tsx';
import { McpContext, McpProvider, useMcp } from './plaza/mcp-provider.tsx';

afterEach(cleanup);

const MAPS = { id: '1', name: 'Maps', author: 'Somebody' };

/** The real provider, with the plaza that no service fills yet. */
function FilledPlaza() {
  const categoryList = [{ category: 'Travel', children: [MAPS] }];
  return (
    <McpContext value={{ ...useMcp(), mcpList: [MAPS], categoryList }}>
      <McpMarketPage />
    </McpContext>
  );
}

it('installs from the plaza and uninstalls from the own list', async () => {
  // Held back until `give` is called, so that the dialog can be observed while the install is
  // still running.
  const installing = lateAnswer();
  // One answer for each fetch, taken from the front: first the installed item, then an empty list.
  // A third fetch would get undefined, so the number of fetches matters.
  const lists = [[MAPS], []];
  const host = installTestHost({
    installMcp: installing.handler,
    removeMcp: () => success(),
    getMyMcpList: () => success(lists.shift()),
  });
  stubResizeObserver();
  render(<FilledPlaza />, { wrapper: McpProvider });

  await userEvent.click(screen.getByText('安装'));
  await within(screen.getByRole('dialog')).findByText('正在安装MCP');
  installing.give(success());
  await screen.findByText('卸载');
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());

  await userEvent.click(screen.getByText('我的MCP'));
  await userEvent.click(screen.getByText('卸载'));
  await screen.findByText('暂时没有安装MCP Server');
  expect([host.got('installMcp'), host.got('removeMcp')]).toEqual([[MAPS], [MAPS]]);
});
