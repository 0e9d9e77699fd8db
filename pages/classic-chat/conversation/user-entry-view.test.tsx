import { cleanup, render } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { UserEntryView } from './user-entry-view.tsx';

vi.mock('../attachments/file-provider.tsx', () => ({ useFileContext: () => ({}) }));
afterEach(cleanup);

test.each([
  ['[INFO] Result: 3 passed', '[INFO] Result: 3 passed'],
  ['Why?\n[browser_action] Result: {}', 'Why?\n[browser_action] Result: {}'],
  ["[execute_command for 'ls'] Result:\na.txt", '运行结果:a.txt'],
  ['[browser_action] Result: {"logs":"loaded"}', '运行结果:loaded'],
  ['[browser_action] Result: {}', ''],
])('shows the question %j as %j', (content, shown) => {
  const part = { type: 'text' as const, name: '', params: {}, content, partial: false };
  const entry = { role: 'user' as const, list: [part], status: 1, questionType: 0, conversationId: 1, itemId: 1 };
  const { container } = render(<UserEntryView entry={{ ...entry, model: '', searchResultList: [], outline: '' }} />);
  expect(container.textContent).toBe(shown);
});
