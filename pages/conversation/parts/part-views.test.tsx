/*
 * Renders message parts through the same content block renderer for nearly all tests, clicks
 * buttons by their accessible names and checks the resulting page. Buttons and notes are matched
 * by their Chinese texts, so a change to those translations breaks tests here. Where a part talks
 * to the desktop host, a test host answers the calls and records them; window events are caught by
 * mock listeners that are removed when the test ends.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { fieldsOf } from '@velmor/shared/is-record';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { onWindowEvent } from '../../shell/base/window-events.ts';
import { installTestHost, success } from '../../shell/testing/test-host.ts';
import { file, type PartDraft, partsOf, tool } from '../testing/sample-messages.ts';
import { renderContentBlocks } from './content-blocks.tsx';
import { FileChip } from './file-chip.tsx';

afterEach(cleanup);

/**
 * The wrapping div gives rerender the same tree to update, so open rows keep their state between
 * two calls.
 */
const view = (...parts: (string | PartDraft)[]) => <div>{renderContentBlocks(partsOf(...parts), {})}</div>;
/**
 * getByRole throws unless exactly one button matches, so a click also checks that the name is
 * unique. A string must match the whole name, a pattern only a piece of it.
 */
const click = (name: string | RegExp) => fireEvent.click(screen.getByRole('button', { name }));

test('a tool call mounts its input and output only when they are opened, and stays open while it finishes', async () => {
  const state = { title: 'ls -la', input: { command: 'the input' } };
  const { rerender, container } = render(view(tool('bash', state)));
  click(/ls -la.*running/);
  rerender(view(tool('bash', { ...state, output: 'the output' })));
  // The two section titles are there but not their contents. The status is only an aria-label, so
  // it adds nothing to the text.
  expect(container.textContent).toBe('ls -la输入输出');

  click('输入');
  click('输出');
  await screen.findByText('the output');
  expect(container.textContent).toContain('"command": "the input"');
});

test('a to-do update shows only when it failed, and then opens at its error', () => {
  // This tree stays mounted during the second render, but it has no button that the click below
  // could hit.
  expect(render(view(tool('todowrite', { output: '' }))).container.textContent).toBe('');
  render(view(tool('todowrite', { error: 'no such list' })));
  // One click is enough: the error section of a call that has failed at mount starts open, so only
  // the outer box needs opening.
  click(/更新待办事项.*error/);
  screen.getByText('no such list');
});

/**
 * Markdown would alter this text: the minus line would become a list item, the comment a heading,
 * and the underscores would vanish into bold type.
 */
const DIFF = ' def f():\n-    return 1\n+    return 2\n # comment\n __all__ = []';

// The first two tools are plain by name and the third because its output parses as JSON. The task
// output is neither, so its list item loses the dash and the asterisks.
test.each([
  ['bash', DIFF, DIFF],
  ['read', DIFF, DIFF],
  ['mcp__files__info', '{\n  "a": "__b__"\n}', '{\n  "a": "__b__"\n}'],
  ['task', '- **one**', 'one'],
])('the output of "%s" keeps its characters unless the tool answers in Markdown', async (name, output, shown) => {
  const { container } = render(view(tool(name, { output })));
  click(/done/);
  click('输出');
  await vi.waitFor(() => expect(container.querySelector('pre, li')?.textContent).toBe(shown));
});

test('a command that failed has the sign of an error, and still an output', () => {
  // The rows cover a non-zero exit code, a null one and zero; the first two count as failures.
  const ended = (title: string, exit: number | null) => tool('bash', { title, output: 'printed', metadata: { exit } });
  render(view(ended('npm test', 127), ended('sleep', null), ended('ls', 0)));
  click(/sleep.*error/);
  click(/ls.*done/);
  click(/npm test.*error/);
  // Sections exist only in open rows, so finding three needs all three clicks above. They are
  // titled as output, not as error, because the tool itself did finish.
  expect(screen.getAllByRole('button', { name: '输出' })).toHaveLength(3);
});

test('a huge output is shown whole as plain text, in pieces that never split a character', () => {
  // The repeated piece is 3 UTF-16 units long, so the output has 16 + 120,000 units. That is above
  // the 50,000 limit, which makes even a task's output plain text. A cut at a fixed length can
  // land inside an emoji.
  const output = `# not a heading\n${'x😀'.repeat(40_000)}`;
  const { container } = render(view(tool('task', { output })));
  click(/done/);
  click('输出');
  const pieces = [...container.querySelectorAll('pre > span')].map(({ textContent }) => textContent);
  expect(pieces.join('')).toBe(output);
  expect(pieces.length).toBeGreaterThan(5);
  // With the u flag this pattern matches only a lone half of a surrogate pair, which is what a
  // split emoji would leave behind.
  expect(pieces.some((piece) => /\p{Surrogate}/u.test(piece))).toBe(false);
});

