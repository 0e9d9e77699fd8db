/*
 * Exercises the composer through its editor field, with a test host and a small store around it.
 * `showComposer` installs the host, makes fresh drafts, mounts the composer and returns helpers
 * that edit the text box or move the selection. Moving between a session and a new task changes
 * the composer's key and mounts another one, so text that survives the move has come through the
 * shared `drafts`. Promises that settle late or not at all hold a send, a search or an attachment
 * midway, so the states in between can be checked. The last test mounts the prompt queue alone.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { createStore } from 'zustand';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { claimUnsentTexts, writeUnsentText } from '../../shell/host/unsent-texts.ts';
import { KitProvider } from '../../shell/kit/kit-provider.tsx';
import { HaldenContext, type HaldenStore, useHalden } from '../../shell/state/halden-context.ts';
import { installTestHost, lateAnswer, success } from '../../shell/testing/test-host.ts';
import { SidebarNavigation } from '../../work-area/sidebar/sidebar-navigation.ts';
import { AttachmentChips, createMentionChip } from '../editor/chips.ts';
import { Drafts } from '../editor/drafts.ts';
import { Composer, type ComposerProps } from './composer.tsx';
import { PromptQueueList } from './prompt-queue-list.tsx';

// jsdom has no layout.
vi.mock('./toolbar-fit.ts', () => ({ keepToolbarFitted() {} }));
// jsdom does not implement this method, so a call from a component would throw.
Element.prototype.scrollIntoView = () => {};
afterEach(cleanup);

/**
 * Replaced by each `showComposer`, so a test that reads it must do so after that call.
 */
let drafts = new Drafts();

type Sources = Pick<ComposerProps, 'searchFiles' | 'listMcps'>;

function SelectedComposer({ onSend, ...sources }: Sources & { onSend(): unknown }) {
  // A new task has no session id and gets the empty key. Changing workspaces within the new-task
  // view therefore keeps the same composer mounted.
  const key = useHalden(({ selectedSessionId }) => selectedSessionId ?? '');
  const props = { drafts, onSend, ...sources };
  return <Composer key={key} {...props} showWorkspaceSelector={false} />;
}

/** The composer of the selection, at first that of the session "ses". */
function showComposer(onSend = async () => {}, host = {}, sources: Sources = {}) {
  installTestHost(host);
  drafts = new Drafts();
  const values = createStore((set) => ({
    workspaces: [],
    selectedWsId: 'ws',
    selectedSessionId: 'ses',
    setSelectedWsId: (selectedWsId: string) => set({ selectedWsId }),
    setSelectedSessionId: (selectedSessionId: string | null) => set({ selectedSessionId }),
  }));
  // The cast hides that only the members above exist. A component that reads another one gets
  // undefined here.
  const store = values as HaldenStore;
  const navigation = new SidebarNavigation(store, async () => true);
  render(
    <KitProvider>
      <HaldenContext value={store}>
        <SelectedComposer onSend={onSend} {...sources} />
      </HaldenContext>
    </KitProvider>,
  );
  const field = () => screen.getByRole('textbox');
  return {
    text: () => field().textContent,
    // Changes only the DOM: no caret is set and no input event is fired. Tests that need the
    // search after "@" must use `type`.
    add: (...content: (string | Node)[]) => field().append(...content),
    /** Adds a text as its last key does it. */
    type(words: string) {
      field().append(words);
      getSelection()?.selectAllChildren(field());
      getSelection()?.collapseToEnd();
      fireEvent.input(field());
    },
    send: () => fireEvent.keyDown(field(), { key: 'Enter' }),
    undo: () => fireEvent.keyDown(field(), { key: 'z', ctrlKey: true }),
    /** Moves all of the field through the clipboard, which has only the text. */
    cut() {
      // `fireEvent` runs the handlers before it returns, so the text they pass to `setData` is
      // already here for the return.
      let clipboard = '';
      const clipboardData = { setData: (_: string, text: string) => (clipboard = text), files: [] };
      getSelection()?.selectAllChildren(field());
      fireEvent.cut(field(), { clipboardData });
      return clipboard;
    },
    paste: (text: string) => fireEvent.paste(field(), { clipboardData: { getData: () => text, files: [] } }),
    chips: () => [...field().querySelectorAll<HTMLElement>('[data-mention-kind]')].map((chip) => chip.dataset),
    prefill: (text: string) => act(() => dispatchWindowEvent('composer:prefill', text)),
    openSession: () => act(() => store.getState().setSelectedSessionId('ses')),
    startNewTask: () => act(() => navigation.newTask('ws')),
    selectWorkspace: (id: string) => act(() => navigation.select(id)),
  };
}

