/*
 * Renders the message list into a DOM without layout and judges it by visible text, roles and
 * recorded scrolls. Each test mounts the list once with its contexts and then passes new props to
 * the same tree, so component state such as drawn blocks or a timeline the user opened survives
 * from step to step. The two recording arrays live as long as the module and no hook empties them,
 * so a test clears them just before the step it measures or compares only their tail.
 */
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import type { ComponentProps } from 'react';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { createStore } from 'zustand';
import { artifactStore } from '../../session/model/artifacts/artifact-store.ts';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { HaldenContext, type HaldenValue } from '../../shell/state/halden-context.ts';
import { stubResizeObserver } from '../../shell/testing/resize-observer.ts';
import { MessageSearchContext } from '../markdown/message-search-context.ts';
import { isScrollingIntoView } from '../model/scroll-into-view.ts';
import { artifact, message, type PartDraft, reasoning, SESSION_ID, tool } from '../testing/sample-messages.ts';
import { MessageList } from './message-list.tsx';

/**
 * Vitest moves the mock below above the imports, so the array it writes to is hoisted as well.
 */
const markdownRenders = vi.hoisted((): string[] => []);
vi.mock('../markdown/markdown-view.tsx', () => ({
  MarkdownView({ source, streaming }: { source: string; streaming?: boolean }) {
    markdownRenders.push(source);
    // React writes a boolean data attribute as the text "true" or "false" and leaves it out when
    // undefined, so tests compare strings.
    return <p data-streaming={streaming}>{source}</p>;
  },
}));

/**
 * Ids in the order of the scrolls. An element without a message id is recorded as undefined.
 */
const scrolledTo: (string | undefined)[] = [];

// What needs layout is tested in the real window. Here the page is never idle and nothing is in view, so earlier blocks
// wait.
beforeEach(() => {
  // Comes first because the next line reads the global ResizeObserver.
  stubResizeObserver();
  vi.stubGlobal('IntersectionObserver', ResizeObserver);
  // The callback is dropped, so the first drawn block never moves towards the start unless a test
  // installs its own version.
  vi.stubGlobal('requestIdleCallback', () => 0);
  vi.stubGlobal('cancelIdleCallback', () => {});
  // The list builds its selectors with CSS.escape. Ids such as "u3" need no escaping, so plain
  // conversion is enough.
  vi.stubGlobal('CSS', { escape: String });
  HTMLElement.prototype.scrollIntoView = function () {
    scrolledTo.push(this.dataset.messageId);
  };
});
// Screen queries search the whole document, so a tree left from the previous test would give
// double matches.
afterEach(cleanup);

type Props = Partial<ComponentProps<typeof MessageList>> & { query?: string };

function show(initial: Props, workspaceType = 'local') {
  const workspaces = [{ id: 'ws', path: '/project', workspaceType }];
  // The list reads no other field.
  const store = createStore(() => ({ selectedSessionId: SESSION_ID, selectedWsId: 'ws', workspaces }) as HaldenValue);
  // The props are spread last and override the defaults, which describe an empty list at rest.
  const view = ({ query = '', ...props }: Props) => (
    <HaldenContext value={store}>
      <MessageSearchContext value={{ query, activeOffset: -1 }}>
        <MessageList messages={[]} busy={false} status={{ type: 'idle' }} onFileClick={() => {}} {...props} />
      </MessageSearchContext>
    </HaldenContext>
  );
  const { rerender, container } = render(view(initial));
  // Nothing carries over from the previous call: a prop that is left out returns to its default,
  // so an update without busy also ends the run.
  return { container, update: (props: Props) => rerender(view(props)) };
}

/**
 * A count of 2 gives u0, a0, u1, a1, oldest first.
 */
const exchanges = (count: number) =>
  Array.from({ length: count }, (_, n) => [
    message('user', `u${n}`, [`Prompt ${n}`]),
    message('assistant', `a${n}`, [reasoning('why'), `Answer ${n}`]),
  ]).flat();

const timing = (active: boolean, ...messageIds: string[]) => ({ active, durationMs: 5000, messageIds });

