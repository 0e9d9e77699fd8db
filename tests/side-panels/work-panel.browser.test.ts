/*
 * Drives the program's real window to check the side panel: which pages it keeps, who has the
 * keyboard, and when a page is loaded, sent or given up. A scripted model supplies the links that
 * most tests click, and the local site records what the pages then request. A web page lives in a
 * `page-view` element with a document of its own, so the window can only tell that this element
 * has the focus, while the site's records prove what was typed or reloaded. Much of this happens
 * with a delay, so the tests poll for a state before they send the next key, which could otherwise
 * land elsewhere.
 */
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { until } from '../../shared/testing/until.ts';
import { gate, userWithScriptedModel } from '../session/testing/scripted-user.ts';
import { SettingsWindow } from '../testing/settings-window.ts';
import { WorkSidebar } from '../testing/work-sidebar.ts';
import { formSite } from './testing/form-site.ts';
import { PanelView } from './testing/panel-view.ts';

it('opens a link, a file, an artifact and a new board; another session closes all but the link', async () => {
  const { home, program, workspace, page, model, view, work } = await userWithScriptedModel();
  // Nothing in this test answers a permission question, so the mode is set before the model calls
  // `write`.
  await program.request('halden:updatePermissionMode', { workspaceId: workspace.id, mode: 'allow' });
  const site = await formSite();
  const panel = new PanelView(page);
  writeFileSync(join(home.defaultWorkspace, 'notes.txt'), 'My notes');
  // The first reply answers Other, and the `write` call answers Report. The text with the link
  // comes from `otherwise`, once the scripted replies are used up.
  model.reply('Nothing.', [{ call: 'write', input: { filePath: 'report.md', content: '# Margins' } }]);
  model.otherwise = `See [the site](${site.url}/one).`;
  await view.start('Other');
  await view.says('Nothing.');
  await view.start('Report');
  await view.says('the site');
  await view.idle();
  // Lists the names of everything the window has loaded so far. It is kept as a string and
  // evaluated twice, to show that the panel's code is fetched only when the panel is first needed.
  const loadedCode = `performance.getEntriesByType('resource').map(({ name }) => name).join()`;
  expect(await page.evaluate(loadedCode)).not.toContain('/work-panel-');

  await view.main.getByRole('link', { name: 'the site' }).click();
  await panel.shows('Page one');
  await panel.tabView.waitFor();
  expect(await page.evaluate(loadedCode)).toContain('/work-panel-');
  await panel.add('文件');
  await panel.file('notes.txt').click();
  await panel.region.getByText('My notes').waitFor();
  // `tabView` matches visible views only, so this waits until no view is seen, whether it was
  // removed or merely hidden.
  await panel.tabView.waitFor({ state: 'detached' });
  await view.main.getByRole('button', { name: '查看全部产物' }).click();
  await panel.shows('产物');
  await panel.button('report.md').click();
  await panel.region.getByRole('heading', { name: 'Margins' }).waitFor();
  await panel.button('关闭 report.md').click();
  // The page of `report.md` was just closed, so its heading can only come back if this event opens
  // it again.
  await page.evaluate(`dispatchEvent(new CustomEvent('artifact:focus', { detail: { path: 'report.md' } }))`);
  await panel.region.getByRole('heading', { name: 'Margins' }).waitFor();
  await panel.add('画板');
  await panel.shows('新画板.vboard');
  expect(existsSync(join(home.defaultWorkspace, '新画板.vboard'))).toBe(true);
  // A file that a turn has only changed stays listed beside what the session delivers.
  await view.main.getByRole('button', { name: '查看全部产物' }).click();
  const rows = panel.region.getByRole('listitem');
  // The middle entry is the heading of the second group, which is a list item too.
  await expect.poll(() => rows.allInnerTexts()).toEqual(['新画板.vboard', '其他改动的文件', 'report.md']);
  expect(await panel.pageTitles()).toEqual(['Page one', 'notes.txt', '产物', 'report.md', '新画板.vboard']);
  await view.editor.click();
  // The button must not take the focus from the composer. The keys that follow go to whatever has
  // the focus, so the word `draft` in the composer proves it.
  await panel.button('向左滚动标签页').click();
  await page.keyboard.type('draft');
  await expect.poll(() => view.editor.innerText()).toBe('draft');

  await panel.button('面板全屏').click();
  await view.editor.waitFor({ state: 'hidden' });
  await panel.button('退出全屏').click();
  await view.open('Other');
  await panel.region.waitFor({ state: 'hidden' });
  await view.open('Report');
  await panel.shows('Page one');
  await panel.tabView.waitFor();
  expect(await panel.pageTitles()).toEqual(['Page one']);

  // The view follows the panel's edge, and the width is kept after a reload.
  await work.resize(1400, 800);
  await panel.region.getByRole('separator').hover();
  await page.mouse.down();
  await page.mouse.move(100, 400, { steps: 3 });
  await page.mouse.up();
  const leftEdges = async () => [(await panel.region.boundingBox())?.x, (await panel.tabView.boundingBox())?.x];
  // The pointer went to 100, but the panel stops at 650, which leaves it 750 of the window's 1400.
  // The view begins one pixel further in.
  await expect.poll(leftEdges).toEqual([650, 651]);
  // The stored width is 800 although only 750 are shown, so the two values must not be taken for
  // one another.
  expect(await page.evaluate(`localStorage.getItem('halden.filesPanel.width')`)).toBe('800');

  // In a window without room for both, only one of them is shown.
  await work.resize(400, 600);
  // The panel now covers the window from its left edge, and the view's offset of one pixel is gone
  // as well.
  await expect.poll(leftEdges).toEqual([0, 0]);
  await view.editor.waitFor({ state: 'hidden' });
  await panel.button('关闭 Page one').click();
  await panel.region.waitFor({ state: 'hidden' });
  await view.editor.waitFor();
  // This locator lacks `:visible`, so the element itself has to be gone. A view that was only
  // hidden would fail here.
  await page.locator('page-view').waitFor({ state: 'detached' });
});

