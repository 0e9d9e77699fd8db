/*
 * Checks how a user's message is rendered: very long text must arrive complete, and tool results
 * must be told apart from questions that merely look like them.
 */
import { cleanup, render } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { UserEntryView } from './user-entry-view.tsx';

// The view reads the file context on each render, but no case here clicks a file, so an empty
// object is enough.
vi.mock('../attachments/file-provider.tsx', () => ({ useFileContext: () => ({}) }));
afterEach(cleanup);

const entryOf = (content: string) => {
  const part = { type: 'text' as const, name: '', params: {}, content, partial: false };
  const entry = { role: 'user' as const, list: [part], status: 1, questionType: 0, conversationId: 1, itemId: 1 };
  return { ...entry, model: '', searchResultList: [], outline: '' };
};

test('a pasted document is laid out in pieces, and shown whole', () => {
  // These are 100,000 characters, well above the view's limit of 20,000 for a single paragraph.
  const document = '文字'.repeat(50_000);
  const { container } = render(<UserEntryView entry={entryOf(document)} />);
  expect(container.textContent).toBe(document);
  expect(container.querySelectorAll('span').length).toBeGreaterThan(4);
});

// The first two stay as typed, since a similar prefix or a mark on a later line makes no result.
// An empty browser result has no logs and draws nothing.
test.each([
  ['[INFO] Result: 3 passed', '[INFO] Result: 3 passed'],
  ['Why?\n[browser_action] Result: {}', 'Why?\n[browser_action] Result: {}'],
  ["[execute_command for 'ls'] Result:\na.txt", '运行结果:a.txt'],
  ['[browser_action] Result: {"logs":"loaded"}', '运行结果:loaded'],
  ['[browser_action] Result: {}', ''],
])('shows the question %j as %j', (content, shown) => {
  const { container } = render(<UserEntryView entry={entryOf(content)} />);
  expect(container.textContent).toBe(shown);
});
