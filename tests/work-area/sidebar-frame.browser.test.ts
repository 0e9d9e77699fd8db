/*
 * Checks the sidebar as a frame: its width under the mouse, the labels that depend on this width,
 * and the unread mark of a session that finishes in the background. The unread state is read both
 * from the page and from the host's snapshot, because opening the session must clear it in both.
 */
import { expect, it } from 'vitest';
import { PageSession } from '../testing/page-agent.ts';
import { WorkSidebar } from '../testing/work-sidebar.ts';
import { userAtWork } from '../testing/work-window.ts';

it('can be resized by its edge, shortens its labels, and marks unread sessions', async () => {
  const { program, agent, page, work } = await userAtWork();
  const sidebar = new WorkSidebar(program);
  const width = async () => (await sidebar.root.boundingBox())?.width;
  await work.resize(1100, 800);

  await page.mouse.move(250, 400);
  // The drag starts on the edge, at x = 250, and goes far beyond the limit, so the width stops at
  // 400.
  await page.mouse.down();
  await page.mouse.move(1000, 300, { steps: 3 });
  await page.mouse.up();
  // A move after the release must not change the width any more.
  await page.mouse.move(300, 300);
  await expect.poll(width).toBe(400);

  // With letters of this size, the full labels fit into the widest sidebar but not into the narrowest.
  await page.addStyleTag({ content: 'aside [role="radiogroup"] * { font-size: 24px }' });
  const shortLabel = sidebar.root.getByText('工作', { exact: true });
  expect(await shortLabel.count()).toBe(0);
  // The edge is at x = 400 now, and a double-click on it sets the narrowest width.
  await page.mouse.dblclick(400, 400);
  await expect.poll(width).toBe(200);
  await shortLabel.waitFor();

  const { id: workspaceId } = await agent.defaultWorkspace();
  const sessionId = await sidebar.addSession(workspaceId, 'In the background');
  await new PageSession(program, workspaceId, sessionId).prompt('Hello');
  const unread = sidebar.workspace(workspaceId).getByRole('img', { name: '未读' });
  await unread.waitFor();
  await sidebar.workspaceRow(workspaceId).click();
  await sidebar.session(sessionId).click();
  await unread.waitFor({ state: 'detached' });
  const hostActivity = async () => (await program.fetch('app://activity/snapshot')).data;
  await expect.poll(hostActivity).toMatchObject({ activities: [{ idleUnreadSessionIds: [] }] });
});