it('says in full screen that the agent waits for an answer, and leads to the question', async () => {
  const { page, model, view } = await userWithScriptedModel();
  const panel = new PanelView(page);
  const asking = gate();
  const questions = [{ question: 'Which colour?', options: [{ label: 'Blue' }] }];
  // The model stops at the gate before it asks, which gives the test time to reach full screen
  // while there is no question yet.
  model.reply([asking, { call: 'question', input: { questions } }]);
  await view.start('Ask me');
  await panel.open();
  await panel.button('面板全屏').click();
  await view.editor.waitFor({ state: 'hidden' });
  // `count` does not wait, so this check means something only while the gate is still closed.
  expect(await panel.button('等待你的答复').count()).toBe(0);
  asking.open();
  await panel.button('等待你的答复').click();
  // The answer may match by its role and by its text at once, and a locator that matches several
  // elements cannot be waited for without `first`.
  await view.main.getByRole('button', { name: 'Blue' }).or(view.main.getByText('Blue')).first().waitFor();
  // This button is offered again only when full screen has ended, so the click has both left it
  // and led to the question.
  await panel.button('面板全屏').waitFor();
  expect(await panel.button('等待你的答复').count()).toBe(0);
});

it('keeps a tab when the window is reloaded, and closes it with its session', async () => {
  const { program, page, model, view, work } = await userWithScriptedModel();
  const site = await formSite();
  const panel = new PanelView(page);
  const sidebar = new WorkSidebar(program);
  model.reply(`See [the site](${site.url}/one).`);
  await view.start('Report');
  await view.main.getByRole('link', { name: 'the site' }).click();
  await panel.shows('Page one');
  await view.idle();

  await work.reload();
  await work.sidebar.getByRole('button', { name: '展开', exact: true }).click();
  // No link is clicked after the reload, so the page can only come from the tab that was kept.
  await view.open('Report');
  await panel.open();
  await panel.shows('Page one');
  await panel.tabView.waitFor();

  // There is just one session, so the attribute can be read without choosing among several.
  const id = await sidebar.root.locator('[data-session-id]').getAttribute('data-session-id');
  await sidebar.chooseForSession(String(id), '删除会话');
  await sidebar.dialog.getByRole('button', { name: '确认' }).click();
  await page.locator('page-view').waitFor({ state: 'detached' });
});

