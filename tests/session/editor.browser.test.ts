/*
 * Types, pastes, drops and composes input in the prompt editor of a running page and compares what
 * the editor then holds with an expected text. The composer helper gives that content as one
 * string, in which a chip appears as its name in brackets. Files, lists and notices arrive late,
 * so the tests poll or wait before they go on. Within a test the steps build on each other: an
 * expectation often depends on the caret, the draft and the undo history that the earlier steps
 * left. The last test computes its expectations from a small text model that runs beside the
 * editor.
 */
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { describe, expect, it } from 'vitest';
import { randomNumbers } from '../../shared/testing/random-numbers.ts';
import { ComposerView, PNG } from './testing/composer-view.ts';
import { userWithScriptedModel } from './testing/scripted-user.ts';

/** Removes the blanks between three chips, and then moves the caret through the line from between them. */
const TOUCHING_CHIPS = 'Backspace ArrowLeft Backspace ArrowLeft Backspace End x ArrowLeft ArrowLeft Home x'.split(' ');

/** Gives a PNG that cannot be compressed, in Base64. */
const noise = (isTransparent: boolean) => `(() => {
  const canvas = document.createElement('canvas');
  canvas.width = canvas.height = ${isTransparent ? 2100 : 1300};
  const context = canvas.getContext('2d');
  const image = context.createImageData(canvas.width, canvas.height);
  let value = 1;
  image.data.forEach((_, index) => {
    value = (Math.imul(value, 1103515245) + 12345) >>> 0;
    image.data[index] = (index % 4 === 3) === ${isTransparent} ? value >>> 24 : 255;
  });
  context.putImageData(image, 0, 0);
  return canvas.toDataURL('image/png').split(',')[1];
})()`;

/**
 * A fixed seed makes the random edits the same in every run, so a failure can be repeated.
 */
const SEED = 11;
const ROUNDS = 12;

/** The text before and after the caret, with "#" for a chip. */
type PlainText = [before: string, after: string];
/**
 * The keys are separated by blanks and pressed one after another. The effect computes from the old
 * text what the editor must hold after the last of them.
 */
type Edit = [keys: string, effect: (text: PlainText) => PlainText];

/**
 * Offsets beyond either end stay at that end, like the caret does. A negative offset has to become
 * 0 first, because slice(0, -1) would cut off the last character instead of giving an empty text.
 * An offset that is too large needs no such care: for ['ab', 'c'] and offset 5, slice gives
 * ['abc', ''].
 */
const caretTo = ([before, after]: PlainText, offset: number): PlainText => [
  (before + after).slice(0, Math.max(0, offset)),
  (before + after).slice(Math.max(0, offset)),
];

/**
 * The type demands at least one entry, so EDITS[0] can serve as a fallback that is not undefined.
 * Home relies on lastIndexOf giving -1 without a line break: 'ab\ncd' leads to offset 3, and 'ab'
 * to offset 0. End finds the next line break or else the end of the text, so its search cannot
 * fail. The last entry composes an empty text after "ni", which cancels the composition and must
 * leave the text as it was.
 */
const EDITS: [Edit, ...Edit[]] = [
  ['ArrowLeft', (text) => caretTo(text, text[0].length - 1)],
  ['ArrowLeft ArrowLeft', (text) => caretTo(text, text[0].length - 2)],
  ['ArrowRight', (text) => caretTo(text, text[0].length + 1)],
  ['Home', (text) => caretTo(text, text[0].lastIndexOf('\n') + 1)],
  ['End', (text) => caretTo(text, text[0].length + text[1].search(/\n|$/))],
  ['Backspace', ([before, after]) => [before.slice(0, -1), after]],
  ['Delete', ([before, after]) => [before, after.slice(1)]],
  ['Shift+ArrowLeft y', ([before, after]) => [`${before.slice(0, -1)}y`, after]],
  ['Shift+Enter', ([before, after]) => [`${before}\n`, after]],
  ['x', ([before, after]) => [`${before}x`, after]],
  ['ime:ni 你', ([before, after]) => [`${before}你`, after]],
  ['ime:ni ime:', (text) => text],
];

