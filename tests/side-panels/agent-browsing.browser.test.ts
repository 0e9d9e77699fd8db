/*
 * Drives a running program through its window while a scripted model plays the agent, and checks
 * where the agent's page appears and who may use it. The model's requests stay open until the test
 * answers them, so a test decides when each tool call or closing text happens between the user's
 * clicks and keys. Tool results come back with the model's next request. A small form site records
 * visits, presses and submissions, which shows whether input really reached a page. A turn must be
 * running before the agent's steps are used, since they wait for an open model request.
 */
import { expect, it } from 'vitest';
import type { Script } from '../../platform/agent-server/testing/scripted-provider.ts';
import { BoardView } from '../boards/testing/board-view.ts';
import { userWithScriptedModel } from '../session/testing/scripted-user.ts';
import { formSite } from './testing/form-site.ts';
import { PanelView } from './testing/panel-view.ts';

/** The floating window shows a page of this width, drawn smaller. */
const DESKTOP_WIDTH = 1280;
/**
 * Differs clearly from the desktop width, so the width that the page prints tells whether it is
 * laid out for the panel or for the floating window.
 */
const PANEL_WIDTH = 419;

/** A user whose model opens the form, and then waits for the test before each further step. */
async function userWithBrowsingAgent() {
  const user = await userWithScriptedModel();
  const { program, workspace, model } = user;
  await program.request('halden:updatePermissionMode', { workspaceId: workspace.id, mode: 'allow' });
  const site = await formSite();
  // Shared by all steps of one agent: `open` replaces it, and `use` adds it to each input. After a
  // second `open`, the steps therefore go to the newer page.
  let pageHandle = '';
  let waiting: ((script: Script) => void) | undefined;
  let answered: (result: string) => void = () => {};
  // Leaves the model's request unanswered until `say` resolves it. `waiting` is set before
  // `answered` runs, so a test that continues on the result finds the next request ready. A
  // request without results, such as the first of a turn, reports an empty text.
  model.otherwise = (request) =>
    new Promise((resolve) => {
      waiting = (script) => resolve(typeof script === 'function' ? script(request) : script);
      answered(request.results[0] ?? '');
    });

  // Polls first, because the program may not have sent its next request yet. Clearing `waiting`
  // afterwards keeps a second call from answering the same request again; it has to wait for a new
  // one.
  async function say(script: Script): Promise<void> {
    await expect.poll(() => waiting).toBeDefined();
    waiting?.(script);
    waiting = undefined;
  }
  /** Resolves to the tool's result as the model gets it. */
  async function use(tool: string, input: object = {}): Promise<string> {
    // The result can't arrive before `answered` is replaced below, as the program must first
    // receive this reply, run the tool and send another request. Only one `use` may be pending at
    // a time, because the next one takes over `answered`.
    await say([{ call: `velmor-browser_${tool}`, input: { pageHandle, ...input } }]);
    return new Promise((resolve) => (answered = resolve));
  }
  async function sees(text: string): Promise<void> {
    // The tool also answers when its time runs out, so an answer alone proves nothing; it must
    // report a match.
    expect(await use('wait_for', { text, timeoutMs: 30_000 })).toContain('"matched":true');
  }
  const agent = {
    say,
    use,
    sees,
    async open(presentation = 'automation') {
      const result = await use('open', { url: `${site.url}/`, presentation });
      // Failing with the whole result puts the tool's own message into the test report when no
      // handle was returned.
      pageHandle = /pg_[\w-]+/.exec(result)?.[0] ?? expect.fail(result);
      await sees('Send');
    },
    /** Fills in the form once the page has been laid out in this width. */
    async submit(name: string, width: number) {
      // The form prints its width, so this waits until a move between window and panel has reached
      // the page. Otherwise the outline could be read from the old layout.
      await sees(`Width ${width}`);
      const outline = await use('snapshot');
      // Takes the ref from the line of the outline that has the label, since `.` doesn't cross
      // line breaks. A line `button "Send" [ref=e5]` gives `e5`.
      const ref = (label: string) => new RegExp(`${label}.*\\[ref=(\\w+)]`).exec(outline)?.[1] ?? expect.fail(outline);
      await use('type', { ref: ref('textbox "Name'), text: name });
      await use('click', { ref: ref('button "Send') });
      await sees('Thank you');
      expect(site.submitted.at(-1)).toBe(name);
      // Returns to the empty form, so that `submit` can be called again on the same page.
      await use('navigate', { url: `${site.url}/` });
    },
  };
  return { ...user, site, agent, panel: new PanelView(user.page) };
}