it("works with the toolbar's buttons, and explains why a page cannot be reached", async () => {
  const { home, page, model, view } = await userWithScriptedModel();
  const site = await formSite();
  const panel = new PanelView(page);
  // In a URL, a bare `#` begins the fragment and would cut this name to `a `. The typed path
  // therefore has to be encoded before it is loaded.
  const file = join(home.defaultWorkspace, 'a #1.html');
  writeFileSync(file, '<title>Local page</title>');
  const go = async (text: string) => {
    await panel.address.fill(text);
    await panel.address.press('Enter');
  };
  model.reply('Ready.');
  await view.start('Browse');
  await panel.open();
  await panel.add('浏览器');
  // The user can type the address at once.
  await panel.address.and(page.locator(':focus')).waitFor();
  // `insertText` writes to whatever has the focus, whereas `fill` would focus the field itself and
  // hide a missing focus.
  await page.keyboard.insertText(`${site.url}/one`);
  await page.keyboard.press('Enter');
  await panel.shows('Page one');
  await go(file);
  await panel.shows('Local page');
  await panel.button('后退').click();
  await panel.shows('Page one');
  // The address has to follow the way back too, and may change a moment after the title.
  await expect.poll(() => panel.address.inputValue()).toBe(`${site.url}/one`);

  const failure = panel.region.getByRole('alert');
  await go(`${site.url}/broken`);
  await failure.getByText('无法连接到 127.0.0.1').waitFor();
  // The message takes the place of the page, so no view may remain visible over it.
  await panel.tabView.waitFor({ state: 'detached' });
  await failure.getByRole('button', { name: '修改地址' }).click();
  // Nothing clears the field first. The button must have focused it and selected the failed
  // address, or the two addresses would be joined.
  await page.keyboard.insertText(`${site.url}/two`);
  await page.keyboard.press('Enter');
  await panel.shows('Page two');
  await panel.tabView.waitFor();

  await go(`${site.url}/empty`);
  await failure.getByText('服务器已响应').waitFor();
  // Status 500 is an answer even without a body, so the message must not claim that the server was
  // out of reach.
  expect(await failure.innerText()).not.toContain('无法连接');
  await go(`${site.url}/three`);
  await panel.shows('Page three');

  await go('/no/such.html');
  await failure.getByText('找不到此文件').waitFor();
  expect(await panel.address.inputValue()).toBe('/no/such.html');
  await failure.getByRole('button', { name: '重新加载' }).click();
  await failure.waitFor({ state: 'detached' });
  // The missing file never became a page. A reload therefore returns to the last one that loaded,
  // `/three`, and the address changes back with it.
  await expect.poll(() => panel.address.inputValue()).toBe(`${site.url}/three`);

  // A slow page arrives after the click into the field. What is typed then replaces its address.
  await go(`${site.url}/ordered`);
  // The request has to be at the site before `answerOrder` is called, as that function does
  // nothing earlier.
  await expect.poll(() => site.visited).toContain('/ordered');
  await panel.address.click();
  site.answerOrder();
  await panel.shows('Ordered');
  // The click has selected the old address, and the arrival of the page must not undo this, or the
  // typed text would be added to the address.
  await page.keyboard.type(`${site.url}/two`);
  await page.keyboard.press('Enter');
  await panel.shows('Page two');
});

it('asks before a link leads away from a page that warns of lost text', async () => {
  const { page, panel, site } = await userInField('/wiki', 'Wiki');
  await page.keyboard.type('Half a letter');
  // The link fills the top fifth of the page, so the click aims near the corner. A click in the
  // middle would land in the text instead.
  const follow = () => panel.tabView.click({ position: { x: 20, y: 10 } });
  await follow();
  await answerBox(page, '取消');
  expect(site.visited).not.toContain('/one');
  // The first answer must leave both the page and its warning in place, so the same click has to
  // ask again.
  await follow();
  await answerBox(page, '放弃并继续');
  await panel.shows('Page one');
});

