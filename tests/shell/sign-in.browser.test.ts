/*
 * Follows a user through signing in, working in the frame, losing the session and signing out.
 * Screen holds the shared steps: signIn and endSession each wait for the window size that marks
 * the change between login view and frame, so the next step finds a settled window. atTheLogin
 * starts a new user's program at the form, and inTheFrame continues from there through signIn.
 * Several tests then compare what the same user finds after a new sign-in with what a second phone
 * number finds, which must be nothing of the first.
 */
import type { Page } from 'playwright-core';
import { describe, expect, it, onTestFinished } from 'vitest';
import type { RunningCloud } from '../../platform/cloud/testing/running-cloud.ts';
import { startTestDisplay } from '../../platform/desktop-shell/testing/test-display.ts';
import { until } from '../../shared/testing/until.ts';
import { ChatView } from '../classic-chat/testing/chat-user.ts';
import { userWithScriptedModel } from '../session/testing/scripted-user.ts';
import { recordingBrowser } from '../settings/testing/recording-browser.ts';
import { formSite } from '../side-panels/testing/form-site.ts';
import { PanelView } from '../side-panels/testing/panel-view.ts';
import { newUser } from '../testing/new-user.ts';
import { PHONE, type RunningProgram } from '../testing/running-program.ts';
import { SettingsWindow } from '../testing/settings-window.ts';
import { kill } from '../testing/test-home.ts';

/**
 * Inner width and height of the page, in the form that hasSize compares. The login view and the
 * frame differ in size, so waiting for one of these also tells which of the two has been reached.
 */
const LOGIN_WINDOW = '280x440';
const MAIN_WINDOW = '1100x800';

/** Drives the window by its visible texts, with mouse and keyboard only. */
class Screen {
  readonly page: Page;

  constructor(private readonly program: RunningProgram) {
    this.page = program.page;
  }

  readonly button = (name: string) => this.page.getByRole('button', { name, exact: true });
  /**
   * Both fields are found by position: the login form's first text box takes the phone number and
   * its last one the code. In the frame the same locators would find other fields.
   */
  readonly phone = () => this.page.getByRole('textbox').first();
  readonly code = () => this.page.getByRole('textbox').last();
  /**
   * The account button is named after the last four digits, so 13900139001 gives 用户9001.
   */
  readonly account = (phone = PHONE) => this.button(`用户${phone.slice(-4)}`);

  shows(text: string): Promise<void> {
    return this.page.getByText(text, { exact: true }).waitFor();
  }

  toasts(text: string): Promise<void> {
    return this.program.notice(text);
  }

  /** Waits until this expression is true in the page. */
  async finds(expression: string): Promise<void> {
    // The expression doubles as the description of what is awaited.
    await until(expression, () => this.page.evaluate(expression));
  }

  hasSize(size: string): Promise<void> {
    return this.finds(`innerWidth + 'x' + innerHeight === '${size}'`);
  }

  async press(...keys: string[]): Promise<void> {
    for (const key of keys) await this.page.keyboard.press(key);
  }

  /**
   * The checkbox is clicked, not set. This therefore needs a form whose terms are not yet
   * accepted; a click on a ticked box would withdraw the consent.
   */
  async askForCode(phone = PHONE): Promise<void> {
    await this.phone().pressSequentially(phone);
    await this.page.getByRole('checkbox').click();
    await this.button('获取验证码').click();
  }

  async tryCode(code: string): Promise<void> {
    // A second attempt has to replace the earlier code, because typing alone would append to it.
    await this.code().clear();
    await this.code().pressSequentially(code);
    await this.button('登录').click();
  }

  async signIn(cloud: RunningCloud, phone = PHONE): Promise<void> {
    await this.askForCode(phone);
    // The notice shows that the request for a code has been answered. Only then is there a code to
    // fetch from the cloud.
    await this.toasts('验证码已发送');
    await this.tryCode(await cloud.codeFor(phone));
    await this.hasSize(MAIN_WINDOW);
    await this.account(phone).waitFor();
  }

