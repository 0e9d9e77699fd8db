/*
 * Checks how the agent's permission requests and questions are worded, answered and given the
 * keyboard. The first group reads the plain data that `describePermission` returns, then renders
 * the permission card to count the replies of a double click. The second renders the question bar
 * through `ask`, which fills in defaults and returns mocked replies, and drives it with clicks and
 * keys. The last cases mount the whole `RequestDock` under fake timers to see where the focus
 * ends. Tests that store unsent texts clear `localStorage` themselves, since removing the rendered
 * nodes does not.
 */
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import type { PendingQuestion } from '@velmor/shared/actions/activity';
import type { Question } from '@velmor/shared/agent-server/question';
import type { ReactNode } from 'react';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { i18n } from '../../shell/base/translation.ts';
import { claimUnsentTexts } from '../../shell/host/unsent-texts.ts';
import { useEscape } from '../../shell/kit/escape.ts';
import { installTestHost } from '../../shell/testing/test-host.ts';
import { endKeyNotice } from './notice-time.ts';
import { PermissionModal } from './permission-prompt.tsx';
import { describePermission } from './permission-types.ts';
import { FloatingQuestionBar } from './question-bar.tsx';
import { RequestDock } from './request-dock.tsx';
import { takeUnansweredTexts } from './use-question-form.ts';

// Without this, `screen` would also find the cards of earlier tests, and `getByRole` throws when
// more than one element matches.
afterEach(cleanup);

/**
 * Searches again at each call, as a step may have replaced the button. A string has to match the
 * whole accessible name, so `A` finds only that option, while a pattern such as `/Which/` may
 * match a part.
 */
const button = (name: string | RegExp) => screen.getByRole<HTMLButtonElement>('button', { name });

/**
 * Stands before the bar in the page, so its effects run first and its Escape handler is the older
 * one.
 */
function Layer() {
  useEscape(true, () => {});
  return null;
}

/**
 * Can hold the focus without being a text field or a button, so only its place in a side panel can
 * tell that the arrows, Enter and Escape are not for the question.
 */
function Board() {
  return (
    <section data-side-panel>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: so does the canvas. */}
      <div tabIndex={0} data-testid="focus" />
    </section>
  );
}