it('sends no order twice when its site answers just after the key for a reload', async () => {
  const { page, panel, site, view } = await userInField('/order', 'Order');
  await page.keyboard.type('Two tickets');
  await page.keyboard.press('Enter');
  // Only now is the order under way with its answer held back, which is the moment at which a
  // reload could send it again.
  await expect.poll(() => site.visited).toContain('/ordered');
  // The page would get the key first, which has no document that could answer it.
  await view.editor.click();
  await page.keyboard.press('F5');
  site.answerOrder();
  await panel.shows('Ordered');
  await panel.button('刷新').click();
  await page.getByRole('dialog', { name: '再次提交表单？' }).waitFor();
  // Neither the key nor the button has sent anything: the key came before the answer, and the
  // button's reload still waits for the dialog.
  expect(site.visited.filter((path) => path === '/ordered')).toHaveLength(1);
});

it('what is typed for a web page never goes to the composer after its menu or its address was closed again', async () => {
  const { page, panel, site, view } = await userInField('/feedback', 'Feedback');
  // The word `secret` is typed in three pieces, `sec`, `r` and `et`, with the menu and the address
  // field in between. The site receives it whole only if the page gets the keyboard back both
  // times.
  await page.keyboard.type('sec');
  await panel.button('打开页面').click();
  await page.getByRole('menu').waitFor();
  const { x, y, width, height } = (await panel.tabView.boundingBox()) ?? expect.fail('No page');
  // A locator's click waits while another element would receive it. This click goes to the place
  // at once, as it is meant to close the open menu.
  await page.mouse.click(x + width / 2, y + height / 2);
  await page.getByRole('menu').waitFor({ state: 'detached' });
  await page.keyboard.type('r');
  await panel.address.click();
  await page.keyboard.press('Escape');
  // The page gets the focus back with a delay, and keys typed before that would miss it.
  await expect.poll(() => page.evaluate('document.activeElement.localName')).toBe('page-view');
  await page.keyboard.type('et');
  await page.keyboard.press('Enter');
  await expect.poll(() => site.submitted).toEqual(['secret']);
  expect(await view.editor.innerText()).toBe('');
});

