/*
 * Renders one tool message as the last of a running task and checks the running label against
 * `isError`: undefined shows it, while true and false both count as an outcome and remove it.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { WorkTaskMessageView } from './work-task-message-view.tsx';

afterEach(cleanup);

test('only a tool call without an outcome is shown as running', () => {
  const call = { id: 'a', role: 'tool', toolName: 'bash', content: 'make', timestamp: 0 } as const;
  const view = (isError?: boolean) => <WorkTaskMessageView message={{ ...call, isError }} isLast isRunning />;
  const { rerender } = render(view());
  expect(screen.queryByText('运行中...')).not.toBeNull();
  // Rerendering in place also covers the memo comparison, which has to let a change of `isError`
  // alone through.
  for (const isError of [true, false]) {
    rerender(view(isError));
    expect(screen.queryByText('运行中...')).toBeNull();
  }
});