it('lets the agent submit a form while its page floats, lies in the panel and is hidden', async () => {
  const { page, view, agent, panel } = await userWithBrowsingAgent();
  await view.start('Order');
  await agent.open();
  await panel.floating.waitFor();
  await agent.submit('floating', DESKTOP_WIDTH);
  // A trial click runs Playwright's checks without pressing, so it fails if the floating window
  // covers the stop button, and the turn goes on.
  await view.button('停止').click({ trial: true });

  // The page moves with its window, which stays below the header.
  const titleBar = panel.floating.getByTitle('点击展开到侧栏');
  await titleBar.hover();
  await page.mouse.down();
  // Aims at the corner of the window, yet the expected place is x 250 and y 56. The title bar
  // takes 32 of the 360 pixels in height, so the page starts at 56 + 32 = 88 and is 328 high.
  await page.mouse.move(0, 0, { steps: 4 });
  await page.mouse.up();
  await expect.poll(() => panel.floating.boundingBox()).toEqual({ x: 250, y: 56, width: 480, height: 360 });
  await expect.poll(() => panel.tabView.boundingBox()).toEqual({ x: 250, y: 88, width: 480, height: 328 });

  // The same bar serves for dragging and for expanding; the checks above also show that the drag
  // hasn't already expanded it.
  await titleBar.click();
  await panel.shows('Order form');
  await panel.floating.waitFor({ state: 'detached' });
  await agent.submit('在面板里', PANEL_WIDTH);

  await panel.button('关闭面板').click();
  await panel.floating.waitFor();
  await agent.submit('floating again', DESKTOP_WIDTH);

  // Closing the window removes the view but not the page: the agent still submits, and in the
  // desktop width.
  await panel.floating.getByRole('button', { name: '关闭悬浮窗' }).click();
  await panel.tabView.waitFor({ state: 'detached' });
  await agent.submit('hidden', DESKTOP_WIDTH);
  await agent.say('Ordered.');
  await view.idle();

  // The next turn floats again, and a page that is meant for the user opens in the panel when the turn ends.
  await view.send('Show me');
  await agent.open('panel');
  await panel.floating.waitFor();
  await agent.say('Here it is.');
  await panel.shows('Order form');
  await panel.tabView.waitFor();
  // The page of the first turn is still listed beside the new one.
  expect(await panel.pageTitles()).toHaveLength(2);
});

it('pauses the agent for a click in the panel, and takes none in the floating window', async () => {
  const { page, view, site, agent, panel } = await userWithBrowsingAgent();
  await view.start('Order');
  await agent.open();
  await panel.tabView.waitFor();
  // `force` skips Playwright's check that the target itself receives the click. The snapshot must
  // still be answered normally, and the site must count no press.
  await panel.tabView.click({ force: true });
  expect(await agent.use('snapshot')).toContain('button "Send"');
  expect(site.presses).toBe(0);

  await panel.floating.getByTitle('点击展开到侧栏').click();
  await panel.shows('Order form');
  await agent.sees(`Width ${PANEL_WIDTH}`);
  let result: string | undefined;
  // Not awaited, because the click has to come while the tool is running. The text never appears,
  // so only the user's action can end the wait before its 30 seconds are over.
  void agent.use('wait_for', { text: 'never there', timeoutMs: 30_000 }).then((text) => (result = text));
  // Each poll clicks once more and then reads both values, until the agent has been interrupted
  // and a press has reached the site.
  const afterClick = () => panel.tabView.click().then(() => ({ result, reachedPage: site.presses > 0 }));
  await expect.poll(afterClick).toEqual({ result: expect.stringContaining('USER_ACTIVE'), reachedPage: true });

  // A refused snapshot lacks the button, so this repeats the call until the agent may use the page
  // again.
  await expect.poll(() => agent.use('snapshot'), { interval: 500 }).toContain('button "Send"');
  await agent.submit('after the pause', PANEL_WIDTH);

  // A page that warns of lost text keeps what the user has typed, also when the agent clicks on a link or sends a form.
  await agent.use('navigate', { url: `${site.url}/wiki` });
  await panel.shows('Wiki');
  await panel.tabView.click();
  await page.keyboard.type('Half a letter');
  const next = { url: `${site.url}/next` };
  // Repeated because the first attempts can still meet the pause that the user's click and keys
  // have caused, which gives another answer.
  await expect.poll(() => agent.use('navigate', next), { interval: 500 }).toContain('The user has unsaved text');
  const outline = await agent.use('snapshot');
  for (const control of [/link "Home" \[ref=(\w+)]/, /button "Publish" \[ref=(\w+)]/]) {
    const ref = control.exec(outline)?.[1];
    expect(await agent.use('click', { ref })).toContain('The page has not been left');
  }
  expect(site.visited).not.toContain('/next');
  expect(site.visited).not.toContain('/one');
});