it("the keys for a new chat and a reload, pressed in a tab's page or in the composer, leave what the user has typed in another page", async () => {
  const { page, model, view } = await userWithScriptedModel();
  const site = await formSite();
  const panel = new PanelView(page);
  model.reply(`See [the form](${site.url}/) and [the site](${site.url}/one).`);
  await view.start('Report');
  await view.main.getByRole('link', { name: 'the form' }).click();
  await panel.shows('Order form');
  // A page has the keyboard once its link was clicked, also while the panel opens for the first time.
  const focused = () => page.evaluate('document.activeElement.localName');
  await expect.poll(focused).toBe('page-view');
  await panel.tabView.click({ position: { x: 80, y: 10 } });
  // The press is counted by the page's own script, so it proves that the click went through to the
  // page.
  await expect.poll(() => site.presses).toBe(1);
  // The field follows the place of the press.
  await page.keyboard.press('Tab');
  await page.keyboard.insertText('Ada');

  await view.main.getByRole('link', { name: 'the site' }).click();
  await panel.shows('Page one');
  await expect.poll(focused).toBe('page-view');
  // Pressed in a page, this key must leave the panel and its focus alone. The reloads below depend
  // on both.
  await page.keyboard.press('Control+n');
  const loads = () => site.visited.filter((path) => path === '/one').length;
  // The click on the link was the first load of `/one`, so the first reload makes it two.
  for (const [key, count] of [
    ['Control+r', 2],
    ['F5', 3],
  ] as const) {
    await page.keyboard.press(key);
    await expect.poll(loads).toBe(count);
  }

  // The page also has the keyboard once its address was entered, and once its tab was chosen.
  await panel.address.fill(`${site.url}/one`);
  await page.keyboard.press('Enter');
  await expect.poll(loads).toBe(4);
  await expect.poll(focused).toBe('page-view');
  await page.keyboard.press('Control+r');
  await expect.poll(loads).toBe(5);
  // A change of tabs must not load anything: the count stands at five here, and the next reload
  // has to make it exactly six.
  await panel.button('Order form').click();
  await panel.shows('Order form');
  await panel.button('Page one').click();
  await panel.shows('Page one');
  await expect.poll(focused).toBe('page-view');
  await page.keyboard.press('Control+r');
  await expect.poll(loads).toBe(6);

  // The same keys try a failed page again. Its address has the keyboard then.
  const failure = panel.region.getByRole('alert');
  const tries = () => site.visited.filter((path) => path === '/broken').length;
  await panel.address.fill(`${site.url}/broken`);
  await page.keyboard.press('Enter');
  await failure.waitFor();
  await expect.poll(focused).toBe('input');
  for (const key of ['Control+r', 'F5']) {
    // The browser may try a broken connection again by itself, so the test asks for more requests
    // than before and not for an exact number.
    const before = tries();
    await page.keyboard.press(key);
    await expect.poll(tries).toBeGreaterThan(before);
    await failure.waitFor();
    await expect.poll(focused).toBe('input');
  }
  await panel.address.fill(`${site.url}/one`);
  await page.keyboard.press('Enter');
  await panel.shows('Page one');
  await expect.poll(focused).toBe('page-view');
  await page.keyboard.press('Control+r');
  // The address entered above was the seventh load, and this key makes the eighth.
  await expect.poll(loads).toBe(8);

  // After a prompt the keyboard stays in the composer, and the user wants to see what has changed in the page.
  await view.editor.click();
  await page.keyboard.insertText('Next');
  await page.keyboard.press('Control+r');
  await expect.poll(loads).toBe(9);
  // The text continues without a click, so `Next step` comes out in one piece only if the reload
  // left the focus in the composer.
  await page.keyboard.insertText(' step');
  expect(await view.editor.innerText()).toContain('Next step');
  // The same key, now pressed in the composer, does start a new chat, and the panel goes with the
  // session.
  await page.keyboard.press('Control+n');
  await panel.region.waitFor({ state: 'detached' });
  await page.getByRole('complementary').getByText('Report').click();

  await panel.button('Order form').click();
  await panel.tabView.click({ position: { x: 80, y: 10 } });
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  // `Ada` was typed before all the reloads of the other page and before the new chat. It arrives
  // only if the form's page was never loaded again.
  await expect.poll(() => site.submitted).toEqual(['Ada']);
});

it('a tab that a page opens has the keyboard, so that a sign-in does not go to the prompt', async () => {
  const { page, model, view } = await userWithScriptedModel();
  const site = await formSite();
  const panel = new PanelView(page);
  model.reply(`See [the shop](${site.url}/opener).`);
  await view.start('Report');
  await view.main.getByRole('link', { name: 'the shop' }).click();
  await panel.shows('Opener');
  // The link fills the whole page and asks for a new tab, so a click in the middle opens the form
  // beside this page.
  await panel.tabView.click();
  await panel.shows('Order form');
  await expect.poll(() => page.evaluate('document.activeElement.localName')).toBe('page-view');

  // The page keeps it when the user makes room for it.
  await page.getByRole('button', { name: '收起', exact: true }).first().click();
  await page.getByRole('separator', { name: '调整面板宽度' }).click();
  // These clicks land on controls of the window, each of which could take the focus from the page.
  for (const name of ['面板全屏', '退出全屏']) await panel.button(name).click();
  expect(await page.evaluate('document.activeElement.localName')).toBe('page-view');

  // Not even when the page has lost the keyboard, as to the agent.
  await page.evaluate('document.activeElement.blur()');
  // After `blur` no element has the focus. Keys typed in that state must not be passed on to the
  // composer.
  await page.keyboard.type('password');
  expect(await view.editor.innerText()).toBe('');
  // The corner of the text is clicked because its middle could hit the link. With this click the
  // user turns to the chat, so typing may reach the composer again.
  await view.main.getByText('See the shop').click({ position: { x: 2, y: 2 } });
  await page.keyboard.type('Thanks');
  expect(await view.editor.innerText()).toBe('Thanks');
});

