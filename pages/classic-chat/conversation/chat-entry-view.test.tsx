import { render } from '@testing-library/react';
import type { ChatPart } from '@velmor/shared/actions/cloud-chat';
import { expect, test, vi } from 'vitest';
import { AnswerPartList } from './chat-entry-view.tsx';

test('the equations of an answer are numbered on after a tool call', async () => {
  const part = (type: ChatPart['type'], name: string, content = '') => ({
    type,
    name,
    params: {},
    content,
    partial: false,
  });
  const equations = '$$\n\\begin{align}a&=b\\\\c&=d\\end{align}\n$$';
  const list = [part('text', '', equations), part('tool_use', 'browser_action'), part('text', '', equations)];
  const ids = { conversationId: 1, itemId: 1, status: 0, questionType: 0 };
  const entry = { role: 'assistant' as const, list, model: '', searchResultList: [], outline: '', ...ids };
  const { container } = render(<AnswerPartList entry={entry} />);
  const numbers = () => [...container.querySelectorAll('.eqn-num')].map((number) => number.getAttribute('style'));
  // The page adds 1 to each.
  await vi.waitFor(() => expect(numbers()).toEqual([0, 1, 2, 3].map((count) => `counter-reset: katexEqnNo ${count}`)));
});
