import { until } from '../../../shared/testing/until.ts';
import { ConversationView } from '../../session/testing/conversation-view.ts';
import type { RunningProgram } from '../../testing/running-program.ts';

/**
 * Opens and closes a tab, which also makes the folder's runtime. On a machine under heavy load the start of the views'
 * browser can take longer than the ten seconds that the agent's first tab is given.
 */
export async function startViewBrowser(program: RunningProgram, workspacePath: string): Promise<void> {
  // The session view makes the views of the tabs.
  await new ConversationView(program.page).editor.waitFor();
  const { data } = await program.request('browser:createTab', {
    workspacePath,
    url: 'data:text/html,<title>Up</title>',
  });
  await until(
    'the first tab',
    async () => (await program.request('browser:listTabs', { workspacePath })).data?.[0]?.title === 'Up',
  );
  await program.request('browser:closeTab', { workspacePath, tabId: String(data?.tabId) });
}