describe('a permission request', () => {
  const FALLBACK = 'Agent 正在请求执行一项需要授权的操作';

  // A description in the request wins over the built-in question, but its title does not replace
  // the label. `constructor` is a name that every plain object inherits, so a careless lookup in a
  // table of known permissions would find a function there.
  test.each([
    [{ metadata: { permission: 'bash' } }, '终端', '是否允许执行以下命令？'],
    [{ metadata: { permission: 'bash' }, title: 'Title', description: 'Why' }, '终端', 'Why'],
    [{ metadata: { permission: 'setup_office' } }, '安装办公应用', expect.stringContaining('管理员权限')],
    [{ metadata: { permission: 'constructor' } }, 'constructor', `${FALLBACK} (constructor)`],
    [{}, '权限请求', FALLBACK],
  ])('%j is labelled %s', (request, label, question) => {
    expect(describePermission(request, i18n.t)).toMatchObject({ label, question });
  });

  // Most rows offer several candidates, to fix which one wins: a command before a path, a nested
  // path before the patterns, a nested command before the directory. From `['/a', '*', 3, '/b']`
  // the star and the number are dropped and the rest is joined by a line break.
  test.each([
    [{ path: '/a', command: 'ls' }, 'ls'],
    // Without the marks, the card would show "ls data # 2026; rm -r data;".
    [{ command: 'ls \u202e\u2066; rm -r data;\u2069' }, 'ls \\u202e\\u2066; rm -r data;\\u2069'],
    [{ command: 7, path: '', url: 'https://a.test' }, 'https://a.test'],
    [{ patterns: ['/p'], metadata: { path: '/nested' } }, '/nested'],
    [{ permission: 'grep', patterns: ['TODO'], metadata: { path: '/p', pattern: 'TODO' } }, '/p\nTODO'],
    [{ parentDir: '/top', metadata: { command: 'ls' } }, '/top'],
    [{ directory: '/workspace', metadata: { command: 'rm -r .' } }, 'rm -r .'],
    [{ patterns: ['/a', '*', 3, '/b'] }, '/a\n/b'],
    [{ patterns: ['*'], always: ['/always'], metadata: { paths: ['/nested'] } }, '/nested'],
    [{ patterns: ['*'], always: ['*'] }, undefined],
    [{ directory: '/workspace', permission: 'list', patterns: ['*'] }, '/workspace'],
    [{ directory: '/workspace', permission: 'mail_send', patterns: ['*'] }, undefined],
  ])('%j has the detail %j', (metadata, detail) => {
    expect(describePermission({ metadata }, i18n.t).detail).toBe(detail);
  });

  // The reach follows from the pattern, not from the path alone. `/p` for the file `/p/a` is told
  // as the whole project, but a pattern equal to the file as that file only. A `checkoutPattern`
  // widens the words to all tasks.
  test.each([
    [{ permission: 'bash', patterns: ['ls'], metadata: { command: 'ls' } }, '此命令'],
    [{ permission: 'bash', patterns: ['cd * && ls'], checkoutPattern: 'ls' }, '所有任务中的相同操作'],
    [{ permission: 'edit', patterns: ['/p'], metadata: { path: '/p/a' } }, '此项目的所有文件'],
    [
      { permission: 'write', patterns: ['/w'], checkoutPattern: '/p', metadata: { path: '/w/a/b' } },
      '所有任务中的文件',
    ],
    [{ permission: 'write', patterns: ['/p/.git/a'], metadata: { path: '/p/.git/a' } }, '仅此文件'],
    [{ permission: 'external_directory', patterns: ['/p/'], metadata: { path: '/p' } }, '此目录及其中的所有内容'],
    [{ permission: 'external_directory', patterns: ['/p/a'], metadata: { path: '/p/a' } }, '此路径'],
    [{ permission: 'file_delete', patterns: ['/p/a'], metadata: { path: '/p/a' } }, '删除此文件'],
    [{ permission: 'velmor-browser_open', patterns: ['*'], metadata: { url: 'https://a.test' } }, '所有调用'],
    [{ permission: 'skill', patterns: ['report'] }, '相同的请求'],
  ])('%j says that "always" covers %s', (metadata, covered) => {
    expect(describePermission({ metadata }, i18n.t).always).toContain(covered);
  });

  test('takes one answer at a time, and another after a failure', async () => {
    installTestHost();
    // Holds the reject function of the latest reply, so that the test decides when an answer
    // fails. Until then the reply stays pending, and the second click of the pair falls into that
    // time.
    let fail = (_error: Error) => {};
    const onReply = vi.fn(() => new Promise<void>((_resolve, reject) => (fail = reject)));
    render(<PermissionModal open metadata={{ id: 'per_1', permission: 'bash' }} onReply={onReply} />);

    await userEvent.dblClick(button('允许一次'));
    // Waits inside `act` until React has handled the failure. Otherwise the next click could still
    // meet a card that is busy with the first answer.
    await act(async () => fail(new Error('Offline')));
    await userEvent.click(button('拒绝'));
    expect(onReply.mock.calls).toEqual([['once'], ['reject']]);
  });

  test('that follows another at once is not allowed by the same double click', async () => {
    installTestHost();
    // `card`, `onReply` and `rerender` refer to each other. This works because each is read only
    // when called, after all three have been assigned.
    const card = (id: string) => <PermissionModal open metadata={{ id, permission: 'bash' }} onReply={onReply} />;
    // Puts the second request in place during the first click, so that the second click meets a
    // card with the same button.
    const onReply = vi.fn(async () => rerender(card('per_2')));
    const { rerender } = render(card('per_1'));
    await userEvent.dblClick(button('允许一次'));
    expect(onReply).toHaveBeenCalledOnce();
  });
});