it('a failed step of a sign-in gives the keyboard neither to the address nor to the prompt', async () => {
  const { page, model, view } = await userWithScriptedModel();
  const site = await formSite();
  const panel = new PanelView(page);
  model.reply(`[Sign in](${site.url}/sign-in) first.`);
  await view.start('Report');
  await view.main.getByRole('link', { name: 'Sign in' }).click();
  await panel.shows('Sign in');
  await panel.tabView.click();
  await page.keyboard.type('Ada');
  // This requests `/broken?name=Ada`, so the failure comes from a step within the page and not
  // from an address that the user entered.
  await page.keyboard.press('Enter');
  await panel.region.getByRole('alert').waitFor();
  // The address field would take the keyboard one frame later.
  await page.evaluate('new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))');
  await page.keyboard.type('password');
  // Had the field taken the keyboard, `password` would stand in it. It must hold just the address
  // that failed.
  expect(await panel.address.inputValue()).toBe(`${site.url}/broken?name=Ada`);
  expect(await view.editor.innerText()).toBe('');
});

it('a new chat from the composer keeps the open page, which asks before a reload sends its form again', async () => {
  const { page, model, view } = await userWithScriptedModel();
  const site = await formSite();
  const panel = new PanelView(page);
  model.reply(`Open [the ticket](${site.url}/ticket).`);
  await view.start('Report');
  await view.main.getByRole('link', { name: 'the ticket' }).click();
  await panel.shows('Ticket');
  await panel.tabView.click();
  await page.keyboard.type('Broken lamp');
  await page.keyboard.press('Enter');
  await panel.shows('Page saved');
  const question = page.getByRole('dialog', { name: '再次提交表单？' });
  // The number counts the requests to `/saved` so far. The user's own submission is the first, two
  // refusals leave it at one, and the consent makes it two.
  for (const [reload, answer, sent] of [
    [() => page.keyboard.press('F5'), '取消', 1],
    [() => page.keyboard.press('Control+r'), '取消', 1],
    [() => panel.button('刷新').click(), '再次提交', 2],
  ] as const) {
    await reload();
    await question.getByRole('button', { name: answer }).click();
    // The dialog has to be gone before the next round, whose key would otherwise go to it.
    await question.waitFor({ state: 'detached' });
    await expect.poll(() => site.visited.filter((path) => path === '/saved').length).toBe(sent);
  }

  await view.editor.click();
  await page.keyboard.press('Control+n');
  await panel.region.waitFor({ state: 'detached' });
  await page.getByText('Report', { exact: true }).first().click();
  await panel.shows('Page saved');
  // The count is still two, so the page was kept while the new chat was open and was not requested
  // again.
  expect(site.visited.filter((path) => path === '/saved')).toHaveLength(2);

  // A dialog would stay in front of the new chat.
  const dialog = page.getByRole('dialog');
  for (const open of [
    () => new SettingsWindow(page).open('账户管理'),
    () => page.getByRole('button', { name: '搜索会话' }).click(),
  ]) {
    // The key has left the session at the end of the previous round, so each round has to return
    // to it first.
    await page.getByText('Report', { exact: true }).first().click();
    await panel.shows('Page saved');
    await open();
    // One dialog must be open before the key is pressed, or its absence afterwards would prove
    // nothing.
    await expect.poll(() => dialog.count()).toBe(1);
    await page.keyboard.press('Control+n');
    await panel.region.waitFor({ state: 'detached' });
    await expect.poll(() => dialog.count()).toBe(0);
  }
});