const skill = () => createMentionChip('slash', 'weekly', 'weekly');

test('"new task" removes the skills from the text for a new task, and none from the draft of the open session', () => {
  const { text, add, openSession, startNewTask } = showComposer();
  // This skill belongs to the draft of "ses" and must outlast both new tasks. The skills added
  // further down belong to the text for a new task, where each new task removes them.
  add(skill());
  startNewTask();
  expect(text()).toBe('');
  add(skill());
  startNewTask();
  expect(text()).toBe('');
  add(skill());
  openSession();
  expect(text()).toContain('/weekly');
  startNewTask();
  expect(text()).toBe('');
});

test('a skill in the text for a new task is still there after a restart, and goes only with its workspace', () => {
  claimUnsentTexts('user');
  // Written before the composer is mounted, as if left by an earlier run. The skill is stored as
  // the data attributes of its chip.
  writeUnsentText('draft.new', { content: ['Write the report with ', { ...skill().dataset }] });
  onTestFinished(() => localStorage.clear());
  const { text, openSession, selectWorkspace } = showComposer();
  // The first workspace seen with the restored text must not count as a change, so the skill
  // stays. The later move from "other" to "ws" is one and removes it, while the plain words
  // remain.
  selectWorkspace('other');
  expect(text()).toBe('Write the report with /weekly');
  openSession();
  selectWorkspace('ws');
  expect(text()).toBe('Write the report with ');
});

test('the text for a new task is the same in every workspace, also after a session was open', () => {
  const { text, add, openSession, startNewTask, selectWorkspace } = showComposer();
  startNewTask();
  add('Sum up');
  selectWorkspace('other');
  expect(text()).toBe('Sum up');
  // The detour through the session mounts another composer, so the text has to come back from the
  // drafts, not from a field that stayed on the page.
  openSession();
  selectWorkspace('ws');
  expect(text()).toBe('Sum up');
});

type Shown = ReturnType<typeof showComposer>;

test.each([
  ['"New task"', ({ startNewTask }: Shown) => startNewTask()],
  ['Another workspace', ({ selectWorkspace }: Shown) => selectWorkspace('other')],
])('%s changes nothing in a prompt that is being sent, so that all of it goes once it is sent', async (_, leave) => {
  // Gets the real resolver once `onSend` is called. Resolving without a value counts as sent,
  // since only `false` means refused.
  let confirm = () => {};
  const composer = showComposer(() => new Promise((resolve) => (confirm = resolve)));
  composer.startNewTask();
  // The skill matters here: both ways of leaving would normally take it out of the text, which
  // must not happen to a prompt on its way.
  composer.add('Sum up ', skill());
  composer.send();
  leave(composer);
  confirm();
  await vi.waitFor(() => expect(composer.text()).toBe(''));
});

test('a draft comes back when the prompt that was sent again, or otherwise prepared, in its place has gone', async () => {
  claimUnsentTexts('user');
  const { text, add, send, undo, prefill, openSession, startNewTask } = showComposer();
  add('Draft with ', createMentionChip('file', '/a.md', 'a.md'));
  // Two prepared prompts in a row: the second replaces the first, but what returns after the send
  // is the user's own draft, not "Wrong one".
  prefill('Wrong one');
  prefill('Again');
  expect(text()).toBe('Again');
  send();
  await vi.waitFor(() => expect(text()).toMatch(/^Draft with .*a\.md/));

  prefill('Again');
  // Undo brings the draft back into the field, so the send takes the draft itself and nothing is
  // left to return. Without the undo, the draft would reappear as it did above.
  undo();
  send();
  await vi.waitFor(() => expect(text()).toBe(''));

  startNewTask();
  add('Later');
  prefill('Try the skill');
  openSession();
  startNewTask();
  prefill('Try the other skill');
  send();
  // For a new task the draft does not return right after the send. "Later" is expected only when
  // the view for a new task is opened again below.
  await vi.waitFor(() => expect(text()).toBe(''));
  openSession();
  expect(text()).toBe('');
  startNewTask();
  await vi.waitFor(() => expect(text()).toBe('Later'));
});

