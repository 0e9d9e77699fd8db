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

  await cloud.control('DELETE', 'fault');
  await chat.conversation('Still here?').waitFor();
  await notice.waitFor({ state: 'detached' });
});

it('shows a new conversation at the top of a scrolled history', async () => {
  const { program, page, chat, work } = await userInChat();
  await work.resize(1200, 500);
  for (let count = 1; count <= 70; count += 1) {
    const rest = { conversationType: 0, questionType: 0, search: 0, answer: '', model: '' };
    const created = await program.request('createConversation', { question: `Old ${count}`, ...rest });
    expect(created.code).toBe(0);
  }
  await page.reload();
  await chat.enter();
  await chat.conversation('Old 70').hover();
  const rows = work.sidebar.getByRole('link');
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
  expect(await rows.count()).toBe(30);
});
