import { formatAttachmentMarker } from '@velmor/shared/attachment-marker';
import { formatMcpMarker } from '@velmor/shared/mcp-marker';
import { expect, test } from 'vitest';
import { installTestHost, success, toasts } from '../../../shell/testing/test-host.ts';
import type { SessionMessage } from '../runtime/message-model.ts';
import { findMatches } from './message-search.ts';
import { openWithSystem } from './system-opener.ts';
import { userQuestionsOf } from './user-questions.ts';

function message(id: string, role: 'user' | 'assistant', text: string, type: 'text' | 'reasoning' = 'text') {
  const part = { id: `${id}:0`, messageID: id, sessionID: 's', type, text };
  return { info: { id, sessionID: 's', role }, parts: [part] } as SessionMessage;
}

test('the search finds overlapping matches outside think blocks, each with the anchor of its turn', () => {
  const messages = [
    message('u1', 'user', 'aAa'),
    message('a1', 'assistant', '<think>aa</think>', 'reasoning'),
    message('a2', 'assistant', '<THINK>aa\n</think>-aa<think>aa'),
    message('u2', 'user', 'aa'),
  ];
  expect(findMatches(messages, 'Aa').map(({ messageId, offset, anchorId }) => [messageId, offset, anchorId])).toEqual([
    ['u1', 0, 'u1'],
    ['u1', 1, 'u1'],
    ['a1', 7, 'a1'],
    ['a2', 1, 'a1'],
    ['u2', 0, 'u2'],
  ]);
  expect(findMatches([message('u', 'user', 'a b')], ' ')).toEqual([]);
});

test('the user’s questions are listed without markers and skill mentions', () => {
  const file = formatAttachmentMarker({ path: 'file:///a.txt', filename: 'a.txt', mime: 'text/plain' });
  const texts = [`Read${file}it${formatMcpMarker('db')}`, '/weekly for May', '/weekly', file];
  const messages = texts.map((text) => message('u', 'user', text));
  expect(userQuestionsOf(messages, [{ name: 'weekly' }], '(empty)').map(({ text }) => text)).toEqual([
    'Read it',
    'for May',
    '/weekly',
    '(empty)',
  ]);
});

test.each([
  [{ path: 'out/report.PDF' }, 'openFileWithSystemEditor', { path: '/work/out/report.PDF' }],
  [{ url: 'appfile:///a%20b.png' }, 'openFileWithSystemEditor', { path: '/a b.png' }],
  [{ url: 'file:///work/report.pdf.exe' }, 'revealInFinder', { path: '/work/report.pdf.exe' }],
  [{ path: 'run.sh', filename: 'report.pdf' }, 'revealInFinder', { path: '/work/run.sh' }],
  [{ path: 'start.desktop' }, 'revealInFinder', { path: '/work/start.desktop' }],
  [{ path: 'install' }, 'revealInFinder', { path: '/work/install' }],
  [{ url: 'https://a.test/run.sh' }, 'openBrowser', { url: 'https://a.test/run.sh' }],
  [{ url: 'ms-msdt:/id.pdf' }, null, null],
  [{ path: 'gone.pdf' }, null, null],
])('%j goes to %s', async (target, action, params) => {
  const host = installTestHost({ 'fileOps:exists': (asked) => success(!JSON.stringify(asked).includes('gone')) });
  await openWithSystem(target, '/work');
  for (const each of ['openFileWithSystemEditor', 'revealInFinder', 'openBrowser']) {
    expect(host.got(each), each).toEqual(each === action ? [params] : []);
  }
  expect(toasts()).toHaveLength(action ? 0 : 1);
});
