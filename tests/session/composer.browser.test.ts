/*
 * Tests the composer by driving the page of a running program with keys and clicks, while a
 * scripted model supplies the answers. Each test builds its own user, then checks both what the
 * page shows and which prompts reached the model. A `gate()` within a reply holds the run at that
 * point, so prompts sent meanwhile join the queue. Replies therefore have to be set before the
 * prompt that should receive them is sent.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { localEntry } from '../../platform/agent-server/testing/mcp-fixtures.ts';
import { kill } from '../testing/test-home.ts';
import { ComposerView, PNG } from './testing/composer-view.ts';
import { gate, tabTo, userWithScriptedModel } from './testing/scripted-user.ts';

describe('the composer', () => {
  it('sends an image, a folder, a skill and an MCP server with the chosen agent, by keyboard only', async () => {
    const { home, page, program, agent, work, workspace, model, view, stored } = await userWithScriptedModel();
    const composer = await ComposerView.of(page);
    const { keyboard } = page;
    const press = async (...keys: string[]) => {
      for (const key of keys) await keyboard.press(key);
    };
    const skill = home.makeFolder('velmor-workspaces', 'defaultTask', '.zarn', 'skills', 'weekly');
    writeFileSync(join(skill, 'SKILL.md'), '---\nname: weekly\ndescription: Writes the report\n---\nWrite it.');
    await agent.call(`/workspace/${workspace.id}/mcp`, {
      name: 'ledger',
      config: localEntry(join(home.folder, 'pids')),
    });
    await agent.call(`/workspace/${workspace.id}/zarn2/mcp/ledger/connect`, {});

    // The skill file and the connected MCP server are in place before this reload, so the page
    // starts with both of them.
    await work.reload();

    await view.editor.focus();
    await keyboard.type('Report');
    await press('Tab', 'Enter');
    await tabTo(page, view.button('ledger'));
    await press('Enter', 'Tab', 'Enter', 'ArrowUp', 'ArrowUp', 'Enter');
    await tabTo(page, view.button('weekly'));
    await press('Enter');
    await composer.paste({ file: { name: 'chart.png', type: 'image/png', base64: PNG } });
    await view.editor.getByRole('img').waitFor();
    // The folder is added last but dropped at the start, which is why `[data]` comes first in the
    // expected content.
    await composer.dropAtStart([home.makeFolder('data')]);
    await expect.poll(() => composer.content()).toBe('[data] Report [weekly] [chart.png] ');

    await press('Tab', 'Tab', 'Enter');
    // Waiting for the focus matters: arrow keys pressed before the menu item has it would go to
    // another element.
    await page.getByRole('menuitemradio', { name: '默认权限' }).and(page.locator(':focus')).waitFor();
    await press('ArrowDown', 'Enter');
    await program.notice('权限模式已切换为「完全访问」');
    // The notice shows only that the page reported a change; this asks the program which mode the
    // workspace now has.
    const { data } = await program.request('halden:getPermissionMode', { workspaceId: workspace.id });
    expect(data?.permissionMode).toBe('allow');

    await press('Tab', 'Enter');
    await page.getByRole('dialog').getByRole('textbox').and(page.locator(':focus')).waitFor();
    // The capitals check that the search ignores case, as the model is listed as `mine`.
    await keyboard.type('MINE');
    await press('ArrowDown', 'Enter');
    await view.button('mine').and(page.locator(':focus')).waitFor();
    await press('Tab', 'Enter');
    await keyboard.type('build');
    await view.button('@ 构建').waitFor();
    // The picker fits into the narrowest window.
    await work.resize(280, 440);
    const row = await view.button('@ 构建').boundingBox();
    // A row without a box counts as 0 + 999, which fails the check instead of passing it by
    // accident.
    expect((row?.x ?? 0) + (row?.width ?? 999)).toBeLessThan(280);
    await work.resize(1100, 800);

    model.reply('Written.');
    // The first Enter picks the agent that was searched for, the second sends the prompt.
    await press('Enter', 'Enter');
    await view.says('Written.');
    const [call] = model.calls;
    // The attachments reach the model in different ways: the image and the MCP server are
    // mentioned in the system prompt, the folder as a path and the skill as `/weekly` in the
    // prompt itself.
    expect(call?.system).toContain('附带了 1 张图片');
    expect(call?.system).toMatch(/selected MCP server "ledger"\..*"ledger_look"/);
    expect(call?.prompts.join('')).toContain(join(home.folder, 'data'));
    expect(call?.prompts.join('')).toContain('Report /weekly');
    expect((await stored('Report')).session.agent).toBe('build');
    // Sending has also emptied the composer of its capabilities.
    expect(await page.locator('[data-composer] [data-capability-kind]').count()).toBe(0);
  });

  it('keeps three queued prompts and the draft when the server stops, and sends them in their order', async () => {
    const { home, page, program, work, model, view } = await userWithScriptedModel();
    const composer = await ComposerView.of(page);
    const rows = () => view.main.getByRole('region', { name: '消息队列' }).locator('li p').allTextContents();
    // Nobody opens this gate, so the first run cannot complete by itself and the next three
    // prompts stay queued.
    model.reply([{ text: 'Working' }, gate()]);
    // Each answer names the last prompt it was given, so the page tells which prompt has been
    // handled.
    model.otherwise = ({ prompts }) => `Did ${prompts.at(-1)}.`;
    await view.start('Long');
    await view.says('Working');
    for (const prompt of ['one', 'two', 'three']) await view.send(prompt);
    await page.keyboard.type('draft');
    await composer.paste({ file: { name: 'chart.png', type: 'image/png', base64: PNG } });
    await view.editor.getByRole('img').waitFor();

    await view.button('展开队列').click();
    // Dragging the last row to the top turns one, two, three into three, one, two. ArrowDown on
    // the second row then gives three, two, one, and the edit changes the first row to `three!`.
    await view.button('拖拽排序').last().dragTo(view.button('拖拽排序').first());
    await view.button('拖拽排序').nth(1).press('ArrowDown');
    await view.button('编辑').first().press('Enter');
    await page.keyboard.type('!');
    await page.keyboard.press('Control+Enter');
    expect(await rows()).toEqual(['three!', 'two', 'one']);

    // The servers die in the middle of the run. The program must start a new one and the page must
    // be ready before the queue and the draft are compared with their former state.
    home.servers().forEach(kill);
    await program.request('halden:ensureStarted');
    await work.reaches('ready');
    await view.idle();
    await view.main.getByText('上一次运行没有完成，队列已暂停').waitFor();
    await expect.poll(rows).toEqual(['three!', 'two', 'one']);
    expect(await composer.content()).toBe('draft[chart.png] ');

    // A look at another session costs nothing either, and a new task begins empty.
    await view.button('新会话').click();
    await view.shows('新会话');
    await expect.poll(() => composer.content()).toBe('');
    // The new session gets a draft of its own, to show that the two drafts do not replace each
    // other when the user goes back and forth.
    await page.keyboard.type('later');
    await view.open('Long');
    await expect.poll(() => composer.content()).toBe('draft[chart.png] ');
    await view.button('新会话').click();
    await view.shows('新会话');
    await expect.poll(() => composer.content()).toBe('later');
    await view.open('Long');
    await view.button('展开队列').click();

    // Only the prompt `Long` has reached the model so far: neither the restart nor the switches
    // have sent anything from the paused queue.
    expect(model.calls.length).toBe(1);
    // Sending the first row also sets the rest going. `one` is now the last in the queue, so its
    // answer means that all three were sent.
    await view.button('立即发送').first().click();
    await view.says('Did one.');
    // `slice(1)` drops the call for `Long`, which came before the queue.
    expect(model.calls.map(({ prompts }) => prompts.at(-1)).slice(1)).toEqual(['three!', 'two', 'one']);
  });

  it('removes one attachment and one queued prompt for a double click, whatever moves under the pointer', async () => {
    const { home, page, model, view } = await userWithScriptedModel();
    const rows = view.main.getByRole('region', { name: '消息队列' }).locator('li p');
    model.reply([{ text: 'Working' }, gate()]);
    await view.start('Long');
    await view.says('Working');
    for (const prompt of ['one', 'two', 'three']) await view.send(prompt);
    // The second click of this double click must not close the queue again.
    await view.button('展开队列').dblclick();
    await expect.poll(() => rows.allTextContents()).toEqual(['one', 'two', 'three']);
    // When the first click removes `one`, the row of `two` can move under the pointer. The second
    // click must not remove that one too.
    await view.button('删除').and(view.main.locator('li button')).first().dblclick();
    await expect.poll(() => rows.allTextContents()).toEqual(['two', 'three']);

    const files = ['a.md', 'b.md', 'c.md'].map((name) => join(home.folder, name));
    for (const file of files) writeFileSync(file, 'text');
    await page.locator('input[type="file"]').first().setInputFiles(files);
    // The last file has its remove button, so the list is filled before the double click.
    await view.button('移除 c.md').waitFor();
    await view.button('移除 a.md').dblclick();
    await view.button('移除 a.md').waitFor({ state: 'detached' });
    // Of three attachments two are left, so the second click has removed nothing.
    expect(await view.main.getByRole('button', { name: /^移除 / }).count()).toBe(2);
  });

  it('sends a queued prompt at once, and never into another session when a switch ends its edit', async () => {
    const { page, model, view } = await userWithScriptedModel();
    const second = gate();
    // Replies are used in the order of the calls: `Hi.` for `Other`, `Working` for `Long`, and
    // `Hurrying` for the prompt that is sent at once. The fourth call falls to `otherwise`.
    model.reply('Hi.', [{ text: 'Working' }, gate()], [{ text: 'Hurrying' }, second]);
    model.otherwise = ({ prompts }) => `Did ${prompts.at(-1)}.`;
    await view.start('Other');
    await view.says('Hi.');
    await view.start('Long');
    await view.says('Working');
    for (const prompt of ['private', 'urgent']) await view.send(prompt);
    await view.button('展开队列').click();
    // The last row is `urgent`. It goes ahead of `private` and does not wait for the running
    // answer, whose gate stays shut.
    await view.button('立即发送').last().click();
    await view.says('Hurrying');
    await view.editor.and(page.locator(':focus')).waitFor();

    // Only `private` is still queued. Its edit is open while the run ends, so it is not sent until
    // the switch to `Other` ends the edit.
    await view.button('编辑').click();
    second.open();
    await view.idle();
    await view.open('Other');
    await view.says('Hi.');
    await view.open('Long');
    await expect.poll(() => model.calls.length).toBe(4);
    // The fourth call has index 3. Its history begins with `Long`, which proves that `private`
    // went to its own session and not to `Other`, the one being shown when the edit ended.
    expect(model.calls[3]?.prompts).toEqual(['Long', 'urgent', 'private']);
  });

  // The three cases differ in how the model came to be chosen: in the dialog, from the stored
  // selection after a reload, or in the dialog with another model picked once the prompt was
  // already queued.
  it.each(['picked', 'stored', 'queued'])('reports that the %s model is gone, and holds the queue', async (how) => {
    const { cloud, page, program, work, model, view } = await userWithScriptedModel();
    const run = gate();
    // The Ollama address is that of the scripted model, so `small` is answered by the same script.
    const config = { baseUrl: model.url, enabled: true, models: ['small'] };
    await program.request('work:setOllamaConfig', { config });
    const pick = async (from: string, to: string) => {
      await view.button(from).click();
      await page.getByRole('dialog').getByRole('button', { name: to }).click();
    };
    if (how !== 'stored') await pick('Mine', 'ollama/small');
    else {
      const small = { provider: 'ollama', model: 'ollama/small', displayName: 'small' };
      await program.request('work:setSelectedModel', { model: small });
      await work.reload();
    }
    await view.button('small').waitFor();
    model.reply([{ text: 'Working' }, run]);
    await view.start('Long');
    await view.says('Working');
    await view.send('private');
    // The next prompts are for another model, but not this one.
    if (how === 'queued') await pick('small', 'openai-compatible/mine');

    // Either the scripted model or the cloud may take over. Both give the same text, so the test
    // does not depend on which one is chosen.
    model.otherwise = () => 'From another model.';
    await cloud.control('POST', 'replies', { text: 'From another model.' });
    // The model disappears while its run is still held by the gate.
    await program.request('work:setOllamaConfig', { config: { ...config, enabled: false } });
    const notice = view.main
      .getByRole('status')
      .filter({ hasText: /模型「small」已不可用，之后的消息将改由「.+」处理/ });
    await notice.waitFor();
    run.open();
    await view.idle();
    // The run has ended, yet the prompt is still queued: it waits until the user has answered the
    // notice.
    expect(await view.main.getByRole('region', { name: '消息队列 (1)' }).count()).toBe(1);

    await notice.getByRole('button').click();
    await view.says('From another model.');
    expect(await notice.count()).toBe(0);
  });

  it('keeps the text that is typed while a prompt is being sent, and a prompt that is refused', async () => {
    const { page, program, model, view } = await userWithScriptedModel();
    const composer = await ComposerView.of(page);
    model.otherwise = ({ prompts }) => `Did ${prompts.at(-1)}.`;
    await view.start('Hello');
    await view.says('Did Hello.');
    await view.idle();

    // The refusal is made in the browser, so this prompt does not reach the server or the model.
    await page.route('**/prompt_async*', (route) => route.fulfill({ status: 400, json: { message: 'Not now' } }));
    await view.editor.click();
    await page.keyboard.type('first');
    await page.keyboard.press('Enter');
    await program.notice('Not now');
    await expect.poll(() => composer.content()).toBe('first');

    const slow = gate();
    // Playwright asks the route added last first, so this one replaces the refusal above. It holds
    // the request until the gate opens.
    await page.route('**/prompt_async*', (route) => slow.wait().then(() => route.continue()));
    await page.keyboard.press('Enter');
    // A second Enter while the request is held must not send the prompt twice.
    await page.keyboard.press('Enter');
    // The word is split on purpose: `sec` is typed while the prompt is on its way and `ond` after
    // its answer, and both halves must survive.
    await page.keyboard.type('sec');
    slow.open();
    await view.says('Did first.');
    await page.keyboard.type('ond');
    await expect.poll(() => composer.content()).toBe('second');
    // The two calls are `Hello` and `first`; the refused attempt and the extra Enter have added
    // none.
    expect(model.calls).toHaveLength(2);
  });

  it('renders neither for a streamed token nor for a key', async () => {
    const { page, model, view } = await userWithScriptedModel();
    const gates = Array.from({ length: 20 }, gate);
    // Every word waits for a gate of its own, so tokens arrive one at a time. The final gate keeps
    // the run going after the last of the 20 words.
    model.reply([{ text: 'Working' }, ...gates.flatMap((each, index) => [each, { text: ` w${index}x` }]), gate()]);
    await view.start('Long');
    await view.says('Working');
    await view.button('停止').waitFor();
    // React stores an element's properties on the element, in a new object after each render. The field is not React's.
    await page.evaluate(`{
      const editor = document.querySelector('[data-composer] [role="textbox"]').parentElement;
      const key = Object.keys(editor).find((name) => name.startsWith('__reactProps'));
      let last = editor[key];
      globalThis.redrawn = () => last !== (last = editor[key]);
    }`);

    await view.editor.click();
    await page.keyboard.type('a');
    // The first letter does cause a render, which shows that the probe notices one.
    expect(await page.evaluate('redrawn()')).toBe(true);
    // Late answers to the opening of the session may render anything once, so each step is checked separately.
    const [keys, tokens]: boolean[][] = [[], []];
    for (const letter of 'nd then some more') {
      await page.keyboard.type(letter);
      keys?.push(await page.evaluate('redrawn()'));
    }
    for (const [index, each] of gates.entries()) {
      each.open();
      // The token must be on the page before the probe is read, or its render could be missed.
      await view.says(`w${index}x`);
      tokens?.push(await page.evaluate('redrawn()'));
    }
    // One false in each list is enough: if each key or token caused a render, the list would hold
    // nothing but true.
    expect([keys, tokens]).toEqual([expect.arrayContaining([false]), expect.arrayContaining([false])]);
  });

  it('shows and sets the permission mode of the workspace in which the prompt will run', async () => {
    const { home, page, program, agent, work, workspace, view } = await userWithScriptedModel();
    const other = await agent.addWorkspace(home.makeFolder('other'), 'allow');
    // The selected workspace is the one with the default mode, so the button must change once the
    // other is chosen in the composer.
    await program.fetch('app://workspace/select', { workspaceId: workspace.id });
    await work.reload();
    await view.button('默认权限').waitFor();

    await view.main.getByTitle(workspace.path, { exact: true }).click();
    await view.main.getByText('other', { exact: true }).click();
    await view.button('完全访问').click();
    await page.getByRole('menuitemradio', { name: '默认权限' }).click();
    await view.editor.and(page.locator(':focus')).waitFor();
    await program.notice('权限模式已切换');
    // The question is about the other workspace, which began with `allow`; it must be the one that
    // was changed.
    const { data } = await program.request('halden:getPermissionMode', { workspaceId: other.id });
    expect(data?.permissionMode).toBe('smart');

    await view.main.getByRole('button', { name: /^mine$/i }).click();
    await page.getByRole('dialog', { name: '选择模型' }).getByRole('button', { name: /mine/ }).click();
    await view.editor.and(page.locator(':focus')).waitFor();

    // The narrow window must bring the icon layout, and the wide one must restore the full layout.
    await work.resize(320, 600);
    await page.locator('[data-composer] [data-layout="icon"]').waitFor();
    await work.resize(1100, 800);
    await page.locator('[data-composer] [data-layout="full"]').waitFor();
  });
});
