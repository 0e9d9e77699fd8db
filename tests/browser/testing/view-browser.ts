import { ConversationView } from '../../session/testing/conversation-view.ts';
import type { RunningProgram } from '../../testing/running-program.ts';

/**
 * Opens and closes a tab, which also makes the folder's runtime. On a machine under heavy load the start of the views'
 * browser can take longer than the ten seconds that the agent's first tab is given.
 */
export async function startViewBrowser(program: RunningProgram, workspacePath: string): Promise<void> {
  // The session view makes the views of the tabs.
  await new ConversationView(program.page).editor.waitFor();
  await program.page.evaluate(`firstTabLoaded = new Promise((resolve) => {
    rawChannels.on('browser:event', ({ type }) => type === 'dom-ready' && resolve());
  }); null`);
  const { data } = await program.request('browser:createTab', { workspacePath, url: 'data:text/html,' });
  await program.page.evaluate('firstTabLoaded');
  await program.request('browser:closeTab', { workspacePath, tabId: String(data?.tabId) });
}
