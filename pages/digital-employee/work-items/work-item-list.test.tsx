/*
 * Checks that WorkItemList draws a long list in steps, using a fake IntersectionObserver that the
 * test itself makes report.
 */
import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { createStore } from 'zustand';
import { HaldenContext, type HaldenValue } from '../../shell/state/halden-context.ts';
import { workItem } from './testing/work-items.ts';
import { WorkItemList } from './work-item-list.tsx';

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

test('of thousands of items, only the newest are drawn until the user comes to the end', () => {
  // Holds the callback of each observer in the order of creation, so the last one belongs to the
  // marker now below the list.
  const reports: ((seen: { isIntersecting: boolean }[]) => void)[] = [];
  class Observer {
    constructor(report: (typeof reports)[number]) {
      reports.push(report);
    }
    observe() {}
    disconnect() {}
  }
  vi.stubGlobal('IntersectionObserver', Observer);
  const items = Array.from({ length: 3000 }, (_, index) => workItem({ id: `${index}`, title: `Task ${index}` }));
  const none = () => '';
  render(
    <HaldenContext value={createStore(() => ({}) as HaldenValue)}>
      <WorkItemList items={items} onSelect={none} employeeName={none} workspaceName={none} statusName={none} />
    </HaldenContext>,
  );
  const rows = () => screen.getAllByRole('listitem').length;

  const first = rows();
  expect(first).toBeLessThan(200);
  act(() => reports.at(-1)?.([{ isIntersecting: false }]));
  expect(rows()).toBe(first);
  act(() => reports.at(-1)?.([{ isIntersecting: true }]));
  expect(rows()).toBe(2 * first);
  // One observer for the first step and one for the second. The report of false created none, and
  // a third would mean that the marker was mounted more often than once a step.
  expect(reports).toHaveLength(2);
});
