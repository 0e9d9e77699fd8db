/*
 * Checks the sidebar's conversation history against a local cloud: a load that fails, a new
 * conversation while scrolled down, and a deletion between two loaded pages. The paging tests get
 * their rows from userWithHistory, which creates them by direct requests and then reloads the page
 * so that it fetches them.
 */
import { expect, it } from 'vitest';
import { isInView } from '../testing/in-view.ts';
import { userInChat } from './testing/chat-user.ts';

it('says that the history has not loaded, and loads it when the service answers again', async () => {
  const { page, cloud, chat, work } = await userInChat();
  await chat.ask('Still here?');
  await chat.conversation('Still here?').waitFor();
  await cloud.control('POST', 'fault', { path: '/api/v1/conversation/list', status: 503, times: 1000 });
  await page.reload();
  await chat.enter();
  const notice = work.sidebar.getByRole('alert');
  await notice.getByRole('button', { name: '重试' }).waitFor();
  expect(await work.sidebar.getByText('暂无数据').count()).toBe(0);

  // The retry button is not clicked, so the list has to recover by itself.
  await cloud.control('DELETE', 'fault');
  await chat.conversation('Still here?').waitFor();
  await notice.waitFor({ state: 'detached' });
});

it('shows a new conversation at the top of a scrolled history', async () => {
  const { page, chat, work } = await userWithHistory(70);
  await chat.conversation('Old 70').hover();
  const rows = work.sidebar.getByRole('link');
  // Anchored, because the plain name "Old 1" would also match "Old 10" to "Old 19".
  const oldest = chat.conversation(/^Old 1$/);
  await expect
    .poll(async () => {
      await page.mouse.wheel(0, 5000);
      return (await oldest.count()) > 0 && isInView(oldest);
    })
    .toBe(true);

  await chat.ask('The new one');
  await chat.conversation('The new one').waitFor();
  await expect.poll(() => isInView(chat.conversation('The new one'))).toBe(true);
  // 71 conversations exist now, so 30 rows mean that the list is back at its first page.
  expect(await rows.count()).toBe(30);
});

it('still leads to the oldest conversation after one at the end of the first page was deleted', async () => {
  const { page, chat, work } = await userWithHistory(40);
  const rows = work.sidebar.getByRole('link');
  await chat.conversation('Old 40').hover();
  // To the end of the first page at once. The second page is then added below what the user sees.
  await page.mouse.wheel(0, 5000);
  await expect.poll(() => rows.count()).toBe(40);
  // With the newest first, page one holds Old 40 to Old 11. Deleting Old 13 moves Old 10 from
  // place 31 to 30, across the page boundary.
  await chat.delete('Old 13');
  const oldest = chat.conversation(/^Old 1$/);
  // The dialog took the pointer away, and the wheel scrolls what is under it.
  await chat.conversation('Old 14').hover();
  await expect
    .poll(async () => {
      await page.mouse.wheel(0, 200);
      return (await oldest.count()) > 0 && isInView(oldest);
    })
    .toBe(true);
});

/** A user with this many conversations, "Old 1" the oldest, and a low window. */
async function userWithHistory(count: number) {
  const user = await userInChat();
  await user.work.resize(1200, 500);
  for (let at = 1; at <= count; at += 1) {
    const rest = { conversationType: 0, questionType: 0, search: 0, answer: '', model: '' };
    const created = await user.program.request('createConversation', { question: `Old ${at}`, ...rest });
    expect(created.code).toBe(0);
  }
  await user.page.reload();
  await user.chat.enter();
  return user;
}