it('opens its pages behind the one into which the user is typing', async () => {
  const { page, view, site, agent, panel } = await userWithBrowsingAgent();
  await view.start('Order');
  await panel.browse(`${site.url}/`, 'Order form');
  await panel.tabView.click({ position: { x: 100, y: 44 } });
  let typed = '';
  // Types without a gap while something else happens and records each letter. The final comparison
  // with the submitted text then shows a single key that went elsewhere. Awaiting `end` last
  // passes its failure on to the test.
  async function typeUntil(end: Promise<unknown>) {
    let ended = false;
    void end.finally(() => (ended = true));
    while (!ended) {
      await page.keyboard.type('a');
      typed += 'a';
    }
    await end;
  }
  await typeUntil(agent.open('panel'));
  await typeUntil(expect.poll(() => panel.pageTitles()).toEqual(['Order form', 'Order form']));
  await agent.say('Here it is.');
  await typeUntil(view.idle());
  await page.keyboard.press('Enter');
  await expect.poll(() => site.submitted).toEqual([typed]);

  // The next one is shown again.
  await view.send('Again');
  await agent.open();
  await expect.poll(() => panel.address.inputValue()).toBe(`${site.url}/`);

  // An address is loaded in the page for which the user has begun to type it.
  await panel.address.fill('');
  await page.keyboard.type(`${site.url}/mi`);
  // Comes in the middle of the address: `/mi` is typed before the new page and `ne` after it.
  // Loading `/mine` shows that the half-typed text and its page were kept, and the agent's own
  // page must still show the form.
  await agent.open();
  await expect.poll(() => panel.pageTitles()).toHaveLength(4);
  await page.keyboard.type('ne');
  await page.keyboard.press('Enter');
  await panel.shows('Page mine');
  await agent.sees('Send');

  // The next press of a user who moves things in a page is meant for that page, too.
  const { x, y } = (await panel.tabView.boundingBox()) ?? expect.fail('no page');
  await page.mouse.move(x + 50, y + 200);
  await page.mouse.down();
  await page.mouse.move(x + 150, y + 200, { steps: 4 });
  await agent.open();
  await page.mouse.up();
  await expect.poll(() => panel.pageTitles()).toHaveLength(5);
  await panel.shows('Page mine');
});

it('leaves the page in front in which the user has just clicked into a field', async () => {
  const { page, view, site, agent, panel } = await userWithBrowsingAgent();
  await view.start('Order');
  await panel.browse(`${site.url}/`, 'Order form');
  const { x, y } = (await panel.tabView.boundingBox()) ?? expect.fail('no page');
  await page.mouse.move(x + 100, y + 44);
  const cursor = `document.querySelector('page-view').shadowRoot.querySelector('canvas').style.cursor`;
  // The page is drawn on a canvas, so there is no field to wait for. The text cursor shows that
  // the page has answered the mouse move and that the pointer is over the field.
  await expect.poll(() => page.evaluate(cursor)).toBe('text');
  await page.mouse.down();
  await page.mouse.up();
  await agent.open('panel');
  await expect.poll(() => panel.pageTitles()).toHaveLength(2);
  await page.keyboard.type('Ada');
  await page.keyboard.press('Enter');
  await expect.poll(() => site.submitted).toEqual(['Ada']);
});