describe('a question', () => {
  const options = [{ label: 'A' }, { label: 'B' }];
  // The element that counts as lying on top at any point. A test assigns another one to cover the
  // bar.
  let topmost: () => Element | null;

  beforeEach(() => {
    // The notice is started without naming a card, so one from an earlier test could outlast it
    // and swallow the first Enter or Escape here.
    endKeyNotice();
    // jsdom has no layout.
    topmost = () => screen.getByRole('region');
    // Reads the variable at each call, so that a later assignment to `topmost` takes effect.
    document.elementFromPoint = () => topmost();
    Element.prototype.scrollIntoView = () => {};
  });

  // Renders the bar with sub-questions that ask "Which?" with the options A and B, unless a test
  // overrides them. The ids are fixed, so a second `ask` after `leave` brings the same question of
  // the same session back.
  function ask(questions: Partial<Question>[], { beside = null as ReactNode, active = true } = {}) {
    const answers = { onReply: vi.fn(async (_answers: string[][]) => {}), onClose: vi.fn(async () => {}) };
    // Builds new question objects at each call. `arriveAgain` thus passes equal content with
    // another identity, which must not reset the answers.
    const page = () => (
      <>
        {beside}
        <FloatingQuestionBar
          question={{ id: 'que_1', questions: questions.map((each) => ({ question: 'Which?', options, ...each })) }}
          active={active}
          sessionId="ses_1"
          {...answers}
        />
      </>
    );
    const { rerender, unmount } = render(page());
    return { ...answers, arriveAgain: () => rerender(page()), leave: unmount };
  }

  test('collects one answer for each sub-question, and keeps them through a second arrival and a failure', async () => {
    // The first sub-question takes one option and steps on by itself, the second takes several and
    // waits for a button, and the third also has a text field.
    const { onReply, arriveAgain } = ask([{ custom: false }, { custom: false, multiple: true }, {}]);
    // A second pick before the step must not skip a sub-question.
    act(() => button('A').click());
    act(() => button('B').click());
    await screen.findByText('问题 2/3');

    // Found by its text, because an arrow carries the same words as its title.
    const next = screen.getByText<HTMLButtonElement>('下一题');
    expect(next.disabled).toBe(true);
    await userEvent.click(button('B'));
    await userEvent.click(button('A'));
    await userEvent.click(next);

    // Spaces alone are no answer.
    await userEvent.type(screen.getByRole('textbox'), '  ');
    expect(button('提交').disabled).toBe(true);
    await userEvent.type(screen.getByRole('textbox'), 'own ');
    await userEvent.click(button('A'));
    arriveAgain();
    onReply.mockRejectedValueOnce(new Error('Offline'));
    await userEvent.click(button('提交'));
    expect(screen.getByRole('alert').textContent).toBe('操作失败，请重试：Offline');

    await userEvent.type(screen.getByRole('textbox'), '{Enter}');
    // The second sub-question keeps the order of the picks, B before A. In the third, the field
    // holds `  own `, which is trimmed, and the option comes first although it was picked later.
    const sent = [[['B'], ['B', 'A'], ['A', 'own']]];
    expect(onReply.mock.calls).toEqual([sent, sent]);
  });

  test('sends what was entered for a sub-question that was left with an arrow, and shows it there again', async () => {
    const { onReply } = ask([{}, {}]);
    await userEvent.click(button('B'));
    await userEvent.type(screen.getByRole('textbox'), 'by month');
    await userEvent.click(screen.getByTitle('下一题'));
    // Both sub-questions have the same labels, so a pick kept by label alone would show up here.
    expect(button('B').getAttribute('aria-pressed')).toBe('false');
    await userEvent.click(button('A'));

    await userEvent.click(screen.getByTitle('上一题'));
    expect(button('B').getAttribute('aria-pressed')).toBe('true');
    expect(screen.getByRole<HTMLTextAreaElement>('textbox').value).toBe('by month');
    await userEvent.click(screen.getByTitle('下一题'));
    await userEvent.click(button('提交'));
    expect(onReply.mock.calls).toEqual([[[['B', 'by month'], ['A']]]]);
  });

  test('keeps what was entered while another session is shown, until it is answered', async () => {
    claimUnsentTexts('user');
    const questions = [{ custom: false, multiple: true }, {}];
    const { leave } = ask(questions);
    await userEvent.click(button('B'));
    await userEvent.click(screen.getByText('下一题'));
    await userEvent.type(screen.getByRole('textbox'), 'by month');
    leave();

    // The submit button is there at once, so the bar has come back at the last sub-question with
    // the earlier pick intact.
    const { onReply, leave: leaveAnswered } = ask(questions);
    await userEvent.click(button('提交'));
    expect(onReply.mock.calls).toEqual([[[['B'], ['by month']]]]);
    leaveAnswered();
    expect(takeUnansweredTexts('ses_1')).toBe('');
    ask(questions);
    expect(button('B').getAttribute('aria-pressed')).toBe('false');

    await userEvent.click(button('B'));
    await userEvent.click(screen.getByText('下一题'));
    await userEvent.type(screen.getByRole('textbox'), 'by week');
    // Another session gets nothing, and taking a text removes it, so the second call for `ses_1`
    // finds none. The picked option B is not part of the text.
    expect(['ses_2', 'ses_1', 'ses_1'].map(takeUnansweredTexts)).toEqual(['', 'by week', '']);
    localStorage.clear();
  });

  test('leaves what was written to the composer when it is rejected', async () => {
    claimUnsentTexts('user');
    const { onClose, leave } = ask([{}]);
    await userEvent.type(screen.getByRole('textbox'), 'by month{Escape}');
    await waitFor(() => expect(onClose).toHaveBeenCalledOnce());
    leave();
    expect(takeUnansweredTexts('ses_1')).toBe('by month');
    localStorage.clear();
  });

  test('is answered with arrows and Enter, and rejected with Escape, but not while collapsed', async () => {
    const { onReply, onClose } = ask([{ custom: false }]);
    await userEvent.click(button('收起'));
    await userEvent.keyboard('{ArrowDown}{Enter}{Escape}');
    expect(onClose).not.toHaveBeenCalled();

    await userEvent.click(button(/Which/));
    // Still held since it sent the prompt or the last answer.
    fireEvent.keyDown(document.body, { key: 'Enter', repeat: true });
    expect(screen.queryByRole('button', { pressed: true })).toBeNull();
    // ArrowUp goes round from the first option to the last, so Enter sends B.
    await userEvent.keyboard('{ArrowUp}{Enter}');
    await waitFor(() => expect(onReply.mock.calls).toEqual([[[['B']]]]));
    // The mocked reply leaves the bar mounted, so Escape still reaches it.
    await userEvent.keyboard('{Escape}');
    expect(onClose).toHaveBeenCalledOnce();
  });

  test('takes the keyboard after a text answer to the one before it, but not the second half of a double Enter', async () => {
    const { onReply, onClose } = ask([{}, { custom: false }]);
    // The first Enter sends the text and brings up the next sub-question. The second Enter and
    // Escape come too soon after it and must do nothing.
    await userEvent.type(screen.getByRole('textbox'), 'by month{Enter}{Enter}{Escape}');
    expect(document.activeElement).toBe(screen.getByRole('region'));
    expect(screen.queryByRole('button', { pressed: true })).toBeNull();
    expect(onClose).not.toHaveBeenCalled();

    // As after the Tab key. The arrow is for the options, and so is the Enter key after it.
    button('收起').focus();
    await userEvent.keyboard('{ArrowDown}{Enter}');
    await waitFor(() => expect(onReply.mock.calls).toEqual([[[['by month'], ['B']]]]));
  });

  test.each([
    ['that no field has taken, and answers again after an arrow', false, ['B']],
    ['in the field of the question, and sends that', true, ['Wait']],
  ])('picks no option with the Enter key after a text %s', async (_name, custom, answer) => {
    const { onReply } = ask([{ custom }]);
    // No field is clicked first. With a field in the question the letters land there and Enter
    // sends them. Without one, the Enter key that ends the text must not pick an option.
    await userEvent.keyboard('Wait{Enter}');
    expect(screen.queryByRole('button', { pressed: true })).toBeNull();
    if (!custom) await userEvent.keyboard('{ArrowDown}{Enter}');
    await waitFor(() => expect(onReply.mock.calls).toEqual([[[answer]]]));
  });

  test.each<[string, string, Parameters<typeof ask>[1], boolean?]>([
    ['an editable field', '{Enter}', { beside: <div contentEditable data-testid="focus" /> }],
    ['a button elsewhere', '{Enter}', { beside: <button type="button" data-testid="focus" /> }],
    ['a board', '{ArrowDown}{Enter}{Escape}', { beside: <Board /> }],
    ['a handler', '{Escape}', { beside: <input data-testid="focus" onKeyDown={(event) => event.preventDefault()} /> }],
    ['a layer that was open before', '{Escape}', { beside: <Layer /> }],
    ['the page while the bar is hidden', '{Enter}{Escape}', { active: false }],
    ['a dialog whose mask covers the bar', '{Enter}{Escape}', {}, true],
  ])('leaves the keys to %s', async (_name, keys, options, covered) => {
    const { onClose } = ask([{}], options);
    if (covered) topmost = () => document.body;
    // Only some rows render an element to focus. In the others the focus stays where it was.
    screen.queryByTestId('focus')?.focus();
    await userEvent.keyboard(keys);
    expect(onClose).not.toHaveBeenCalled();
    expect(screen.queryByRole('button', { pressed: true })).toBeNull();
  });
});

