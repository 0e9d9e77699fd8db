import { ConversationView } from '../../session/testing/conversation-view.ts';
import type { RunningProgram } from '../../testing/running-program.ts';

/** Lets the agent open tabs for a folder that the window does not show. */
export async function makeBrowserRuntime(program: RunningProgram, workspacePath: string): Promise<void> {
  // The session view makes the views of the tabs.
  await new ConversationView(program.page).editor.waitFor();
  // Any action that names a folder makes its runtime.
  await program.request('browser:getSurfaceMode', { workspacePath });
}
