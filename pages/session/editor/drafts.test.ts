/*
 * Tests `Drafts` together with its fields and the page's storage: earlier records, refused
 * prompts, a sign-out, slow attachments and the rhythm of storing. A second `Drafts` plays the
 * part of a page that is opened again, since it shares only the storage with the first.
 * `lateAnswer` holds a result back until the test gives it, so that the user can type, leave or
 * sign out in the meantime.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { claimUnsentTexts, readUnsentText, readUnsentTexts, writeUnsentText } from '../../shell/host/unsent-texts.ts';
import { lateAnswer } from '../../shell/testing/test-host.ts';
import { Drafts } from './drafts.ts';
import { createEditorHandle } from './editor-handle.ts';

beforeEach(() => {
  localStorage.clear();
  claimUnsentTexts('user');
});

const model = { provider: 'p', model: 'p/m', displayName: 'M' };
const file = { mentionKind: 'file', mentionValue: '/a.md', mentionLabel: 'a.md' };

test('reads the drafts and choices of earlier versions, and those that its own last page has left', () => {
  writeUnsentText('draft.new', ['For the lab']);
  writeUnsentText('new-task-workspace', {
    workspaceId: 'lab',
    isPicked: true,
    agent: { name: 'plan', preset: null },
    model,
  });
  writeUnsentText('replaced-draft.new', ['Later']);
  writeUnsentText('sent-draft.1', { content: ['Was on its way'], task: { workspaceId: 'lab' } });
  writeUnsentText('draft.ses', ['See ', file]);
  writeUnsentText('draft-agents', { ses: 'plan', gone: 'plan' });
  writeUnsentText('draft-models', { ses: model });
  writeUnsentText('replaced-draft.other', ['Only replaced']);
  // The first start converts the earlier records. The second must read the same from what the
  // first has left.
  for (const start of ['after the update', 'after the next one']) {
    const drafts = new Drafts();
    const texts = [null, 'ses', 'other'].map((place) => drafts.fieldOf(place).root.textContent);
    // The text that was on its way stands above the newer draft. `Later` does not show, because a
    // replaced text waits until its field is empty.
    expect(texts, start).toEqual(['Was on its way\nFor the lab', 'See @a.md', 'Only replaced']);
    expect([drafts.choicesOf(null), drafts.choicesOf('ses')], start).toEqual([
      { workspaceId: 'lab', agent: 'plan', model },
      { agent: 'plan', model },
    ]);
    drafts.release();
  }
  // The earlier records are gone, and `gone`, which had an agent but no text, has got no record.
  expect([...readUnsentTexts('').keys()].sort()).toEqual(['draft.new', 'draft.other', 'draft.ses']);
});

test('a refused text comes back above what was written since, once a word that is being composed is whole', async () => {
  const drafts = new Drafts();
  const field = drafts.fieldOf('a');
  field.replaceAll('First');
  const answer = lateAnswer();
  const sent = drafts.send('a', () => answer.handler() as Promise<boolean>);
  expect([field.outline, drafts.isSending('a')]).toEqual(['', true]);
  // `send` stores the text as `sending` before it waits for the answer, so a new page finds it and
  // puts it back.
  expect(new Drafts().fieldOf('a').outline, 'after a crash').toBe('First');
  field.replaceAll('ni h');
  field.isComposing = true;
  answer.give(false);
  // Gives the refusal time to reach the wait for the end of the word. The text must not be touched
  // until then.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(field.outline).toBe('ni h');
  field.isComposing = false;
  expect(await sent).toBe(false);
  expect([field.outline, drafts.isSending('a')]).toEqual(['First\nni h', false]);
});

test('a text of several lines from an input method keeps its lines when it comes back', () => {
  const drafts = new Drafts();
  const field = drafts.fieldOf('a');
  const event = new InputEvent('beforeinput', {
    inputType: 'insertText',
    data: 'Dear Sir,\nthank you',
    cancelable: true,
  });
  // A made-up event edits nothing by itself, so the test makes the browser's edit below unless the
  // field has prevented it.
  field.beforeInput(event);
  // What the browser does otherwise.
  if (!event.defaultPrevented) field.root.innerHTML = 'Dear Sir,<div>thank you</div>';
  field.afterInput(new InputEvent('input', { inputType: 'insertText' }));
  // Stores at once instead of waiting for the pause of 300 ms.
  drafts.storeNow();
  expect(new Drafts().fieldOf('a').outline).toBe('Dear Sir,\nthank you');
});

test('a text that is refused after the user has signed out is not stored for the next user', async () => {
  const drafts = new Drafts();
  drafts.fieldOf('a').replaceAll('Private');
  const answer = lateAnswer();
  const sent = drafts.send('a', () => answer.handler() as Promise<boolean>);
  // This empties the slots. When the refused text comes back, its slot is no longer the registered
  // one, so `store` writes nothing.
  drafts.release();
  claimUnsentTexts('another user');
  answer.give(false);
  await sent;
  expect(readUnsentTexts('').size).toBe(0);
});

test('a file that is attached slowly is added to its draft, also when the user has left and come back', async () => {
  const path = lateAnswer();
  vi.stubGlobal('hostBridge', { getFilePath: path.handler });
  const drafts = new Drafts();
  const field = drafts.fieldOf('a');
  drafts.show(field, document.body);
  field.replaceAll('See ');
  const attaching = createEditorHandle(field, undefined).insertFileBlocks([new File(['1'], 'notes.txt')]);
  // The handle keeps its field and not the view, so the file must reach draft `a` while `b` is
  // shown.
  drafts.hide(field);
  drafts.show(drafts.fieldOf('b'), document.body);
  path.give('/work/notes.txt');
  expect(await attaching).toBe(1);
  expect(drafts.fieldOf('a').root.textContent).toMatch(/^See .*notes\.txt/);
});

test('a draft is stored after a pause, and about once a second while the user types without one', () => {
  vi.useFakeTimers();
  // Registered before any check can fail, so that the real clock returns in either case.
  onTestFinished(() => void vi.useRealTimers());
  const store = vi.spyOn(Storage.prototype, 'setItem');
  onTestFinished(() => store.mockRestore());
  const field = new Drafts().fieldOf('a');
  const stored = () => (readUnsentText('draft.a') as { content: string[] } | undefined)?.content.join('').length ?? 0;
  // Keys that are 100 ms apart never leave the pause of 300 ms, so only the limit of 1000 ms
  // brings about a store.
  for (let key = 1; key <= 50; key += 1) {
    field.root.append('x');
    field.afterInput(new InputEvent('input', { inputType: 'insertText' }));
    vi.advanceTimersByTime(100);
    // A store falls due about every ten keys, so some ten characters may be missing. The 12 leaves
    // a little room.
    expect(stored()).toBeGreaterThan(key - 12);
  }
  // Fifty keys take 5000 ms, which makes five stores at one a second.
  expect(store.mock.calls.length).toBeLessThanOrEqual(5);
  vi.advanceTimersByTime(300);
  expect(stored()).toBe(50);
});
