/*
 * Lets an agent with scripted model replies open and read a page in a workspace whose folder is a
 * symbolic link. The workspace is added and the page addressed by the link's path, and the tool
 * results handed back to the model show whether both steps worked.
 */
import { symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { ConversationView } from '../session/testing/conversation-view.ts';
import { userWithScriptedModel } from '../session/testing/scripted-user.ts';

test('the agent can browse in a linked workspace that no page has opened', async () => {
  const { agent, home, model, program } = await userWithScriptedModel();
  const workspacePath = join(home.folder, 'link');
  symlinkSync(home.makeFolder('real'), workspacePath);
  writeFileSync(join(workspacePath, 'index.html'), '<h1>Behind a link</h1>');
  const workspace = await agent.addWorkspace(workspacePath, 'allow');
  // The session view creates the views of the tabs.
  await new ConversationView(program.page).editor.waitFor();

  const url = pathToFileURL(join(workspacePath, 'index.html')).href;
  // The second reply is a function because the page handle exists only in the result of the first
  // call, from which the pattern picks it.
  model.reply(
    [{ call: 'velmor-browser_open', input: { url, presentation: 'automation' } }],
    ({ results }) => [{ call: 'velmor-browser_snapshot', input: { pageHandle: /pg_\w+/.exec(String(results))?.[0] } }],
    'Done',
  );
  const session = await agent.openSession(workspace);
  await session.prompt('Read the page');
  await session.event('session.idle');
  expect(model.calls.slice(1).flatMap(({ results }) => results)).toEqual([
    expect.stringContaining('"agentControlled":true'),
    expect.stringContaining('heading "Behind a link"'),
  ]);
});