test('a prompt that is cut and pasted into another session keeps its files', () => {
  const { text, add, cut, paste, chips, openSession, startNewTask } = showComposer();
  const url = 'appfile:///copies/1.png';
  const picture = { name: 'chart.png', mime: 'image/png', filePath: '/copies/1.png', url, isTemp: true };
  add('See ', AttachmentChips(picture), ' and ', createMentionChip('file', '/w/a.md', 'a.md'));
  // The clipboard gets only names, without paths. The chips checked below must therefore be
  // rebuilt from what was remembered at the cut.
  const copied = cut();
  expect([copied, text()]).toEqual(['See @chart.png and @a.md', '']);
  startNewTask();
  paste(copied);
  expect(chips()).toMatchObject([{ mentionValue: '/copies/1.png' }, { mentionValue: '/w/a.md' }]);
  // The original chip was made with `isTemp: true`; the pasted one must not carry that mark.
  expect(chips()[0]?.mentionTemp, 'deletes the file with one of its chips').toBeUndefined();
  openSession();
  // A single name out of the cut text stays plain text and gets no chip, although it named a file
  // before.
  paste('@chart.png');
  expect([text(), chips()]).toEqual(['@chart.png', []]);
});

test('a prompt whose file is still being added is not sent, and the composer says so', () => {
  const onSend = vi.fn();
  const { add, send } = showComposer(onSend);
  // Copies the bridge that is in place and swaps one method for a promise that never settles, so
  // the pasted file stays in the state of being added.
  vi.stubGlobal('hostBridge', { ...hostBridge, getFilePath: () => new Promise(() => {}) });
  add('Sum up ');
  fireEvent.paste(screen.getByRole('textbox'), {
    clipboardData: { getData: () => '', files: [new File(['1'], 'a.md')] },
  });
  send();
  screen.getByText('正在添加文件，请稍候再发送');
  expect(onSend).not.toHaveBeenCalled();
});

// The columns are the typed text, the search result, the files named by chips afterwards, and the
// number of sends. When a file is found, Enter is spent on naming it and the prompt stays unsent.
test.each([
  ['names the file that is found', 'Fix @Half', ['/w/HalftonePass.ts'], ['/w/HalftonePass.ts'], 0],
  ['sends the prompt when no file is found', 'Ask @bob', [], [], 1],
])('Enter waits for the search after "@", and then %s', async (_, typed, found, named, sent) => {
  const [onSend, search] = [vi.fn(async () => {}), lateAnswer()];
  const { chips, type, send } = showComposer(onSend, {}, { searchFiles: search.handler as Sources['searchFiles'] });
  type(typed);
  // Pressed while the search is still open; neither outcome may happen before `give` supplies the
  // result.
  send();
  await screen.findByText('正在查找项目文件…');
  expect(onSend).not.toHaveBeenCalled();
  search.give(found);
  await vi.waitFor(() => {
    expect(screen.queryByText('正在查找项目文件…')).toBeNull();
    expect(chips().map(({ mentionValue }) => mentionValue)).toEqual(named);
    expect(onSend).toHaveBeenCalledTimes(sent);
  });
});

test('Enter sends an "@" inside a word at once, and any text when the search does not end', async () => {
  const onSend = vi.fn(async () => {});
  const { text, type, send } = showComposer(onSend, {}, { searchFiles: () => new Promise(() => {}) });
  type('Install pino@9');
  send();
  // The composer refuses a second prompt while one is being sent, so the next step has to wait for
  // the end of the first.
  await vi.waitFor(() => expect(drafts.isSending('ses')).toBe(false));
  expect(text()).toBe('');
  type('Ask @bob');
  send();
  // Moves the clock 11 seconds on instead of waiting. The count stays at one, from the pino
  // prompt, until Enter is pressed again; that press no longer waits for the search.
  const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 11_000);
  onTestFinished(() => void now.mockRestore());
  expect(onSend).toHaveBeenCalledOnce();
  send();
  expect(onSend).toHaveBeenCalledTimes(2);
});