  /** The cloud refuses the user's session from now on. */
  async endSession(cloud: RunningCloud): Promise<void> {
    await cloud.control('POST', 'fault', { path: '/api/v1/account/plexa/balance', status: 401 });
    // The program notices the end of its session only when a request is refused, so this one goes
    // to the path that now answers 401.
    await this.program.request('plexa:balance');
    await this.shows('登录已过期，请重新登录');
    await this.hasSize(LOGIN_WINDOW);
  }

  /**
   * Stops at the confirmation. The caller decides with 取消, 确认 or 强制退出, depending on what the test
   * expects.
   */
  async askToSignOut(): Promise<void> {
    await new SettingsWindow(this.page).open('账户管理');
    await this.button('退出登录').click();
  }

  /**
   * Phone number first, then code.
   */
  typed(): Promise<string[]> {
    return Promise.all([this.phone().inputValue(), this.code().inputValue()]);
  }
}

/**
 * The result also carries start, with which a test can launch the program again after stopping it.
 */
async function atTheLogin() {
  const user = await newUser();
  const running = await user.start();
  return { ...user, ...running, screen: new Screen(running.program) };
}

async function inTheFrame() {
  const user = await atTheLogin();
  await user.screen.signIn(user.cloud);
  return user;
}

describe('the login view', () => {
  it('lets a new user sign in by keyboard only, and the window grows', async () => {
    const display = await startTestDisplay();
    // Registered before anything can fail, so the display is stopped even if the test breaks off.
    onTestFinished(display.stop);
    const { home, cloud, start } = await newUser();
    const screen = new Screen((await start({ display: display.name })).program);
    const { keyboard } = screen.page;
    await screen.hasSize(LOGIN_WINDOW);
    await screen.finds('document.activeElement.type === "tel"');
    // Must be read before the sign-in, while only the login view has been loaded. The first check
    // guards the second: an empty list would also contain no workbench.
    const read = await screen.page.evaluate('performance.getEntriesByType("resource").map((each) => each.name)');
    expect(String(read)).toMatch(/assets\/index-/);
    expect(String(read)).not.toMatch(/workbench|jetbrains/);

    await keyboard.type(PHONE);
    await screen.press('Enter');
    // Enter in the phone field with the terms not accepted opens the question, and its focus is on
    // the accepting button.
    await screen.finds('document.activeElement.textContent === "同意"');
    expect(await screen.page.getByRole('checkbox').isChecked()).toBe(false);
    await screen.press('Escape');
    await screen.page.getByRole('dialog').waitFor({ state: 'hidden' });

    await screen.press('Tab', 'Tab', 'Enter');
    await screen.shows('请先阅读并同意相关协议');
    await screen.press('Escape');
    await screen.page.getByRole('dialog').waitFor({ state: 'hidden' });
    expect(await screen.page.getByRole('checkbox').isChecked()).toBe(false);
    // No Tab before this Enter: it opens the question again only if closing it gave the focus back
    // to the button that had opened it.
    await screen.press('Enter');
    await screen.finds('document.activeElement.textContent === "同意"');
    await screen.press('Enter');
    await screen.finds('document.activeElement.textContent === "获取验证码"');
    // Accepting the terms must not send anything by itself. The request for a code follows with
    // the next Enter.
    expect(await cloud.control('GET', 'codes')).toEqual([]);

    await screen.press('Enter');
    await screen.toasts('验证码已发送');
    // Typed without a click, so the focus has to have moved to the code field by itself.
    await keyboard.type(await cloud.codeFor(PHONE));
    await screen.press('Tab', 'Tab', 'Enter');
    await screen.hasSize(MAIN_WINDOW);
    await screen.account().waitFor();
    await screen.page.locator('[data-service-status="ready"]').waitFor();

    // Thrown from a timer, so that evaluate returns normally and the error goes uncaught in the
    // page, from where it has to reach the log.
    await screen.page.evaluate('setTimeout(() => { throw new Error("Nobody caught this"); })');
    await until("the page's error in the log", () => home.log().includes('Nobody caught this'));
  });

  it('reports a wrong code, keeps the typed texts, and then accepts the right code', async () => {
    const { cloud, screen } = await atTheLogin();
    await screen.askForCode();
    await screen.toasts('验证码已发送');
    const right = await cloud.codeFor(PHONE);
    // Always differs from the right code: '000000' is used unless that happens to be right, and
    // then '111111'.
    const wrong = right === '000000' ? '111111' : '000000';

    await screen.tryCode(wrong);
    await screen.toasts('验证码错误或已过期');
    expect(await screen.typed()).toEqual([PHONE, wrong]);

    await screen.tryCode(right);
    await screen.account().waitFor();
  });

  it('reports a missing network, and keeps the typed texts', async () => {
    const { cloud, screen } = await atTheLogin();
    // The cloud stops only after the login view is up, so the failure hits the request for a code
    // and not the start.
    await cloud.stop();

    await screen.askForCode();
    await screen.toasts('网络连接异常，请检查网络');
    // The button has to become usable again after the failure, or the user could not repeat the
    // request.
    await screen.page.getByRole('button', { name: '获取验证码', disabled: false }).waitFor();

    // No code was ever sent. The attempt still has to report the network, not a wrong code.
    await screen.tryCode('123456');
    await screen.toasts('网络连接异常，请检查网络');
    expect(await screen.typed()).toEqual([PHONE, '123456']);
  });

  it('asks about the terms after a double click, too', async () => {
    const { screen } = await atTheLogin();
    // The second click falls into the moment when the question opens and must not dismiss it.
    // Enter then accepts, because the question's first focus is on 同意.
    await screen.button('获取验证码').dblclick();
    await screen.page.keyboard.press('Enter');
    await screen.page.getByRole('checkbox', { checked: true }).waitFor();
  });

  it("opens the terms in the system's browser, which does not accept them", async () => {
    const browser = recordingBrowser();
    const { cloud, start } = await newUser();
    // The options make the program hand its links to the recording browser.
    const { page } = (await start(browser.options)).program;

    await page.getByRole('link', { name: '服务协议' }).click();
    expect(await browser.opened()).toBe(`${cloud.origin}/legal/terms`);
    expect(await page.getByRole('checkbox').isChecked()).toBe(false);
  });
});