describe('the mention editor', () => {
  it('accepts Chinese input, mentions, commands and line breaks from the keyboard, and undoes each', async () => {
    const { home, page, model, view } = await userWithScriptedModel();
    const composer = await ComposerView.of(page);
    const { keyboard } = page;
    const shows = (content: string) => expect.poll(() => composer.content()).toBe(content);
    writeFileSync(join(home.makeFolder('velmor-workspaces', 'defaultTask', 'src'), 'plan.md'), 'The secret plan');
    writeFileSync(join(home.makeFolder('velmor-workspaces', 'defaultTask'), 'v1.md'), '');
    writeFileSync(join(home.makeFolder('velmor-workspaces', 'defaultTask', '.zarn', 'commands'), 'deploy.md'), 'Go');

    // The editor has to have the focus by itself here, because nothing has been clicked. Keys
    // typed earlier would go to another element.
    await view.editor.and(page.locator(':focus')).waitFor();
    await keyboard.type('/dep');
    await page.getByRole('option', { name: '/deploy' }).waitFor();
    await keyboard.press('Tab');
    await shows('/deploy ');
    await keyboard.press('Control+a');
    await keyboard.press('Backspace');
    // An emptied editor must hold no leftover markup, which a comparison of its text alone would
    // not notice.
    expect(await view.editor.innerHTML()).toBe('');

    // The Enter that ends a composition belongs to the input method.
    await composer.compose('du');
    // Were this Enter taken as a command, it would send the unfinished prompt. The check further
    // down that the model has no calls would then fail.
    await composer.pressWhileComposing('Enter');
    await keyboard.insertText('读');
    await keyboard.type('@pla');
    await page.getByRole('option', { name: 'plan.md' }).waitFor();
    await keyboard.press('Enter');
    await shows('读[plan.md] ');
    await keyboard.press('Control+z');
    await shows('读@pla');
    await keyboard.press('Control+z');
    await shows('读');
    // Both usual shortcuts for redo are pressed, one for each of the two steps just undone.
    await keyboard.press('Control+Shift+z');
    await keyboard.press('Control+y');
    await shows('读[plan.md] ');

    // The first Backspace removes the blank behind the chip, and the second one the whole chip.
    // Two undos then restore both, because the later text goes on behind '[plan.md] '.
    await keyboard.press('Backspace');
    await keyboard.press('Backspace');
    await shows('读');
    await keyboard.press('Control+z');
    await keyboard.press('Control+z');
    await keyboard.press('Shift+Enter');
    await composer.compose('xiexie');
    await keyboard.insertText('谢谢');
    // The clipboard offers plain text and HTML at once. The plain text must win, with its Windows
    // line ends turned into single line breaks, and the markup must leave no trace.
    await composer.paste({ text: ' a\r\nb\r\n', html: '<img src=x onerror=alert(1)><b>a</b>' });
    await keyboard.type('c');
    await shows('读[plan.md] \n谢谢 a\nb\nc');
    // Nothing is selected yet, so copying must put nothing on the clipboard.
    expect(await composer.copy()).toEqual({});
    // The caret stands behind "c", one character into the last line. Two lines up it stands behind
    // the first character of '谢谢 a', so the selection leaves out that character.
    await keyboard.press('Shift+ArrowUp');
    await keyboard.press('Shift+ArrowUp');
    // In HTML, an editor of a web page would lose the line breaks.
    expect(await composer.copy()).toEqual({ 'text/plain': '谢 a\nb\nc' });
    await keyboard.press('ArrowRight');

    // A text that another view fills in does not replace the draft.
    await page.evaluate(`dispatchEvent(new CustomEvent('composer:prefill', { detail: 'Again' }))`);
    // The filled-in text is shown alone at first. It counts as one undo step, so the next Ctrl+Z
    // brings the draft back, and that draft is what Enter sends below.
    await shows('Again');
    await keyboard.press('Control+z');
    // Enter was pressed twice up to here, once in a composition and once in the list of files.
    // Neither may have sent anything.
    expect(model.calls).toEqual([]);

    model.otherwise = '好的';
    await keyboard.press('Enter');
    await view.says('好的');
    const prompt = model.calls[0]?.prompts.join('');
    expect(prompt).toContain('The secret plan');
    // The line breaks must reach the model as they were shown, including those from Shift+Enter
    // and from the paste.
    expect(prompt).toContain('\n谢谢 a\nb\nc');

    // Escape in an idle session stops nothing, and undo does not restore a sent prompt.
    await view.idle();
    await view.editor.and(page.locator(':focus')).waitFor();
    await keyboard.press('Escape');
    await keyboard.press('Control+z');
    await keyboard.type('next');
    await shows('next');
    // The two items are the prompt and its answer, so Escape and undo have added nothing to the
    // conversation.
    expect(await view.items.count()).toBe(2);

    // The version of a package is no file, unless the user chooses one in the list.
    const list = page.getByRole('option', { name: 'v1.md' });
    // The list is open in both cases, and only ArrowDown makes the difference. Without it, Enter
    // sends 'next@1' as written; after it, Enter inserts the chip.
    await keyboard.type('@1');
    await list.waitFor();
    await keyboard.press('Enter');
    await view.says('next@1');
    await shows('');
    await keyboard.type('next@1');
    await list.waitFor();
    await keyboard.press('ArrowDown');
    await keyboard.press('Enter');
    await shows('next[v1.md] ');
  });

  it('accepts pasted and dropped files, and explains the refusal of files that are too large', async () => {
    const { home, page, program, view } = await userWithScriptedModel();
    const composer = await ComposerView.of(page);
    // A string only has to occur somewhere in the content, while a pattern with ^ and $ covers all
    // of it. Use such a pattern where additional text would matter.
    const shows = (content: string | RegExp) => expect.poll(() => composer.content()).toMatch(content);
    const uploads = join(home.defaultWorkspace, '.zarn', '.velmor', 'uploads');
    // The folder may not exist before the first paste, which counts as no copies. Its .gitignore
    // is not a pasted file, so it is left out.
    const copies = () => (existsSync(uploads) ? readdirSync(uploads).filter((name) => name !== '.gitignore') : []);

    await view.editor.click();
    await composer.paste({ text: 'see ', file: { name: 'image.png', type: 'image/png', base64: PNG } });
    // The pasted picture gets a name made of date and time instead of its own name, so only the
    // form of the name can be checked.
    await shows(/^see \[pasted-\d{4}-\d\d-\d\d_\d\d-\d\d-\d\d\.png\] $/);
    expect(copies().map((name) => readFileSync(join(uploads, name), 'base64'))).toEqual([PNG]);

    // The copy is deleted with its chip, so undo must not restore that chip.
    await view.editor.getByRole('img').hover();
    // The button inside the chip is reached by hovering over the chip first.
    await view.editor.getByRole('button').click();
    await expect.poll(copies).toEqual([]);
    await page.keyboard.press('Control+z');
    expect(await composer.content()).not.toContain('[');
    await page.keyboard.press('Control+a');
    await page.keyboard.type('draft');

    // The percent sign, the blank and the number sign all have to be escaped in a URL, so this
    // name shows whether paths survive the way through one.
    const folder = home.makeFolder('50% #1');
    writeFileSync(join(folder, 'a.txt'), 'a');
    await composer.dropAtStart([folder, join(folder, 'a.txt')]);
    await shows('[50% #1] draft[a.txt] ');
    // A click on a chip puts the caret directly behind it, so the "!" lands between the chip and
    // the blank that follows it.
    await view.editor.getByText('a.txt').click();
    await page.keyboard.type('!');
    await shows('draft[a.txt]! ');
    await page.keyboard.press('Control+a');
    await page.keyboard.type('draft');
    await shows(/^draft$/);

    // A copied folder keeps its path, and a large file arrives whole.
    await composer.pasteFromDisk([folder, join(folder, 'a.txt')]);
    await shows('draft[50% #1] [a.txt] ');
    await page.keyboard.press('Control+a');
    await page.keyboard.type('draft');
    // Earlier pastes may have left copies, so the names are noted first. Only files that are new
    // after the paste are measured, and there must be exactly one, with all 3,000,000 bytes.
    const before = copies();
    await composer.paste({ file: { name: 'large.bin', type: 'application/zip', size: 3_000_000 } });
    await shows('draft[large.bin] ');
    const sizes = copies().flatMap((name) => (before.includes(name) ? [] : statSync(join(uploads, name)).size));
    expect(sizes).toEqual([3_000_000]);
    await page.keyboard.press('Control+a');
    await page.keyboard.type('draft');

    // A selection copied on a board contains its pictures.
    const address = `data:image/png;base64,${'A'.repeat(300_000)}`;
    // The JSON text stays in the draft without its "files" part, and the picture from there
    // becomes a chip behind it. The elements still refer to the picture by its "fileId".
    const drawing = { type: 'excalidraw/clipboard', elements: [{ type: 'image', fileId: 'a' }] };
    await composer.paste({ text: JSON.stringify({ ...drawing, files: { a: { dataURL: address } } }) });
    await shows(/^draft\{.*"fileId":"a"\}\]\}\[pasted-.*\.png\] $/);
    await page.keyboard.press('Control+a');
    await page.keyboard.type('draft');

    // Both refused pastes must leave the draft alone. Typing ' goes on' afterwards proves that the
    // text is unchanged and that the caret is still at its end.
    await composer.paste({ text: 'x', repeat: 200_000_000 });
    await program.notice('内容过长');
    await composer.paste({ file: { name: 'film.mov', type: 'video/quicktime', size: 200_000_000 } });
    await program.notice('「film.mov」超过 50 MB');
    await page.keyboard.type(' goes on');
    await shows(/^draft goes on$/);
  });

  it('puts a file that arrives late where it was pasted, and the user writes on elsewhere meanwhile', async () => {
    const { page, view } = await userWithScriptedModel();
    const composer = await ComposerView.of(page);
    const { keyboard } = page;
    const shows = (content: string) => expect.poll(() => composer.content()).toBe(content);
    // The content of a file arrives when the test allows it.
    await page.evaluate(`(() => {
      const { slice, arrayBuffer } = Blob.prototype;
      window.arrive = {};
      Blob.prototype.slice = function (...span) {
        const arrival = new Promise((resolve) => (arrive[this.name] = resolve));
        const read = () => arrival.then(() => arrayBuffer.call(piece));
        const piece = Object.assign(slice.apply(this, span), { arrayBuffer: read });
        return piece;
      };
    })()`);
    const paste = (name: string) => composer.paste({ file: { name, type: 'text/plain', size: 1 } });
    // The replaced slice registers a resolver under the name of the file once the page starts to
    // read it. Waiting for that name is necessary, because there is no function to call before.
    // Calling it lets the held arrayBuffer deliver the bytes.
    const arrives = async (name: string) => {
      await expect.poll(() => page.evaluate(`'${name}' in arrive`)).toBe(true);
      await page.evaluate(`arrive['${name}']()`);
    };
    await view.editor.click();
    await keyboard.type('See  now');
    // ' now' has four characters, so four steps to the left put the caret between the two blanks:
    // 'See | now'.
    for (const _ of ' now') await keyboard.press('ArrowLeft');
    await paste('a');
    await paste('b');
    await keyboard.type('and');
    // The file pasted second arrives first. When "a" follows, it must still stand before "b", in
    // the order of pasting and not of arrival.
    await arrives('b');
    await shows('See [b] and now');
    await arrives('a');
    await shows('See [a] [b] and now');
    // The caret has stayed behind "and", although two chips were inserted before it.
    await keyboard.type('!');
    await shows('See [a] [b] and! now');

    // Undo takes back the steps in the order in which they were shown.
    for (const content of ['See [a] [b] and now', 'See [b] and now', 'See and now', 'See  now']) {
      // The "!" goes first, then chip "a", which arrived last, then chip "b", and at last the
      // typed "and".
      await keyboard.press('Control+z');
      await shows(content);
    }

    // A composition is not interrupted.
    await keyboard.press('End');
    await paste('c');
    await composer.compose('ni');
    await arrives('c');
    await composer.compose('nihao');
    // File "c" has arrived by now, but its chip has to wait. Once the text is committed, the chip
    // appears before the composed characters, because it was pasted before them.
    await shows('See  nownihao');
    await keyboard.insertText('你好');
    await shows('See  now[c] 你好');
    await keyboard.type('!');
    await shows('See  now[c] 你好!');

    // Whoever writes elsewhere keeps the keyboard there.
    await paste('d');
    await page.evaluate(`document.body.insertAdjacentHTML('beforeend', '<textarea id="other"></textarea>')`);
    await page.locator('#other').focus();
    await keyboard.type('an');
    // The chip arrives in the middle of the word "answer". If the editor took the focus then,
    // "swer" would end up in the prompt.
    await arrives('d');
    await shows('See  now[c] 你好![d] ');
    await keyboard.type('swer');
    expect(await page.locator('#other').inputValue()).toBe('answer');
    await view.editor.focus();
    // The caret has moved behind the chip that arrived meanwhile, so the full stop follows it.
    await keyboard.type('.');
    await shows('See  now[c] 你好![d] .');
  });

  it.each([
    ['a picture', false, 'ffd8ff'],
    ['a white drawing without background', true, '89504e'],
  ])('sends a smaller copy of %s that is too large for models, and names the original', async (_, clear, format) => {
    const { home, page, model, view, stored } = await userWithScriptedModel();
    const picture = join(home.defaultWorkspace, 'photo.png');
    const original = Buffer.from(await page.evaluate<string>(noise(clear)), 'base64');
    // Random bytes hardly shrink. The opaque picture has 1300 × 1300 × 3 of them, about 5.1
    // million. The transparent one is random only in its alpha values, 2100 × 2100 or about 4.4
    // million, and therefore needs more pixels.
    expect(original.length).toBeGreaterThan(4_000_000);
    writeFileSync(picture, original);

    model.reply('Cropped.');
    await view.editor.click();
    await page.keyboard.type('Crop @photo');
    await page.getByRole('option', { name: 'photo.png' }).click();
    await page.keyboard.press('Enter');
    await view.says('Cropped.');
    expect(model.calls[0]?.prompts.join('')).toContain(picture);
    // The smaller copy must be a separate file, and the user's picture stays as it was, byte for
    // byte.
    expect(readFileSync(picture).equals(original)).toBe(true);

    // The model of this test sees no pictures, so another agent is told where the copy is.
    const { parts = [] } = (await stored('Crop')).messages[0] ?? {};
    const [copy = ''] = parts.flatMap((part) => (part.type === 'file' ? part.url : []));
    expect(model.calls[0]?.system).toContain(copy);
    const bytes = readFileSync(fileURLToPath(copy));
    // The first three bytes tell the format: ffd8ff begins a JPEG and 89504e a PNG. JPEG has no
    // transparency, so the drawing without background has to remain a PNG.
    expect([bytes.toString('hex', 0, 3), bytes.length < 3_900_000]).toEqual([format, true]);
    expect(await view.items.first().locator('img').count()).toBe(1);
  });

  it('keeps its caret when a search, a dialog or the Tab key gives the keyboard back', async () => {
    const { page, model, view } = await userWithScriptedModel();
    model.reply('An answer.');
    await view.start('A question');
    await view.says('An answer.');
    await view.idle();
    const composer = await ComposerView.of(page);
    const isWriting = () => page.evaluate('document.activeElement.isContentEditable');
    await view.editor.click();
    await page.keyboard.type('ac');
    await page.keyboard.press('ArrowLeft');
    for (const [leave, back] of [
      ['Control+f', 'Escape'],
      ['Control+,', 'Escape'],
      ['Tab', 'Shift+Tab'],
    ] as const) {
      await page.keyboard.press(leave);
      // Without this wait, the key that leads back could be pressed while the editor still has the
      // focus.
      await expect.poll(isWriting).toBe(false);
      await page.keyboard.press(back);
      await expect.poll(isWriting).toBe(true);
      await page.keyboard.type('b');
    }
    // The caret stood between "a" and "c", so each of the three returns has to add its "b" there,
    // and a lost caret would change the order.
    expect(await composer.content()).toBe('abbbc');

    // A click puts the caret where it meets the text, also if the user has scrolled away from the old place.
    await page.keyboard.press('End');
    // The line breaks put the caret far below the first line, so scrolling to the top leaves it
    // behind. The click must win over that old place: "d" has to join the first line, and trim
    // then removes only the breaks.
    await composer.paste({ text: '\n', repeat: 30 });
    await page.keyboard.press('Tab');
    await view.editor.evaluate((editor) => editor.scrollTo(0, 0));
    await view.editor.click({ position: { x: 200, y: 10 } });
    await page.keyboard.type('d');
    expect((await composer.content()).trim()).toBe('abbbcd');
  });

  it('loses no text when Ctrl+Z is pressed elsewhere, and then still undoes it', async () => {
    const { page, model, view } = await userWithScriptedModel();
    model.reply('An answer.');
    await view.start('A question');
    await view.says('An answer.');
    await view.idle();
    const { keyboard } = page;
    const search = view.main.getByRole('search').locator('input');
    const texts = async () => [await view.editor.textContent(), await search.inputValue()];
    await view.editor.click();
    await keyboard.type('prompt');
    await keyboard.press('Control+f');
    await search.waitFor();
    // The search field is empty and has no step of its own. The browser must not take back the
    // prompt instead, where the user is not looking.
    await keyboard.press('Control+z');
    expect(await texts()).toEqual(['prompt', '']);

    await keyboard.insertText('word');
    await keyboard.press('Tab');
    // The next undo is pressed on a button, which has no text, so neither field may change.
    expect(await page.evaluate('document.activeElement.tagName')).toBe('BUTTON');
    await keyboard.press('Control+z');
    expect(await texts()).toEqual(['prompt', 'word']);
    await search.focus();
    await keyboard.press('Control+z');
    expect(await texts()).toEqual(['prompt', '']);
    await view.editor.focus();
    await keyboard.press('Control+z');
    expect(await texts()).toEqual(['', '']);
    // Redo follows the same rule: pressed on a button, it must not bring back the text of either
    // field.
    await view.main.getByRole('search').getByRole('button').last().focus();
    await keyboard.press('Control+Shift+z');
    expect(await texts()).toEqual(['', '']);

    // Behind a step of the second field, those of the first one would be out of reach.
    await page.evaluate(
      `document.body.insertAdjacentHTML('beforeend', '<form><textarea></textarea><textarea></textarea>')`,
    );
    const [first, second] = [page.locator('form textarea').first(), page.locator('form textarea').last()];
    for (const field of [first, second]) {
      await field.focus();
      await keyboard.insertText('text');
    }
    await first.focus();
    // Both presses happen in the first field. The latest step belongs to the second field and is
    // taken back first, which clears the way to the step of the first one.
    for (const _ of ['second', 'first']) await keyboard.press('Control+z');
    expect([await first.inputValue(), await second.inputValue()]).toEqual(['', '']);
  });

  it('puts a dropped file and a dropped text where they are dropped, whatever the caret was before', async () => {
    const { home, page } = await userWithScriptedModel();
    const composer = await ComposerView.of(page);
    const plan = join(home.makeFolder('a'), 'plan.md');
    writeFileSync(plan, '');
    await composer.editor.click();
    await page.keyboard.type('a');
    // The caret is behind "a" when the focus leaves. The file must still land at the start, where
    // it is dropped, and the "b" typed afterwards shows that the caret has moved behind the chip
    // and its blank.
    await composer.changeWindow('focusout');
    await composer.dropAtStart([plan]);
    await expect.poll(() => composer.content()).toBe('[plan.md] a');
    await composer.changeWindow('focusin');
    await page.keyboard.type('b');
    expect(await composer.content()).toBe('[plan.md] ba');
    // Tab takes the keyboard out of the editor, so this drop meets an editor without focus. Unlike
    // a file, the dropped text gets no blank behind it.
    await page.keyboard.press('Tab');
    await composer.dropAtStart([], 'Text');
    await expect.poll(() => composer.content()).toBe('Text[plan.md] ba');
  });

  it('treats each chip as one character, whatever keys are pressed', async () => {
    const { home, page } = await userWithScriptedModel();
    const composer = await ComposerView.of(page);
    const { keyboard } = page;
    const folder = home.makeFolder('a');
    const image = join(folder, 'a.png');
    writeFileSync(image, PNG, 'base64');
    writeFileSync(join(home.defaultWorkspace, 'a.md'), '');
    const random = randomNumbers(SEED);

    for (let round = 0; round < ROUNDS; round += 1) {
      // Typing over the selected content discards the previous round, so each round starts again
      // from three chips.
      await composer.editor.press('Control+a');
      await keyboard.type('@a.md');
      await page.getByRole('option', { name: 'a.md' }).click();
      await composer.dropAtStart([folder, image]);
      // Dropped files arrive late. The model below starts with all three chips in place, so the
      // edits must not begin before the picture is there.
      await composer.editor.getByRole('img').waitFor();

      let text: PlainText = ['# # # ', ''];
      const done: string[] = [];
      for (let count = 0; count < 30; count += 1) {
        // Only the first round follows the script, and only for its eleven entries; after them
        // find returns undefined and the random choice takes over. The script leads from '# # # |'
        // to '###|', and at last to 'x|###x'.
        const scripted = round === 0 ? EDITS.find(([keys]) => keys === TOUCHING_CHIPS[count]) : undefined;
        const [keys, effect] = scripted ?? EDITS[random(EDITS.length)] ?? EDITS[0];
        // The text before each edit is recorded with its keys, and a failing comparison prints the
        // whole list, enough to repeat the steps by hand.
        done.push(`${JSON.stringify(text.join('|'))} ${keys}`);
        for (const key of keys.split(' ')) {
          if (key.startsWith('ime:')) await composer.compose(key.slice('ime:'.length));
          else await (key === '你' ? keyboard.insertText(key) : keyboard.press(key));
        }
        text = effect(text);
        // The lazy pattern turns each of two touching chips into its own "#", where a greedy one
        // would merge them. The caret itself is not compared, but a wrong one shows as soon as a
        // later edit inserts or deletes at it.
        expect((await composer.content()).replace(/\[.*?]/g, '#'), done.join('\n')).toBe(text.join(''));
      }
    }
  });
});
