import type { Locator, Page } from 'playwright-core';
import { onTestFinished } from 'vitest';
import { startScriptedProvider } from '../../../platform/agent-server/testing/scripted-provider.ts';
import { RunningCloud } from '../../../platform/cloud/testing/running-cloud.ts';
import type { ProgramOptions } from '../../testing/running-program.ts';
import { userAtWork } from '../../testing/work-window.ts';

/** A user in the chat mode. The test controls the answers of the model. */
export async function userInChat(options?: Partial<ProgramOptions>) {
  const model = await startScriptedProvider();
  const cloud = await RunningCloud.start({ VELMOR_MODEL_URL: model.url });
  onTestFinished(async () => {
    await cloud.stop();
    await model.close();
  });
  const user = await userAtWork({ ...options, cloud });
  const chat = new ChatView(user.page);
  await chat.enter();
  return { ...user, cloud, model, chat };
}

/** Drives the chat mode as a user does. */
export class ChatView {
  constructor(readonly page: Page) {}

  get field(): Locator {
    return this.page.getByRole('textbox', { name: '尽管来问我～' });
  }

  /** The open conversation. */
  get log(): Locator {
    return this.page.getByRole('log');
  }

  /** A button of the page, without the sidebar. */
  button(name: string | RegExp): Locator {
    return this.page.locator('main').getByRole('button', { name, exact: typeof name === 'string' });
  }

  async enter(): Promise<void> {
    await this.page.getByText('对话模式', { exact: true }).first().click();
    await this.field.waitFor();
  }

  /** Sends a question by keyboard, and waits until the conversation shows it. */
  async ask(question: string): Promise<void> {
    await this.field.fill(question);
    await this.field.press('Enter');
    await this.log.getByText(question, { exact: true }).waitFor();
  }

  says(text: string): Promise<void> {
    return this.log.getByText(text, { exact: true }).waitFor();
  }

  /** A row of the sidebar. */
  conversation(title: string | RegExp): Locator {
    return this.page.getByRole('complementary').first().getByRole('link', { name: title });
  }

  async delete(title: string): Promise<void> {
    await this.beginDeleting(title);
    await this.conversation(title).waitFor({ state: 'detached' });
  }

  async beginDeleting(title: string): Promise<void> {
    const conversation = this.conversation(title);
    await conversation.hover();
    await conversation.locator('..').getByRole('button', { name: '操作' }).click();
    await this.page.getByText('删除', { exact: true }).click();
    await this.page.getByRole('dialog').getByRole('button').last().click();
  }
}