// The picture has no text content, so only the `data-draft` mark tells the dock that something has
// been written.
test.each([
  ['leaves the focus to a user who begins to write as it appears', 'next', 'editor'],
  ['leaves the focus to a user who has added only a picture', '<img>', 'editor'],
  ['takes the focus from an empty composer once the user has had time to notice it', '', 'request'],
])('a request %s', async (_name, draft, focused) => {
  // Has to come before the render, or the dock would set its timer on the real clock.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const replies = { replyPermission: vi.fn(), replyQuestion: vi.fn(), rejectQuestion: vi.fn() };
  const dock = (question: PendingQuestion | null) => (
    <RequestDock permission={null} question={question} replies={replies} visible onFocusComposer={() => {}}>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: so does the editor. */}
      <div tabIndex={0} data-testid="editor" />
    </RequestDock>
  );
  // Starts without a request, so the dock neither moves the focus nor starts a notice until the
  // question arrives.
  const { rerender } = render(dock(null));
  const editor = screen.getByTestId('editor');
  // The test's document does not know editable elements.
  Object.defineProperty(editor, 'isContentEditable', { value: true });
  editor.focus();

  const options = [{ label: 'Delete it' }, { label: 'Keep it' }];
  rerender(dock({ id: 'q', sessionID: 's', questions: [{ question: 'Which?', options, custom: false }] }));
  // The dock has only set its timer so far, because the focus is in a text field.
  expect(document.activeElement).toBe(editor);
  editor.innerHTML = draft;
  // `hasDraft` is not passed, so this does not run the dock's effect again. The timer set earlier
  // reads the draft when it fires.
  editor.toggleAttribute('data-draft', draft !== '');
  await act(() => vi.advanceTimersByTime(2000));
  // The card itself has the focus, not one of its options, so a key meant for the composer picks
  // nothing.
  expect(document.activeElement).toBe(focused === 'editor' ? editor : screen.getByRole('region'));
});