test('a diff row shows 500 lines at most, and closing it shows the file in the side panel', () => {
  const focused = vi.fn();
  onTestFinished(onWindowEvent('artifact:focus', focused));
  // The final line break does not count as another line: 501 lines less the 500 shown leave the 1
  // omitted below.
  const after = 'line\n'.repeat(501);
  const diffs = [{ path: 'a.txt', before: '', after, additions: 501, deletions: 0, deleted: false, truncated: false }];
  const { container } = render(view({ type: 'session-diff', synthetic: true, receivedAt: 0, diffs }));
  click(/本回合改动 1 个文件/);
  click(/a\.txt/);
  expect(container.querySelectorAll('[data-diff-line]')).toHaveLength(500);
  screen.getByText('... 已省略 1 行');
  expect(focused).not.toHaveBeenCalled();

  // The second click closes the row, and only closing sends the event.
  click(/a\.txt/);
  expect(focused).toHaveBeenCalledWith({ path: 'a.txt' });
  expect(container.querySelector('[data-diff-line]')).toBeNull();
});

test('a diff shows the changes of a long file, and counts the unchanged lines that it leaves out', () => {
  const before = Array.from({ length: 1100 }, (_, index) => `line ${index + 1}`);
  const after = before.with(9, 'ten').with(1089, 'late');
  const texts = { before: before.join('\n'), after: after.join('\n') };
  const diffs = [{ path: 'a.txt', ...texts, additions: 2, deletions: 2, deleted: false, truncated: false }];
  const { container } = render(view({ type: 'session-diff', synthetic: true, receivedAt: 0, diffs }));
  click(/本回合改动/);
  click(/a\.txt/);
  const shown = [...container.querySelectorAll('[data-diff-line]')].map(({ textContent }) => textContent);
  const late = [
    ' line 1087',
    ' line 1088',
    ' line 1089',
    '-line 1090',
    '+late',
    ' line 1091',
    ' line 1092',
    ' line 1093',
  ];
  expect(shown).toHaveLength(16);
  expect(shown.slice(8)).toEqual(late);
  expect(screen.getAllByText(/已省略/).map(({ textContent }) => textContent)).toEqual([
    '... 已省略 6 行',
    '... 已省略 1073 行',
    '... 已省略 7 行',
  ]);
});

test('adjacent images form one grid of at most four tiles', () => {
  const image = file('file:///C:/a.png');
  // The blank text does not break up the first five images, but the PDF does, so the last image
  // starts a grid of its own. Four tiles for five images leave the +1.
  const { container } = render(view(image, ' ', image, image, image, image, file('file:///a.pdf'), image));
  const grids = [...container.querySelectorAll<HTMLElement>('[data-image-count]')];
  expect(grids.map((grid) => [grid.dataset.imageCount, grid.children.length, grid.textContent])).toEqual([
    ['5', 4, '+1'],
    ['1', 1, ''],
  ]);
  expect(container.querySelector('img')?.src).toBe('appfile:///C:/a.png');
});

test('an SVG whose drawing would hold up the window is shown by an icon and its name', async () => {
  // The host reports a large size for one drawing and a small one for the other, so both outcomes
  // are covered in one render.
  installTestHost({
    'fileOps:info': (params) => success({ size: fieldsOf(params).filePath === '/plan.svg' ? 12_000_000 : 12_000 }),
  });
  const chips = ['plan', 'logo'].map((name) => <FileChip key={name} url={`file:///${name}.svg`} />);
  const { container } = render([view(file('file:///plan.svg'), file('file:///logo.svg')), ...chips]);
  const drawn = () => [...container.querySelectorAll('img')].map((image) => image.getAttribute('src'));
  // The sizes arrive asynchronously, hence the wait. The small logo is drawn twice, once in the
  // message and once in its chip.
  await vi.waitFor(() => expect(drawn()).toEqual(['appfile:///logo.svg', 'appfile:///logo.svg']));
});

test('a file chip reveals a folder, sends a board to the side panel and previews anything else', () => {
  const host = installTestHost({ revealInFinder: () => success(), 'filePreview:open': () => success() });
  const [opened, onFileClick] = [vi.fn(), vi.fn()];
  onTestFinished(onWindowEvent('browser:open-url-in-tab', opened));
  render(
    <>
      <FileChip url="file:///my%20dir" filename="dir" mime="inode/directory" onFileClick={onFileClick} />
      <FileChip url="plan.vboard?x=1" />
      <FileChip url="file:///a.pdf" filename="a.pdf" mime="application/pdf" />
      <FileChip url="file:///b.pdf" filename="b.pdf" onFileClick={onFileClick} />
    </>,
  );
  for (const chip of screen.getAllByRole('button')) fireEvent.click(chip);

  // The folder's address is decoded into a path, and its click handler is passed over: the
  // handler's only call, checked below, is for the second PDF.
  expect(host.got('revealInFinder')).toEqual([{ path: '/my dir' }]);
  expect(opened.mock.calls).toEqual([[{ url: 'plan.vboard?x=1', kind: 'board' }]]);
  expect(host.got('filePreview:open')).toEqual([{ url: 'file:///a.pdf', name: 'a.pdf', type: 'application/pdf' }]);
  expect(onFileClick.mock.calls).toEqual([['file:///b.pdf', 'b.pdf', undefined]]);
});

test('a widget that is no drawing shows its content as text, never as markup', () => {
  // The content holds no SVG, so the widget takes its failure view. Finding the tag as text and no
  // img element shows that it was never parsed as markup.
  const { container } = render(view({ type: 'visual_widget', content: '<img src=x onerror=alert(1)>' }));
  click('查看原始内容');
  screen.getByText('<img src=x onerror=alert(1)>');
  expect(container.querySelector('img')).toBeNull();
});
