/*
 * Draws the market with one installed and one new item, and checks which of the rows shows a
 * version.
 */
import { render, screen } from '@testing-library/react';
import type { McpServerListing } from '@velmor/shared/actions/mcp';
import type { HubMcpItem } from '@velmor/shared/hub';
import { expect, test } from 'vitest';
import { MarketSection } from './market-section.tsx';
import type { McpMarket } from './use-mcp-market.ts';

test("an installed server is not shown with the hub's latest version, which it may not have", () => {
  // Both items have the same version, so a difference between the rows can only come from
  // `installed`, whose `name` is matched with the `slug`.
  const items = ['clock', 'maps'].map((slug) => ({ slug, name: slug, latestVersion: '1.1.0' }) as HubMcpItem);
  const market = { items, loading: false, error: '' } as unknown as McpMarket;
  const installed = [{ name: 'clock' } as McpServerListing];
  render(<MarketSection market={market} installed={installed} installing={false} onOpen={() => {}} />);
  const rows = screen.getAllByRole('listitem').map(({ textContent }) => textContent?.includes('v1.1.0'));
  expect(rows).toEqual([false, true]);
});