it('leaves the next step of a sign-in in front, and takes no key that was meant for it as an answer', async () => {
  const { page, view, site, agent, panel } = await userWithBrowsingAgent();
  await view.start('Order');
  await panel.browse(`${site.url}/`, 'Order form');
  await expect.poll(() => page.evaluate('document.activeElement.localName')).toBe('page-view');
  await page.keyboard.press('Tab');
  await page.keyboard.type('Ada');
  await page.keyboard.press('Enter');
  await panel.shows('Page done');
  await agent.open('panel');
  await expect.poll(() => panel.pageTitles()).toEqual(['Page done', 'Order form']);
  await panel.shows('Page done');

  // The page can also lose the keyboard, for example when it closes.
  await page.evaluate('document.activeElement.blur()');
  const questions = [{ question: 'Delete it?', options: [{ label: 'Yes' }, { label: 'No' }], custom: false }];
  await agent.say([{ call: 'question', input: { questions } }]);
  await view.button('No').waitFor();
  // No element has the keyboard now, so these keys must neither reach the editor nor choose an
  // option. The later answer `No` comes from the click alone.
  await page.keyboard.type('password');
  await page.keyboard.press('Enter');
  expect(await view.editor.innerText()).toBe('');
  await view.button('No').click();
  await agent.say(({ results }) => `Got ${results}`);
  await view.says('Answer: No');
});

it('leaves a board in front while the user draws or writes on it', async () => {
  const { page, view, agent, panel } = await userWithBrowsingAgent();
  await view.start('Order');
  await agent.open('panel');
  await panel.open();
  await panel.add('画板');
  const board = new BoardView(page);
  await board.canvas.waitFor();
  // The mouse alone, so no key says that the board is in use.
  await board.stroke();
  await agent.say('Here it is.');
  await view.idle();
  // Waits until the page is listed, since the board would be visible in any case before the page
  // was added.
  await expect.poll(() => panel.pageTitles()).toContain('Order form');
  expect(await board.canvas.isVisible()).toBe(true);

  await view.send('Another one');
  await agent.open('panel');
  await board.chooseTool('text');
  await board.editor.locator('canvas.interactive').click({ position: { x: 100, y: 300 } });
  const text = page.locator('textarea.excalidraw-wysiwyg');
  await text.waitFor();
  await page.keyboard.type('Plan');
  await agent.say('Here it is.');
  await view.idle();
  await expect.poll(() => panel.pageTitles()).toHaveLength(3);
  // Typed after the second page has been added; the complete text shows that the text field never
  // lost the keyboard.
  await page.keyboard.type(' for June');
  expect(await text.inputValue()).toBe('Plan for June');
});

it('keeps a request answerable where the floating window lies over it', async () => {
  const { view, agent, panel } = await userWithBrowsingAgent();
  await view.start('Order');
  await agent.open();
  await panel.floating.waitFor();
  const options = ['North', 'South', 'East', 'West'].map((label) => ({ label }));
  await agent.say([{ call: 'question', input: { questions: [{ question: 'Where?', options, custom: false }] } }]);
  await view.button('North').click();
  await agent.say(({ results }) => `Got ${results}`);
  await view.says('Answer: North');
});

it('lets the agent open and use pages while the user is in the chat mode or on a full page', async () => {
  const { page, view, agent, panel } = await userWithBrowsingAgent();
  await view.start('Order');
  await page.getByTitle('对话模式').click();
  await agent.open();
  await agent.submit('from the chat mode', DESKTOP_WIDTH);
  await page.getByTitle('工作模式').click();
  await panel.floating.waitFor();
  await page.evaluate(`dispatchEvent(new CustomEvent('halden:openExtensions'))`);
  await panel.floating.waitFor({ state: 'detached' });
  await agent.submit('behind the extensions', DESKTOP_WIDTH);
});

it('shows a page that the agent has delivered at the first visit of its session, however the agent left it', async () => {
  const { program, view, workspace, agent, panel } = await userWithBrowsingAgent();
  // Gives `undefined` when the answer has no data, so the poll for `false` below can't pass on a
  // failed request.
  const isHeld = async () => {
    const { data } = await program.request('browser:listTabs', { workspacePath: workspace.path });
    return data?.some(({ agentControlled }) => agentControlled);
  };
  for (const title of ['Released', 'Kept until the end']) {
    await view.start(title);
    // Leaves the session before its agent opens the page, so that `view.open` further down is the
    // first visit after the delivery.
    await view.button('新会话').click();
    await view.shows('新会话');
    await agent.open('panel');
    if (title === 'Released') await agent.use('release');
    await agent.say('The page is open.');
    await expect.poll(isHeld).toBe(false);
    await view.open(title);
    await panel.shows('Order form');
    await panel.tabView.waitFor();
  }
});
