/*
 * Checks which path a click on a delivered file sends to the host, and that the file is no button
 * when its run has no folder. One report is rendered three times with different folders, and the
 * recorded host calls are compared.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import type { DeliveryArtifact, DeliveryRecord } from '@velmor/shared/digital-employee/delivery';
import { afterEach, expect, test } from 'vitest';
import { installTestHost, success } from '../../shell/testing/test-host.ts';
import { DeliveryReport } from './delivery-report.tsx';
import { workItem } from './testing/work-items.ts';

afterEach(cleanup);

test('a delivered file is shown in the file manager while the folder of its run exists', async () => {
  const host = installTestHost({ revealInFinder: () => success() });
  // The relative path has to be joined to the run's folder, while the absolute one must reach the
  // host unchanged.
  const artifacts = [{ path: 'reports/prices.md' }, { path: '/shared/list.csv' }] as DeliveryArtifact[];
  const detail = { delivery: { artifacts } as DeliveryRecord };
  const { rerender } = render(<DeliveryReport item={workItem({ detail, worktreePath: '/project/worktree' })} />);
  await userEvent.click(screen.getByRole('button', { name: 'reports/prices.md' }));
  await userEvent.click(screen.getByRole('button', { name: '/shared/list.csv' }));
  expect(host.got('revealInFinder')).toEqual([
    { path: '/project/worktree/reports/prices.md' },
    { path: '/shared/list.csv' },
  ]);

  // Outside git, the item ran in the project folder itself.
  rerender(<DeliveryReport item={workItem({ detail, executionWorkspaceId: '/letters' })} />);
  // The host's record still holds the two earlier calls, so the next check reads only the last
  // one.
  await userEvent.click(screen.getByRole('button', { name: 'reports/prices.md' }));
  expect(host.got('revealInFinder').at(-1)).toEqual({ path: '/letters/reports/prices.md' });

  // The item's defaults leave both folders null, so the relative path cannot become absolute.
  rerender(<DeliveryReport item={workItem({ detail })} />);
  expect(screen.queryByRole('button', { name: 'reports/prices.md' })).toBeNull();
});
