/*
 * Renders `AnswerPartList` with hand-made entries and checks the resulting DOM: equation numbers
 * must run on across the parts of one answer, and an error text at its end must follow the
 * interface language. Both tests poll for the result, so it may appear after the first render.
 */
import { render } from '@testing-library/react';
import type { ChatPart } from '@velmor/shared/actions/cloud-chat';
import { expect, onTestFinished, test, vi } from 'vitest';
import { i18n } from '../../shell/base/translation.ts';
import { AnswerPartList } from './chat-entry-view.tsx';

const part = (type: ChatPart['type'], name: string, content = '') => ({
  type,
  name,
  params: {},
  content,
  partial: false,
});
/**
 * Status 0 keeps the action bar away, so the container holds the parts alone.
 */
const ids = { conversationId: 1, itemId: 1, status: 0, questionType: 0 };
const answerOf = (list: ChatPart[]) => ({
  ...{ role: 'assistant' as const, list, model: '', searchResultList: [], outline: '' },
  ...ids,
});

test('the equations of an answer are numbered on after a tool call', async () => {
  // Two blocks of two rows give four numbers. The second block must go on with 2 and 3 instead of
  // starting at 0 again.
  const equations = '$$\n\\begin{align}a&=b\\\\c&=d\\end{align}\n$$';
  const list = [part('text', '', equations), part('tool_use', 'browser_action'), part('text', '', equations)];
  const { container } = render(<AnswerPartList entry={answerOf(list)} />);
  const numbers = () => [...container.querySelectorAll('.eqn-num')].map((number) => number.getAttribute('style'));
  // The page adds 1 to each.
  await vi.waitFor(() => expect(numbers()).toEqual([0, 1, 2, 3].map((count) => `counter-reset: katexEqnNo ${count}`)));
});

test('the English interface says in English why an answer has broken off', async () => {
  await i18n.changeLanguage('en');
  onTestFinished(async () => void (await i18n.changeLanguage('zh')));
  const entry = answerOf([part('text', '', 'Half of\n\nAI 服务异常，请稍后重试~')]);
  const { container } = render(<AnswerPartList entry={entry} />);
  await vi.waitFor(() => expect(container.textContent).toMatch(/^Half of\s*The AI service has a problem/));
});
