/*
 * Checks that the file tree and the previews of the side panel agree with the disk, whether the
 * agent, a command or another program changes the files. The tests write into the default
 * workspace directly or let a scripted model run tools there, and then wait for the panel to
 * follow. Model replies are queued before the message that uses them. Where a view has been
 * scrolled, its place is read before and after the change, since an update must not move the
 * reader.
 */
import { appendFileSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { userWithScriptedModel } from '../session/testing/scripted-user.ts';
import { recordingBrowser } from '../settings/testing/recording-browser.ts';
import { PanelView } from './testing/panel-view.ts';
import { fixture } from './testing/sample-files.ts';
import { edited } from './testing/zip-writer.ts';

/**
 * Each name breaks when it is treated as something other than a plain name: `#` would end a URL's
 * path, `%41.txt` would decode to `A.txt`, `-rf.txt` looks like options to a command, and `<b>` is
 * a tag in HTML. The index of a name is also the content of its file, so a preview of the wrong
 * file is noticed.
 */
const ODD_NAMES = ['a#b.txt', '100%.txt', '%41.txt', `it's "so".txt`, '-rf.txt', 'two\nlines.txt', '<b>报告.txt'];

it('shows unusual names and a link loop, and follows the files that the agent writes and deletes', async () => {
  const system = recordingBrowser();
  const { home, program, workspace, page, model, view } = await userWithScriptedModel(system.options);
  await program.request('halden:updatePermissionMode', { workspaceId: workspace.id, mode: 'allow' });
  const odd = join(home.defaultWorkspace, 'odd');
  mkdirSync(odd);
  for (const [index, name] of ODD_NAMES.entries()) writeFileSync(join(odd, name), `content ${index}`);
  // `up` leads back to the folder that contains `odd`, so following it would never end. `self`
  // points to itself and can't be resolved at all.
  symlinkSync('..', join(odd, 'up'));
  symlinkSync('self', join(odd, 'self'));
  // Both replies must be queued before the message goes out. Waiting for the idle state keeps the
  // next message from falling into the turn that is still running.
  const run = async (command: string) => {
    model.reply([{ call: 'bash', input: { command } }], `Ran ${command}`);
    await view.send('Go');
    await view.says(`Ran ${command}`);
    await view.idle();
  };
  model.reply('Ready.');
  await view.start('Files');
  await view.says('Ready.');

  const panel = new PanelView(page);
  await panel.open();
  await panel.add('文件');
  await panel.file('odd').dblclick();
  for (const [index, name] of ODD_NAMES.entries()) {
    await panel.file(name).click();
    await panel.region.getByText(`content ${index}`).waitFor();
  }
  // Seven names and two more make nine; a tree that followed `up` into its own parent would have
  // further rows.
  expect(await panel.region.getByRole('treeitem').count()).toBe(ODD_NAMES.length + 2);
  await panel.button('返回').click();
  // The last file clicked was index 6, so going back has to show the one before it, whose name
  // contains a line break.
  await panel.region.getByText('content 5').waitFor();

  await panel.file('a#b.txt').click({ button: 'right' });
  await page.getByRole('menuitem', { name: '复制绝对路径' }).click();
  await expect.poll(() => page.evaluate('navigator.clipboard.readText()')).toBe(join(odd, 'a#b.txt'));
  await panel.file('-rf.txt').click({ button: 'right' });
  await page.getByRole('menuitem', { name: '在文件管理器中显示' }).click();
  // The file manager gets the folder of the file, not the file itself.
  expect(await system.opened()).toBe(odd);

  await run('mkdir -p out/deep && echo fresh > out/deep/new.txt && touch a.log && rm odd/100%.txt');
  await panel.file('a.log').waitFor();
  await panel.file('100%.txt').waitFor({ state: 'detached' });
  await panel.file('out').click();
  // From `out`, the keys move down to `deep`, open it, step into it to `new.txt`, and open that
  // file.
  for (const key of ['ArrowDown', 'ArrowRight', 'ArrowRight', 'Enter']) await page.keyboard.press(key);
  await panel.shows('new.txt');
  await panel.region.getByText('fresh').waitFor();
  // Changes the file while its preview is open; no click follows, so the preview has to update by
  // itself.
  await run('echo rewritten > out/deep/new.txt');
  await panel.region.getByText('rewritten').waitFor();

  model.reply([{ call: 'write', input: { filePath: '.gitignore', content: '*.log\n' } }], 'Ignored.');
  await view.send('Ignore');
  await panel.file('a.log').waitFor({ state: 'detached' });
  await panel.button('显示 ignored 文件').click();
  await panel.file('a.log').waitFor();

  // Ctrl+F opens the search of the part that the user used last.
  await page.keyboard.press('Control+f');
  await page.keyboard.type('NEW');
  // The search ignores case and keeps the folders above a match, so `NEW` leaves three rows
  // although just the last one matches.
  await expect.poll(() => panel.region.getByRole('treeitem').allInnerTexts()).toEqual(['out', 'deep', 'new.txt']);
  expect(await view.main.getByRole('search').count()).toBe(0);
  await page.keyboard.press('Escape');
  await panel.file('a.log').waitFor();
  await view.editor.click();
  await page.keyboard.press('Control+f');
  await view.main.getByRole('search').waitFor();
});

it('lists all files that commands and other programs write, and shows the results of a search from the first one', async () => {
  const { home, program, workspace, page, model, view } = await userWithScriptedModel();
  await program.request('halden:updatePermissionMode', { workspaceId: workspace.id, mode: 'allow' });
  const panel = new PanelView(page);
  model.reply('Ready.');
  await view.start('Files');
  await view.says('Ready.');
  await panel.open();
  await panel.add('文件');

  // Creates 30 folders with 10 files each in one command. Waiting for `part-39` shows that the
  // list of changes was followed to its last folder.
  const command =
    'for n in $(seq 10 39); do mkdir -p site/part-$n; for m in $(seq 10); do touch site/part-$n/$m.txt; done; done';
  model.reply(
    [{ call: 'write', input: { filePath: '.gitignore', content: '*.log\n' } }],
    [{ call: 'bash', input: { command } }],
    'Written.',
  );
  await view.send('Write');
  await panel.file('site').click();
  await panel.file('part-39').waitFor();

  // In a folder of more than 2000 entries, the agent server doesn't notice what a command changes.
  const large = Array.from({ length: 2500 }, (_, index) => `large/${index}.txt`);
  mkdirSync(join(home.defaultWorkspace, 'large'));
  for (const name of large) writeFileSync(join(home.defaultWorkspace, name), '');
  await panel.button('刷新').click();
  await panel.file('large').click();
  model.reply([{ call: 'bash', input: { command: 'mv large/0.txt large/0-renamed.txt' } }], 'Renamed.');
  await view.send('Rename');
  await panel.file('0-renamed.txt').waitFor();
  // Needs no wait: the new name is already shown, so the folder has been read again.
  expect(await panel.file('0.txt').count()).toBe(0);

  // The results of a search are shown from the first one, and afterwards the place before it.
  await panel.region.getByRole('tree').press('End');
  await panel.file('.gitignore').waitFor();
  await page.keyboard.press('Control+f');
  await page.keyboard.type('9.txt');
  await panel.file('large').waitFor();
  await page.keyboard.press('Escape');
  await panel.file('.gitignore').waitFor();
  await panel.region.getByRole('tree').press('Home');
  // A second click on the open folder closes it, which takes its 2500 rows out of the tree for the
  // steps below.
  await panel.file('large').click();

  await panel.add('画板');
  await panel.shows('新画板.vboard');
  // Written while the board is in front of the tree. Going back to the tree has to show the new
  // text file without a press on the refresh button, while `*.log` in `.gitignore` still hides the
  // other one.
  for (const name of ['outside.log', 'outside.txt']) writeFileSync(join(home.defaultWorkspace, name), '');
  await panel.button('全部文件').click();
  await panel.file('outside.txt').waitFor();
  await panel.file('新画板.vboard').waitFor();
  expect(await panel.file('outside.log').count()).toBe(0);
});

it('keeps an open preview current, whoever changes the file', async () => {
  const { home, page, model, view } = await userWithScriptedModel();
  const panel = new PanelView(page);
  const file = (name: string) => join(home.defaultWorkspace, name);
  // The comment of 300,000 spaces makes the file large without changing the picture. Widths 50 and
  // 90 have two digits each, so both versions have the same length and the size can't tell them
  // apart.
  const picture = (width: number) =>
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="40"><!--${' '.repeat(300_000)}--></svg>`;
  const lines = Array.from({ length: 300 }, (_, index) => `line ${index}`).join('\n');
  writeFileSync(file('run.log'), lines);
  writeFileSync(file('large.svg'), picture(50));
  model.reply('Ready.');
  await view.start('Files');
  await view.says('Ready.');
  await panel.open();
  await panel.add('文件');

  await panel.file('run.log').click();
  const text = panel.region.locator('pre');
  await text.hover();
  await page.mouse.wheel(0, 2000);
  const place = () => text.evaluate(({ scrollTop }) => scrollTop);
  await expect.poll(place).toBe(2000);
  appendFileSync(file('run.log'), '\nadded from outside');
  await text.getByText('added from outside').waitFor({ state: 'attached' });
  // The line was added below the place of the reader, so the view must neither jump to the end nor
  // return to the top.
  expect(await place()).toBe(2000);

  rmSync(file('run.log'));
  await panel.region.getByRole('heading', { name: '文件不存在' }).waitFor();
  expect(await page.locator('.hud-toast').count()).toBe(0);
  // The preview was never closed, so it has to recover from the missing file when one with the
  // same name appears.
  writeFileSync(file('run.log'), 'back again');
  await text.getByText('back again').waitFor();

  // A script may add rows every second while the user reads.
  const rows = Array.from({ length: 300 }, (_, index) => `${index},row ${index}`).join('\n');
  writeFileSync(file('table.csv'), rows);
  await panel.button('刷新').click();
  await panel.file('table.csv').click();
  const table = panel.region.getByRole('table');
  await table.hover();
  await page.mouse.wheel(0, 1000);
  // The element around the table scrolls, not the table itself.
  const tablePlace = () => table.evaluate(({ parentElement }) => parentElement?.scrollTop);
  await expect.poll(tablePlace).toBe(1000);
  // `replace` changes the first match alone, which is in row 40, and both texts have the same
  // length.
  writeFileSync(file('table.csv'), rows.replace('row 40', 'new 40'));
  await table.getByText('new 40').waitFor();
  expect(await tablePlace()).toBe(1000);

  const report = (text: string) => {
    const added = `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`.repeat(100);
    // `$&` puts the matched `<w:body>` back, so the 100 paragraphs follow directly after the
    // opening tag. They make the document long enough to scroll.
    return edited(fixture('report.docx'), { 'word/document.xml': (xml) => xml.replace('<w:body>', `$&${added}`) });
  };
  const deck = (text: string) =>
    edited(fixture('review.pptx'), { 'ppt/slides/slide1.xml': (xml) => xml.replace('经营回顾', text) });
  const frame = panel.region.frameLocator('section iframe');
  // Rounded because a scroll position can be a fraction of a pixel, which would make the exact
  // comparison below unreliable.
  const readPlace = () => frame.locator('html').evaluate((root) => Math.round(Reflect.get(root, 'scrollTop')));
  for (const [name, contentWith] of [
    ['report.docx', report],
    ['review.pptx', deck],
  ] as const) {
    writeFileSync(file(name), contentWith('Draft'));
    await panel.button('刷新').click();
    await panel.file(name).click();
    await frame.getByText('Draft').first().waitFor();
    // Both slides fit into the panel.
    await panel.region
      .locator('section iframe')
      .evaluate((element) => Reflect.get(element, 'style').setProperty('height', '150px', 'important'));
    await frame.locator('html').evaluate((root) => Reflect.set(root, 'scrollTop', 200));
    const before = await readPlace();
    // The browser limits the position to what the content allows. Without a real distance from the
    // top, a preview that jumped back to 0 could pass unnoticed.
    expect(before).toBeGreaterThan(100);
    writeFileSync(file(name), contentWith('Final'));
    await frame.getByText('Final').first().waitFor();
    expect(await readPlace()).toBe(before);
  }

  await panel.file('large.svg').click();
  // The natural width comes from the picture's own data, not from its layout in the panel, so 90
  // proves that the new file was loaded.
  const shownWidth = () => panel.region.locator('section img').evaluate((image) => Reflect.get(image, 'naturalWidth'));
  await expect.poll(shownWidth).toBe(50);
  writeFileSync(file('large.svg'), picture(90));
  await expect.poll(shownWidth).toBe(90);
});