it('whatever would end a page asks first while it holds text of the user that it has not sent', async () => {
  const { program, page, model, view } = await userWithScriptedModel();
  const site = await formSite();
  const panel = new PanelView(page);
  model.reply(`[Tell us](${site.url}/feedback) what you think.`);
  await view.start('Report');
  await view.main.getByRole('link', { name: 'Tell us' }).click();
  await panel.shows('Feedback');
  await panel.tabView.click();
  // `Tha`, `n` and `ks` are typed between the attempts to end the page. The site gets `Thanks` at
  // the end only if none of them cost the text or the keyboard.
  await page.keyboard.type('Tha');

  // The user closes its tab by mistake, from another one.
  await panel.add('浏览器');
  await panel.shows('新建标签页');
  const closeFeedback = panel.button('关闭 Feedback');
  await panel.region.getByText('Feedback', { exact: true }).hover();
  // Playwright takes an element with zero opacity for visible. `checkVisibility` with this option
  // does not, so it tells when the hover has revealed the button.
  const isSeen = () => closeFeedback.evaluate((button) => button.checkVisibility({ opacityProperty: true }));
  await expect.poll(isSeen).toBe(true);
  await closeFeedback.click();
  await page.getByRole('button', { name: '继续填写' }).click();
  await panel.shows('Feedback');
  // Declining must bring the page to the front and give it the keyboard, as the next letter is
  // typed without a click.
  await page.locator('page-view:focus').waitFor();
  await page.keyboard.type('n');
  // A tab that holds no text closes without a question.
  await panel.button('关闭 新建标签页').click();
  await expect.poll(() => panel.pageTitles()).toEqual(['Feedback']);

  const visits = () => site.visited.filter((path) => path === '/feedback').length;
  // The key has to ask first wherever it is pressed, in the page or in the composer.
  for (const [place, key] of [
    [panel.tabView, 'Control+r'],
    [view.editor, 'F5'],
  ] as const) {
    await place.click();
    await page.keyboard.press(key);
    await page.getByRole('button', { name: '继续填写' }).click();
    await page.getByRole('dialog').waitFor({ state: 'detached' });
  }
  await panel.button('刷新').click();
  await page.getByRole('button', { name: '继续填写' }).click();
  await page.locator('page-view:focus').waitFor();
  await page.keyboard.type('ks');
  // The first load is the only one, so none of the three attempts has reloaded the page behind its
  // question.
  expect(visits()).toBe(1);

  const dialog = page.getByRole('dialog');
  const sidebar = new WorkSidebar(program);
  const id = await sidebar.root.locator('[data-session-id]').getAttribute('data-session-id');
  // Deleting the session would close its page too, so its dialog has to mention the unsent text.
  await sidebar.chooseForSession(String(id), '删除会话');
  await dialog.getByText('Report', { exact: true }).waitFor();
  await dialog.getByText('它打开的网页里还有尚未提交的内容，删除后不会保留。').waitFor();
  await dialog.getByRole('button', { name: '取消' }).click();
  const settings = new SettingsWindow(page);
  await settings.open('账户管理');
  // Here it would open a question about a page that the dialog covers.
  await page.keyboard.press('F5');
  await page.getByRole('button', { name: '退出登录' }).click();
  await settings.confirmation.getByText('表单或网页里还有尚未提交的内容，退出后不会保留。').waitFor();
  await settings.confirmation.getByRole('button', { name: '取消' }).click();
  await dialog.waitFor({ state: 'hidden' });

  // Quitting and closing the window ask in a message box, which is a page of its own and so needs
  // `answerBox`. Both refusals must leave the program running.
  for (const close of [() => page.keyboard.press('Control+q'), () => program.send('window:close')]) {
    await close();
    await answerBox(page, '取消');
  }

  await panel.tabView.click();
  await page.keyboard.press('Enter');
  // The page sets this title once the site has answered. In the same step it drops its warning, so
  // the tab below can be closed without a question.
  await panel.shows('Sent');
  expect(site.submitted).toEqual(['Thanks']);
  await panel.button('关闭 Sent').click();
  await panel.region.waitFor({ state: 'hidden' });
  // The program may be gone before it can answer this call, so a failure is accepted here and the
  // exit is judged by `ended`.
  await program.send('window:close').catch(() => {});
  expect(await program.host.ended).toBe(0);
});