describe('the frame', () => {
  it('restores user, theme, language and zoom after a restart', async () => {
    const { program, screen, start } = await inTheFrame();
    // Both conditions are kept as text, so that they can be awaited one by one now and joined into
    // one expression after the restart.
    const zoomed = 'getComputedStyle(document.documentElement).getPropertyValue("--velmor-zoom-ratio") === "1.25"';
    const dark = 'getComputedStyle(document.body).backgroundColor === "rgb(29, 31, 35)"';

    const settings = new SettingsWindow(screen.page);
    await settings.open('系统设置');
    await settings.choose('色彩方案', '深色');
    await screen.finds(dark);
    await settings.choose('关闭主窗口时', '始终退出应用');
    // The language is changed last, because the settings above are looked up by their Chinese
    // labels. From here on the labels are English.
    await settings.choose('语言', 'English');
    await screen.button('Collapse').first().waitFor();
    // Two presses lead to the ratio 1.25 that zoomed looks for.
    await screen.press('Control+=', 'Control+=');
    await screen.finds(zoomed);
    await program.stop();

    const again = new Screen((await start()).program);
    await again.button('Collapse').first().waitFor();
    await again.finds(`${dark} && ${zoomed}`);
    // The window is as large as before, but the page counts in zoomed pixels: 1100 / 1.25 = 880
    // and 800 / 1.25 = 640.
    await again.hasSize('880x640');
    const settingsAgain = new SettingsWindow(again.page);
    // Use the keyboard, because the test driver's mouse ignores the zoom.
    await again.account().press('Enter');
    await again.button('Settings').press('Enter');
    await settingsAgain.dialog.getByRole('tab').first().press('ArrowRight');
    // One pattern covers the three choices in the order in which the panel lists them.
    await settingsAgain.panel.filter({ hasText: /Dark.*English.*Always quit/ }).waitFor();
  });

  it('signs out by keyboard only, and shows an empty form in a small window without an agent server', async () => {
    const { home, screen } = await inTheFrame();
    // The composer takes the focus a moment after it is shown, and would take it from the menu.
    await screen.finds('document.activeElement.role === "textbox"');
    await screen.account().press('Enter');
    await screen.finds('document.activeElement.textContent === "设置"');
    await screen.press('Enter');
    await screen.finds('document.activeElement.role === "tab"');
    // Two steps lead from the selected tab to the button that signs out. The next line confirms
    // the focus before Enter is pressed.
    await screen.press('Tab', 'Tab');
    await screen.finds('document.activeElement.textContent === "退出登录"');
    await screen.press('Enter');
    await screen.finds('document.activeElement.textContent === "取消"');
    // The question puts its first focus on 取消, so a hasty Enter would cancel. Tab moves on to the
    // confirming button.
    await screen.press('Tab', 'Enter');

    await screen.hasSize(LOGIN_WINDOW);
    expect(await screen.typed()).toEqual(['', '']);
    expect(await screen.page.getByRole('checkbox').isChecked()).toBe(false);
    // The window may change before the server has ended, so this polls instead of looking once.
    await until('the server to end', () => home.servers().length === 0);
  });

  it('warns before a sign-out that would end a running task', async () => {
    const { home, cloud, agent, screen } = await inTheFrame();
    // The scripted reply asks for a tool that needs permission, and nobody grants it. The task
    // thus stays busy for as long as the test needs, without any timing.
    await cloud.control('POST', 'replies', { toolCalls: [{ name: 'bash', input: { command: 'ls' } }] });
    const session = await agent.openSession(await agent.addWorkspace(home.makeFolder('project'), 'smart'));
    await session.prompt('List the folder');
    await session.event('permission.asked');

    await screen.askToSignOut();
    await screen.shows('当前有进行中的任务，强制退出将中断这些任务。');
    await screen.button('取消').click();
    await screen.page.getByRole('dialog').waitFor({ state: 'hidden' });
    // Cancelling must leave the task as it was, still waiting for its permission.
    expect((await session.snapshot()).status).toEqual({ type: 'busy' });

    await screen.askToSignOut();
    await screen.button('强制退出').click();
    await screen.button('登录').waitFor();
    await until('the server to end', () => home.servers().length === 0);
  });

  it('shows the login view when the cloud ends the session, and the same user finds everything as it was', async () => {
    const { cloud, screen } = await inTheFrame();
    const { page } = screen;
    const chat = new ChatView(page);
    const composer = page.locator('[data-composer] [role=textbox]');
    const enterWork = () => page.getByText('工作模式', { exact: true }).first().click();

    await enterWork();
    await composer.click();
    await page.keyboard.type('A task');
    await chat.enter();
    await chat.field.fill('Hello');
    await chat.field.press('Enter');
    await screen.finds('location.hash.startsWith("#/chat/")');
    // Remembered so that the same user can be shown to return to this conversation, not merely to
    // the chat mode.
    const conversation = await page.evaluate('location.hash');
    // Typed but not sent. Together with the task in the composer there are now two drafts, one for
    // each mode.
    await chat.field.fill('A question');
    await screen.endSession(cloud);
    await screen.signIn(cloud);
    expect(await page.evaluate('location.hash')).toBe(conversation);
    // The account button can appear before the draft is back in its field, so the text is polled.
    await expect.poll(() => chat.field.inputValue()).toBe('A question');
    await enterWork();
    await expect.poll(() => composer.innerText()).toBe('A task');

    await chat.enter();
    await screen.endSession(cloud);
    await screen.signIn(cloud, '13900139001');
    await screen.shows('Velmor，你的聊天伙伴');
    // The other user starts at the root address with an empty field, not in the conversation of
    // the first.
    expect([await chat.field.inputValue(), await page.evaluate('location.hash')]).toEqual(['', '#/']);
    await enterWork();
    await composer.waitFor();
    expect((await composer.innerText()).trim()).toBe('');
    // The drafts must be gone from storage as well, since an empty field alone could hide a copy
    // that was left behind.
    expect(await page.evaluate('JSON.stringify(localStorage)')).not.toMatch(/A task|A question/);
  });

  it('keeps a half-filled form, a web page and the open session for the same user when the cloud ends the session', async () => {
    const { cloud, program, page, model, view, stored } = await userWithScriptedModel();
    const screen = new Screen(program);
    const site = await formSite();
    const panel = new PanelView(page);
    const dialog = page.getByRole('dialog');
    // Leaves the form open with the caret in the prompt field. Typing after the next sign-in then
    // shows whether the focus has come back along with the text.
    const typeJob = async (prompt: string) => {
      await screen.button('计划').click();
      await screen.button('新建任务').last().click();
      await dialog.getByRole('button', { name: '添加定时任务' }).click();
      await dialog.getByLabel('任务名称').fill('Report');
      await dialog.getByLabel('提示词').click();
      await page.keyboard.type(prompt);
    };
    model.otherwise = 'Hi.';
    await view.start('Order');
    await view.idle();
    await panel.browse(`${site.url}/feedback`, 'Feedback');
    await panel.tabView.click();
    // Goes into the web page's own field, before the job form opens over the work area.
    await page.keyboard.type('Half');
    await typeJob('List the ');

    await screen.endSession(cloud);
    // Neither the job form nor the work area behind it can be seen, or reached by any key.
    await screen.press('Escape', 'Control+,');
    expect(await page.locator('[role=dialog], page-view').filter({ visible: true }).count()).toBe(0);
    await screen.signIn(cloud);
    // No click comes first. The words complete 'List the ' only if the prompt field has its focus
    // again.
    await page.keyboard.type('orders');
    expect(await dialog.getByLabel('任务名称').inputValue()).toBe('Report');
    expect(await dialog.getByLabel('提示词').inputValue()).toBe('List the orders');
    await dialog.getByRole('button', { name: '取消' }).click();
    await view.open('Order');
    await panel.tabView.click();
    await page.keyboard.type(' a page');
    await page.keyboard.press('Enter');
    // 'Half' was typed before the session ended and ' a page' after it. A reload in between would
    // have lost the first part.
    await expect.poll(() => site.submitted).toEqual(['Half a page']);

    await screen.endSession(cloud);
    await screen.signIn(cloud);
    await panel.shows('Sent');
    await view.send('And then?');
    await view.idle();
    // Two prompts with one answer each: Order and And then?, both answered by Hi., make four.
    expect((await stored('Order')).messages).toHaveLength(4);

    await typeJob('A secret');
    await screen.endSession(cloud);
    // The login view is showing, yet closing the window still raises the program's question. 取消
    // keeps the program running for the sign-in that follows.
    await program.send('window:close');
    await (await program.dialog()).getByRole('button', { name: '取消' }).click();
    await screen.signIn(cloud, '13900139001');
    await page.locator('[data-service-status="ready"]').waitFor();
    expect(await dialog.count()).toBe(0);
    // The markup includes hidden elements, so a form that is merely out of sight would be found
    // here.
    expect(await page.content()).not.toContain('A secret');
  });

  it('shows another user neither the web pages of the last one nor what they have signed in to', async () => {
    const { program, page, cloud, model, view, workspace } = await userWithScriptedModel();
    const screen = new Screen(program);
    const site = await formSite();
    const panel = new PanelView(page);
    const { path: workspacePath } = workspace;
    // Asks the program itself, because a tab could live on there without being visible in the
    // page. The count of one before the sign-out gives the empty list afterwards its meaning.
    const tabs = async () => (await program.request('browser:listTabs', { workspacePath })).data;
    model.otherwise = 'Hi.';
    await view.start('Order');
    await view.idle();
    await panel.browse(`${site.url}/account`, 'Unknown visitor');
    expect(await tabs()).toHaveLength(1);

    await screen.askToSignOut();
    await screen.button('确认').click();
    await screen.hasSize(LOGIN_WINDOW);
    await screen.signIn(cloud, '13900139001');
    expect(await tabs()).toEqual([]);
    await view.start('Another order');
    // The site must meet the second user as an unknown visitor again, just as it met the first.
    await panel.browse(`${site.url}/account`, 'Unknown visitor');
  });

  it("keeps the forms of a project's settings for the same user when the cloud ends the session", async () => {
    const { cloud, screen } = await inTheFrame();
    const { page } = screen;
    const settings = new SettingsWindow(page);
    await page.locator('[data-service-status="ready"]').waitFor();
    // Types one half before the session ends and the other after the new sign-in, without a click
    // in between. 'Half a text' can only result if the form, its text and the caret have all been
    // kept.
    const endAndGoOn = async () => {
      await page.keyboard.type('Half');
      await screen.endSession(cloud);
      await cloud.control('DELETE', 'fault');
      await screen.signIn(cloud);
      await page.locator('[data-service-status="ready"]').waitFor();
      await page.keyboard.type(' a text');
    };

    await screen.press('Control+,');
    await settings.show('配置');
    const configuration = settings.panel.getByRole('textbox');
    // The field has to be filled from the file before it is cleared. Text that arrives later would
    // replace what the test types.
    await expect.poll(() => configuration.inputValue()).toContain('{');
    await configuration.fill('');
    await endAndGoOn();
    expect(await configuration.inputValue()).toBe('Half a text');

    await settings.show('构建与发布');
    // The edited configuration was never saved, so leaving its page raises a question that has to
    // be answered first.
    await screen.button('放弃').click();
    await settings.panel.getByRole('button', { name: '添加方案' }).click();
    const name = page.getByLabel('方案名称');
    await name.click();
    await endAndGoOn();
    expect(await name.inputValue()).toBe('Half a text');
  });

  it('restarts the agent server whenever it dies', async () => {
    const { home, program } = await inTheFrame();
    await program.hears('haldenProvidersChanged');
    const runningServer = async () => (await program.request('halden:getInfo')).data?.pid;

    // A second death shows that the restarted server is watched as well.
    for (let death = 0; death < 2; death++) {
      const dead = await until('a server', runningServer);
      kill(dead);
      // A missing pid counts as the dead one, so the gap between two servers is not taken for a
      // new server.
      await until('a new server', async () => ((await runningServer()) ?? dead) !== dead);
    }
    // Exactly one server may be left, and it must be the one that the program reports.
    expect(home.servers()).toEqual([await runningServer()]);
  });

  it('opens the task pages by their address, in the full window, and returns', async () => {
    const { screen } = await inTheFrame();
    // Changing the hash navigates without a reload. The short address is led on to #/work/home.
    await screen.page.evaluate('location.hash = "/work"');
    await screen.shows('你想完成什么任务？');
    await screen.finds('location.hash === "#/work/home"');
    // The account button belongs to the frame, which the task pages replace.
    expect(await screen.account().count()).toBe(0);
    await screen.button('返回主页').click();
    await screen.account().waitFor();
  });
});