test('a timeline is open while its run is active and folds afterwards, unless the user has chosen', () => {
  const prompt = message('user', 'u', ['Go']);
  const working = [prompt, message('assistant', 'a', [tool('bash')])];
  const answered = [...working, message('assistant', 'b', ['Done'])];
  const { update } = show({ messages: working, busy: true, runTiming: timing(true, 'a') });
  expect(screen.getByRole('status').textContent).toBe('执行命令');
  screen.getByRole('listitem');
  expect(screen.queryByRole('button', { name: /思考/ })).toBeNull();

  update({ messages: answered, busy: true, runTiming: timing(true, 'a', 'b') });
  screen.getByRole('button', { name: '正在思考 5秒', expanded: true });
  update({ messages: answered, runTiming: timing(false, 'a', 'b') });
  expect(screen.queryByRole('listitem')).toBeNull();

  // This click is the user's choice. The timeline must still be open after the run has become
  // active and ended once more.
  fireEvent.click(screen.getByRole('button', { name: '思考 5秒' }));
  update({ messages: answered, busy: true, runTiming: timing(true, 'a', 'b') });
  update({ messages: answered, runTiming: timing(false, 'a', 'b') });
  screen.getByText('已完成思考');
});

test('an ended turn shows the duration that a reload will give it', () => {
  // The message times span 201 seconds, which is 3 minutes 21, while the run timing says 5. The
  // message times must win, since they are all that the second update has left.
  const time = { created: 2e12, updated: 2e12 + 201_000 };
  const messages = [message('user', 'u', ['Go']), message('assistant', 'a', [tool('bash'), 'Done'], { time })];
  const { update } = show({ messages, runTiming: timing(false, 'a') });
  screen.getByRole('button', { name: /思考 +3分 21秒/ });
  update({ messages });
  screen.getByRole('button', { name: /思考 +3分 21秒/ });
});

test('a text is complete as soon as the agent goes on with a tool', () => {
  const isGrowing = () => screen.getByText('Reading _root.js').dataset.streaming;
  const runTiming = timing(true, 'a');
  const { update } = show({ messages: [message('assistant', 'a', ['Reading _root.js'])], busy: true, runTiming });
  expect(isGrowing()).toBe('true');
  update({ messages: [message('assistant', 'a', ['Reading _root.js', tool('read')])], busy: true, runTiming });
  expect(isGrowing()).toBe('false');
});

test('changes that were loaded in the middle of a run neither hide its status nor stay as a second card', () => {
  const changes = (...paths: string[]): PartDraft => ({
    type: 'session-diff',
    synthetic: true,
    receivedAt: 0,
    diffs: paths.map((path) => ({
      path,
      before: '',
      after: 'x',
      additions: 1,
      deletions: 0,
      deleted: false,
      truncated: false,
    })),
  });
  // The second message repeats the path "one" and adds "two". The total must be 2 files on one
  // card, and getByText would throw if the first card were still there.
  const first = message('assistant', 'a', ['Working', changes('one')]);
  const { update } = show({ messages: [first], busy: true });
  expect(screen.getByRole('status').textContent).toBe('回复中');

  update({ messages: [first, message('assistant', 'b', ['Done', changes('one', 'two')])] });
  expect(screen.getByText(/本回合改动/).textContent).toBe('本回合改动 2 个文件');
});

test('a run without output yet does not take over the finished turn before its prompt', () => {
  const time = { created: 2e12, updated: 2e12 + 7000 };
  const messages = [message('assistant', 'a', [reasoning('why'), 'Done'], { time })];
  const { update } = show({ messages, runTiming: { active: false, durationMs: 0, messageIds: [] } });
  screen.getByRole('button', { name: '思考 7秒' });
  // The new run is active but names no messages yet, so the finished turn keeps its own 7 seconds
  // and stays folded.
  update({ messages: [...messages, message('user', 'u', ['More'])], busy: true, runTiming: timing(true) });
  screen.getByRole('button', { name: '思考 7秒', expanded: false });
});

test('a token renders only the answer that grows, even when the parent makes new handlers', async () => {
  // Here idle work does run, so all earlier blocks get drawn and could render again by mistake.
  vi.stubGlobal('requestIdleCallback', (draw: () => void) => setTimeout(() => act(draw)));
  const earlier = exchanges(40);
  const streaming = (...texts: string[]): Props => ({
    messages: [...earlier, message('user', 'u', ['Go']), message('assistant', 'a', ['Step', tool('read'), ...texts])],
    busy: true,
    streamingMessageId: 'a',
    runTiming: timing(true, 'a'),
    // A new function on each call. The list wraps handlers in stable ones, otherwise the shared
    // props would change and every row would render.
    onDelete: () => {},
  });
  const { update } = show(streaming('One'));
  // Blocks are drawn from the end backwards, so the oldest answer is the last to appear.
  await vi.waitFor(() => expect(markdownRenders).toContain('Answer 0'));
  markdownRenders.length = 0;
  update(streaming('One two'));
  expect(markdownRenders).toEqual(['One two']);
});