it('a page fills its place and takes clicks where it is seen, also in a window that is drawn very large', async () => {
  const { page, model, view } = await userWithScriptedModel();
  const site = await formSite();
  const panel = new PanelView(page);
  model.reply(`See [the form](${site.url}/).`);
  await view.start('Report');
  await view.main.getByRole('link', { name: 'the form' }).click();
  await panel.shows('Order form');
  // Only the length of the list matters to the code: the key is pressed six times.
  for (const _step of [1.1, 1.25, 1.5, 1.65, 1.8, 2]) await page.keyboard.press('Control+=');

  const boxOf = (locator: Locator) => locator.evaluate((element) => element.getBoundingClientRect().toJSON());
  await expect
    .poll(async () => {
      const [place, shown] = [await boxOf(panel.region), await boxOf(panel.tabView)];
      // Both distances are rounded, so a fraction of a pixel left by the scaling does not count as
      // a gap.
      return [place.right - shown.right, place.bottom - shown.bottom].map(Math.round);
    })
    .toEqual([0, 0]);
  // The driver's mouse moves in the window, in which the shell draws the page this much larger.
  const drawnBy = 1.5;
  await expect
    .poll(async () => {
      const { x, y } = await boxOf(panel.tabView);
      // The point is 100 right of and 44 below the view's corner, inside the name field. For a
      // view at 400, 100 the mouse goes to 750, 216. The box is measured anew for each try, since
      // it may still be moving.
      await page.mouse.click((x + 100) * drawnBy, (y + 44) * drawnBy);
      await page.keyboard.type('Ada');
      await page.keyboard.press('Enter');
      return site.submitted[0];
    })
    .toBe('Ada');
});

it('the host shows its own view over the panel, but only while the session shows its browser', async () => {
  const environment = { VELMOR_BROWSER_SURFACE: 'webcontents-view' };
  const { page, model, view, work } = await userWithScriptedModel({ environment });
  const site = await formSite();
  const panel = new PanelView(page);
  // The host's view is found as a `div` directly under `html`, beside the body.
  const hostView = page.locator('html > div:has(canvas)');
  const liesAt = (box: object) => expect.poll(() => hostView.boundingBox()).toEqual(box);
  model.otherwise = `See [the site](${site.url}/one).`;
  await view.start('Other');
  await view.says('the site');
  await view.start('Report');
  await view.idle();
  await view.main.getByRole('link', { name: 'the site' }).click();
  await panel.shows('Page one');
  // The right edge is at 681 + 419 = 1100 and the bottom at 100 + 700 = 800.
  await liesAt({ x: 681, y: 100, width: 419, height: 700 });

  await view.open('Other');
  await hostView.waitFor({ state: 'detached' });
  await view.open('Report');
  await work.resize(1300, 700);
  // The view has to follow the window: its right edge is now at 881 + 419 = 1300 and its bottom at
  // 100 + 600 = 700, while its width stays the same.
  await liesAt({ x: 881, y: 100, width: 419, height: 600 });
  await panel.button('关闭面板').click();
  await hostView.waitFor({ state: 'detached' });
});

/** Presses a button in the message box that the program shows. */
async function answerBox(page: Page, button: string): Promise<void> {
  // The window is the first page of the context and the box the second, so this works only while
  // no other window is open.
  const box = await until('the message box', () => page.context().pages()[1]);
  await box.getByRole('button', { name: button }).click();
  // Without this wait, a following call could find the box that is just closing.
  await until('the message box to close', () => page.context().pages().length === 1);
}

/** A user who has clicked into the field of a page in the panel. */
async function userInField(path: string, title: string) {
  const { page, model, view } = await userWithScriptedModel();
  const site = await formSite();
  const panel = new PanelView(page);
  model.reply('Ready.');
  await view.start('Browse');
  await panel.browse(`${site.url}${path}`, title);
  // The pages used here have their field in the middle, where a click lands by default. `browse`
  // has waited for the title, so the page is there to take it.
  await panel.tabView.click();
  return { page, panel, site, view };
}