test('the next prompt waits until the one before it is sent, and the composer says so', () => {
  // Never settles, so the session counts as sending for the rest of the test.
  const onSend = vi.fn(() => new Promise<void>(() => {}));
  const { add, send } = showComposer(onSend);
  add('Describe the photo');
  send();
  // The field is empty by now, so this press is ignored without a notice. Only the third one, with
  // new text in the field, gets the explanation.
  send();
  const notice = '上一条消息还在发送，请稍候再发送这一条';
  expect(screen.queryByText(notice), 'for a double press').toBeNull();
  add('Then crop it');
  send();
  screen.getByText(notice);
  expect(onSend).toHaveBeenCalledOnce();
});

test.each([
  ['accepted', null, null],
  ['accepted', 'archive', 'archive'],
  ['refused', null, 'ledger'],
  ['refused', 'archive', 'archive'],
])('after a prompt with the MCP server "ledger" was %s and meanwhile %s was picked, %s is', async (end, next, left) => {
  const answer = lateAnswer();
  const listMcps = async () => [{ name: 'ledger' }, { name: 'archive' }];
  // The late answer stands in for `onSend`: true means accepted, and false makes the composer
  // bring the prompt back.
  const { add, send } = showComposer(answer.handler as () => Promise<void>, {}, { listMcps });
  const picked = () => document.querySelector<HTMLElement>('[data-capability-kind="mcp"]')?.title ?? null;
  const pick = async (name: string) => {
    // The menu closes when the field takes the focus, which it does a moment after it is shown.
    await vi.waitFor(() => expect(document.activeElement).toBe(screen.getByRole('textbox')));
    fireEvent.click(screen.getByRole('button', { name: '添加内容或能力' }));
    fireEvent.click(await screen.findByText(name));
  };
  await pick('ledger');
  add('Sum up');
  send();
  // The chip goes at the moment of sending, before any answer, so that another server can be
  // picked meanwhile.
  expect(picked()).toBeNull();
  if (next) await pick(next);
  // A refusal restores "ledger" only if nothing was picked since; "archive" is kept over it.
  await act(async () => answer.give(end === 'accepted'));
  expect(picked()).toBe(left);
});

test('a new task shows the permission mode of its workspace before the host has answered again', async () => {
  // Holds one answer. The first request takes it and later ones stay pending, so the mode shown
  // after the new task must come from what is already known.
  const answers = [Promise.resolve(success({ permissionMode: 'allow' }))];
  const host = { 'halden:getPermissionMode': () => answers.pop() ?? new Promise(() => {}) };
  const { startNewTask } = showComposer(undefined, host);
  await screen.findByRole('button', { name: '完全访问' });
  startNewTask();
  screen.getByRole('button', { name: '完全访问' });
});

test('closing the queue deletes its prompts only after a question', async () => {
  const [onClear, onClearQuestion] = [vi.fn(), vi.fn()];
  const handlers = { onRemove() {}, onEdit() {}, onReorder() {}, onEditingChange() {}, onClear, onClearQuestion };
  const items = [{ id: 'q', text: 'Then the tests', editorParts: [], createdAt: 0 }];
  render(<PromptQueueList items={items} {...handlers} />, { wrapper: KitProvider });
  fireEvent.click(screen.getByRole('button', { name: '关闭队列面板' }));
  // Closing the panel only opens the question. `onClear` must wait for this second button.
  const confirm = await screen.findByRole('button', { name: '删除' });
  expect(onClear).not.toHaveBeenCalled();
  fireEvent.click(confirm);
  await vi.waitFor(() => expect(onClear).toHaveBeenCalledOnce());
  // The queue waits for the answer.
  expect(onClearQuestion.mock.calls).toEqual([[true], [false]]);
});
