import { ConversationView } from '../../session/testing/conversation-view.ts';
import type { RunningProgram } from '../../testing/running-program.ts';

/** Lets the agent open tabs for a folder that is not shown in the window. */
export async function makeBrowserRuntime(program: RunningProgram, workspacePath: string): Promise<void> {
  // The session view creates the views of the tabs.
  await new ConversationView(program.page).editor.waitFor();
  // Any action with a folder creates its browser runtime.
  await program.request('browser:getSurfaceMode', { workspacePath });
}
