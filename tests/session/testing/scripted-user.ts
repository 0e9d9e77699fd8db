/*
 * Prepares a signed-in user whose prompts go to a scripted model, and finds controls by keyboard.
 * The setup starts the model first, because its address is needed for the program's settings, and
 * reloads the window once these are made. Tests then script `model`, act through `view` and
 * compare with what `stored` reads from the agent server.
 */
import type { AgentSession, SessionSnapshot } from '@velmor/shared/agent-server/session';
import type { Locator, Page } from 'playwright-core';
import { onTestFinished } from 'vitest';
import { startScriptedProvider } from '../../../platform/agent-server/testing/scripted-provider.ts';
import { signedInUser } from '../../testing/new-user.ts';
import type { ProgramOptions } from '../../testing/running-program.ts';
import { WorkWindow } from '../../testing/work-window.ts';
import { ConversationView } from './conversation-view.ts';
import { selectOwnModel } from './own-model.ts';

/** A user with a new session open, whose model answers as the test says. Commands need the user's permission. */
export async function userWithScriptedModel(options?: Partial<ProgramOptions>) {
  const model = await startScriptedProvider();
  // Registered before the user is set up, so the model is closed even when a later step of the
  // setup throws.
  onTestFinished(() => model.close());
  const user = await signedInUser(options);
  const { program, agent } = user;
  const workspace = await agent.defaultWorkspace();
  await agent.ensureStarted();
  await program.request('halden:updatePermissionMode', { workspaceId: workspace.id, mode: 'smart' });
  await selectOwnModel(program, model.url);
  const work = new WorkWindow(program);
  await work.reload();

  /** What the agent server has stored for the session with this title. */
  async function stored(title: string): Promise<SessionSnapshot> {
    const sessions = `/workspace/${workspace.id}/sessions`;
    const { items } = await agent.call<{ items: AgentSession[] }>(sessions);
    // The first match counts, so a test that reads a session needs a title of its own for it.
    const session = items.find((each) => each.title === title);
    if (!session) throw new Error(`No session is called "${title}".`);
    return (await agent.call<{ item: SessionSnapshot }>(`${sessions}/${session.id}/snapshot`)).item;
  }
  return { ...user, model, work, workspace, stored, page: program.page, view: new ConversationView(program.page) };
}

export { gate } from './gate.ts';

const MAX_TAB_STOPS = 200;

/** Moves the focus to a control with the Tab key only. */
export async function tabTo(page: Page, control: Locator): Promise<void> {
  await control.waitFor({ state: 'attached' });
  for (let stops = 0; stops < MAX_TAB_STOPS; stops += 1) {
    // Focus is checked before Tab is pressed, so a control that already has it keeps it.
    if (await control.evaluate((element) => element.matches(':focus'))) return;
    await page.keyboard.press('Tab');
  }
  throw new Error(`Tab does not reach ${control}.`);
}