test('an opened session draws its last turns first, and others at once for a jump to one of them', () => {
  show({ messages: exchanges(40) });
  screen.getByText('Answer 39');
  expect(screen.queryByText('Prompt 3')).toBeNull();
  scrolledTo.length = 0;
  // The prompt's block is still waiting, so the list must draw it synchronously before it can find
  // the element. Only that block is added, which is why prompt 20 stays absent below.
  act(() => dispatchWindowEvent('message-list:scroll-to', 'u3'));
  act(() => dispatchWindowEvent('message-list:scroll-to', 'unknown'));
  expect(scrolledTo).toEqual(['u3']);
  expect(screen.queryByText('Prompt 20')).toBeNull();
});

test('a run that goes on after another try leaves the reader where they are', async () => {
  const messages = [...exchanges(3), message('user', 'u', ['Go'])];
  const { container, update } = show({ messages });
  update({ messages, busy: true });
  // The list jumps to the prompt once when it is sent and again in a frame after its run starts.
  // Older entries are still in the array, so only the last two count.
  await vi.waitFor(() => expect(scrolledTo.slice(-2)).toEqual(['u', 'u']));
  const list = container.querySelector('[data-message-list]') as Element;
  await vi.waitFor(() => expect(isScrollingIntoView(list)).toBe(false));
  const answering = [...messages, message('assistant', 'a', ['Working'])];
  update({ messages: answering, status: { type: 'retry', attempt: 1, message: '503', next: 0 } });
  scrolledTo.length = 0;
  update({ messages: answering, busy: true });
  // A jump would be scheduled for the next frame, so the test lets that frame pass before it
  // looks.
  await new Promise(requestAnimationFrame);
  expect(scrolledTo.filter(Boolean)).toEqual([]);
});

test('a turn is deleted whole after a confirmation, and forked at its last message', () => {
  const [onDelete, onForkMessage] = [vi.fn(), vi.fn()];
  // The footer adds up both messages: 750 twice is 1.5k, 10 twice is 20, and 0.002 twice is
  // 0.0040.
  const tokens = { input: 750, output: 10, reasoning: 0, cache: { read: 0, write: 0 } };
  const info = { tokens, cost: 0.002, providerID: 'plexa', modelID: 'tarn' };
  const messages = [message('assistant', 'a', [tool('read')], info), message('assistant', 'b', ['Done'], info)];
  const { update } = show({ messages, onDelete, onForkMessage });
  screen.getByText('plexa / tarn');
  screen.getByText('↑1.5k ↓20 · $0.0040');

  fireEvent.click(screen.getByRole('button', { name: '从此消息创建分支' }));
  let running = true;
  update({ messages, onDelete, onForkMessage, mayDelete: () => !running });
  fireEvent.click(screen.getByRole('button', { name: '删除分组（共 2 条）' }));
  expect(screen.queryByRole('dialog')).toBeNull();

  // No update is needed, as mayDelete is asked at the moment of the click.
  running = false;
  fireEvent.click(screen.getByRole('button', { name: '删除分组（共 2 条）' }));
  expect(onDelete).not.toHaveBeenCalled();
  fireEvent.click(within(screen.getByRole('dialog')).getByRole('button', { name: '删除' }));
  expect([onForkMessage.mock.calls, onDelete.mock.calls]).toEqual([[['b']], [['a'], ['b']]]);
});

test.each([
  ['local', true],
  ['remote', false],
])('each turn shows its own artifacts; "open with" in a %s workspace: %s', (workspaceType, opens) => {
  // The artifact store outlives the component and the other tests use the same session. This runs
  // even when an assertion fails.
  onTestFinished(() => artifactStore.clear(SESSION_ID));
  const changed = { source: 'file-change-fallback', delivery: false, messageID: 'a0' } as const;
  artifactStore.upsert(SESSION_ID, [artifact('x.ts', changed), artifact('y.ts', changed)], 1);
  const { container } = show({ messages: exchanges(2) }, workspaceType);
  const site = artifact('out/index.html', { kind: 'website', messageID: 'a1' });
  // Added after mounting, so the list must react to the store. The artifact without a message id
  // is expected at the last turn.
  act(() => artifactStore.upsert(SESSION_ID, [site, artifact('loose.md')], 2));

  const textOf = (id: string) => container.querySelector(`[data-message-artifacts="${id}"]`)?.textContent;
  expect([textOf('a0'), textOf('a1')]).toEqual(['查看全部产物（2）', `index网站${opens ? '打开方式' : ''}`]);
  expect(screen.getByText('loose.md').closest('article')?.dataset.messageId).toBe('a1');
});

test('without messages the list shows the welcome, except during a retry', () => {
  const { container, update } = show({});
  screen.getByText('Velmor，你的工作搭子');
  update({ status: { type: 'retry', attempt: 2, message: '503', next: 0 } });
  expect(container.textContent).toBe('正在重试2/5');
});
