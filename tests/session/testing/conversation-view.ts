import type { Locator, Page } from 'playwright-core';

/** Drives the session surface in Chinese. */
export class ConversationView {
  readonly main: Locator;
  readonly editor: Locator;
  /** The user's messages and the agent's turns, in their order. */
  readonly items: Locator;

  constructor(private readonly page: Page) {
    this.main = page.getByRole('main');
    this.editor = this.main.locator('[role="textbox"][contenteditable]');
    this.items = this.main.locator('[data-message-id]');
  }

  button(name: string): Locator {
    return this.main.getByRole('button', { name, exact: true });
  }

  sessionRow(title: string): Locator {
    return this.page.getByRole('complementary').first().getByRole('button', { name: title }).first();
  }

  /** Waits until the header shows this session. */
  shows(title: string): Promise<void> {
    return this.main.locator('header').getByRole('heading', { name: title, exact: true }).waitFor();
  }

  /** Waits until the conversation holds this text. */
  says(text: string): Promise<void> {
    return this.items.filter({ hasText: text }).first().waitFor();
  }

  idle(): Promise<void> {
    return this.main.locator('header [role="status"]', { hasText: '空闲' }).waitFor();
  }

  async open(title: string): Promise<void> {
    await this.sessionRow(title).click();
    await this.shows(title);
  }

  /** Sends or queues a prompt, and waits until the composer is empty. */
  async send(text: string): Promise<void> {
    await this.editor.click();
    await this.page.keyboard.insertText(text);
    await this.page.keyboard.press('Enter');
    await this.editor.filter({ hasText: text }).waitFor({ state: 'detached' });
  }

  /** Starts a session with this prompt, which becomes its title. */
  async start(prompt: string): Promise<void> {
    if (await this.button('新会话').isVisible()) await this.button('新会话').click();
    await this.shows('新会话');
    await this.send(prompt);
    await this.shows(prompt);
  }
}
