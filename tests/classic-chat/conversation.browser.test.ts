/*
 * Takes a user through conversations in the classic chat: streaming, history, switching, slow or
 * failing requests, sources, options and scrolling. The tests share a pattern: replies are queued
 * in a scripted model, gates hold an answer halfway, and faults in the cloud delay or break a
 * request, so that the user can act at an exact moment. Many checks type with the page's keyboard
 * instead of filling the field, because the text then lands only where the focus really is. The
 * queued replies are used up in the order in which the requests reach the model.
 */
import { expect, it } from 'vitest';
import { until } from '../../shared/testing/until.ts';
import { gate } from '../session/testing/gate.ts';
import { recordingBrowser } from '../settings/testing/recording-browser.ts';
import { userInChat } from './testing/chat-user.ts';

it('streams an answer, sends the history with the next question, and stops', async () => {
  const { page, chat, model } = await userInChat();
  const rest = gate();
  // The gate holds the first answer after its first half. The second one falls silent without
  // ending, so its request stays open until the user stops it.
  model.reply([{ reasoning: 'Easy.' }, { text: 'Half ' }, rest, { text: 'and half' }], [{ text: 'So far' }, 'silence']);
  await chat.ask('First?');
  await chat.says('Half');
  await chat.field.fill('Too early');
  // An answer is still streaming, so this must not be sent. The history checked below has no such
  // question.
  await chat.field.press('Enter');
  await chat.button(/思考/).click();
  await chat.says('Easy.');
  rest.open();
  await chat.says('Half and half');
  // The finished answer replaces the view of the streamed one, and its reasoning stays open.
  await chat.log.locator('[aria-busy="true"]').waitFor({ state: 'detached' });
  await chat.says('Easy.');

  // Neither a clicked button nor the answer takes text.
  await chat.field.fill('');
  await chat.button(/思考/).click();
  await page.keyboard.type('Sec');
  // A selected text is not replaced either.
  await page.keyboard.press('Control+a');
  await chat.log.getByText('Half and half').click();
  await page.keyboard.type('ond?');
  expect(await chat.field.inputValue()).toBe('Second?');
  await chat.button('发送').click();
  await chat.says('So far');
  await page.keyboard.type('Thi');
  // Arrays must match in length, so this also proves that the history holds nothing else. The
  // content of the answer comes without its reasoning.
  expect(model.calls[1]?.body).toMatchObject({
    messages: [
      { role: 'user', content: 'First?' },
      { role: 'assistant', content: 'Half and half' },
      { role: 'user', content: 'Second?' },
    ],
  });
  await chat.button('停止').click();
  // The model is silent, so its request can end only because the program gives it up.
  await until('the request to the model to end', () => model.open === 0);
  await chat.button('停止').waitFor({ state: 'detached' });
  await page.keyboard.type('rd?');
  expect(await chat.field.inputValue()).toBe('Third?');

  await page.reload();
  await chat.enter();
  // The stopped answer must have been stored too, with the text that had arrived. The exact count
  // of one rules out a copy from the stream beside the stored answer.
  for (const text of ['Half and half', 'So far']) {
    await expect.poll(() => chat.log.getByText(text, { exact: true }).count()).toBe(1);
  }
  // Opening the stored conversation must not ask the model again.
  expect(model.calls.length).toBe(2);
  // The draft goes on where it ended.
  await page.keyboard.type(' Yes.');
  expect(await chat.field.inputValue()).toBe('Third? Yes.');
});

it('leads back to the first question of a long conversation, and then answers the last one', async () => {
  const { program, page, chat, model } = await userInChat();
  model.reply('Answer');
  await chat.ask('Question 0');
  await chat.says('Answer');
  const conversationId = Number(/chat\/(\d+)/.exec(page.url())?.[1]);
  const answer = 'Long answer.\n\n'.repeat(20);
  const rest = { conversationId, answer, conversationType: 0, questionType: 0, model: '', search: 0, status: 1 };
  // Stores the questions directly, without the model, and waits for each one, so that their order
  // is certain. The long answers make the list far higher than the window.
  for (let at = 1; at <= 25; at++) await program.request('addNewChat', { ...rest, question: `Question ${at}` });
  await page.reload();
  await chat.enter();
  await chat.says('Question 25');
  // The oldest question is not loaded at first, so the way back has to fetch it.
  expect(await chat.log.getByText('Question 0').count()).toBe(0);
  // The wheel acts on what is under the pointer.
  await chat.log.hover();
  await until('the first question', async () => {
    // Scrolls in small steps, again and again, because earlier questions are added only on the way
    // up.
    await page.mouse.wheel(0, -300);
    return chat.log.getByText('Question 0').isVisible();
  });
  // Questions 0 to 25, in order: a part that was loaded twice or left out would show here.
  expect(await chat.log.getByText(/^Question/).allTextContents()).toEqual(
    Array.from({ length: 26 }, (_, at) => `Question ${at}`),
  );
  model.reply('Last answer');
  await chat.ask('Last question');
  await chat.says('Last answer');
});

it('keeps the answers of two conversations apart and the text for the next question, and stops a deleted answer', async () => {
  const { page, chat, model } = await userInChat();
  const first = gate();
  model.reply([{ text: 'From the ' }, first, { text: 'first' }], [{ text: 'From the second' }, 'silence']);
  await chat.ask('One');
  await chat.says('From the');
  await chat.field.fill('Two');
  // The text typed during the first answer moves along into the new conversation and is sent
  // there.
  await page.getByRole('button', { name: '新对话' }).first().click();
  await chat.field.press('Enter');
  await chat.says('Two');
  await chat.says('From the second');

  first.open();
  // The one request still open is the silent one of the second conversation.
  await until('the first answer to end', () => model.open === 1);
  expect(await chat.log.innerText()).not.toContain('first');
  // Clicks and looks within the page, a single timer turn apart. Separate calls from the test
  // would take longer and could hide a late switch.
  const opened = await chat.conversation('One').evaluate(async (row) => {
    row.click();
    await new Promise((resolve) => setTimeout(resolve));
    return row.getAttribute('aria-current');
  });
  // A question that is typed right after the click is sent in this conversation.
  expect(opened).toBe('page');
  await chat.says('From the first');
  // The answer ended while another conversation was shown, and must not appear both as streamed
  // and as stored text.
  expect(await chat.log.getByText('From the first').count()).toBe(1);
  // Deletes a conversation that is not the one shown. Its silent answer has to end, and the open
  // conversation has to stay.
  await chat.delete('Two');
  await until('the second answer to end', () => model.open === 0);
  await chat.says('From the first');
});

it('stays in the conversation that the user has opened while another one was created or deleted', async () => {
  const { page, cloud, chat, model } = await userInChat();
  model.reply('Answer one', 'Answer two', 'Next answer');
  await chat.ask('One');
  await chat.says('Answer one');
  // Delays the request that the action causes, and opens the first conversation before the
  // response arrives. The late response must not lead the user away from there.
  const slowly = async (path: string, delayMs: number, act: () => Promise<void>) => {
    await cloud.control('POST', 'fault', { path, method: 'POST', delayMs });
    await act();
    await chat.conversation('One').click();
    await chat.says('Answer one');
  };

  await page.getByRole('button', { name: '新对话' }).first().click();
  await slowly('/api/v1/conversation/question', 3000, async () => {
    await chat.field.fill('Two');
    await chat.field.press('Enter');
  });
  // Typed before the second conversation exists and sent after it has appeared, so its creation
  // must neither take the text nor move it.
  await chat.field.fill('Next');
  await chat.conversation('Two').waitFor();
  await chat.field.press('Enter');
  // The names of the replies follow the queue, not the questions. Here the question Next is the
  // second to reach the model, so it gets Answer two, and the question Two gets Next answer.
  await chat.says('Answer two');
  expect(await chat.log.innerText()).toContain('Answer one');
  await chat.conversation('Two').click();
  await chat.says('Next answer');

  // Longer than the ten seconds after which the dialog can be closed, so the deletion is still
  // under way when the user goes on.
  await slowly('/api/v1/conversation/delete', 13_000, async () => {
    await chat.beginDeleting('Two');
    // The question can be closed after ten seconds.
    await page.getByRole('dialog').getByRole('button', { name: '关闭' }).click();
  });
  await chat.conversation('Two').waitFor({ state: 'detached' });
  await chat.says('Answer one');
});

it('takes the next question while one is sent slowly, also in the middle of a word of an input method', async () => {
  const { page, cloud, chat, model } = await userInChat();
  model.reply('Answer one', 'Answer two');
  // The debugging protocol can leave a word of an input method unfinished, which the normal
  // keyboard calls of the page cannot do.
  const debug = await page.context().newCDPSession(page);
  // Puts the caret at the end of the unfinished word.
  const compose = (text: string) =>
    debug.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
  // Without a status the request is only late; with one it also fails.
  const askSlowly = async (question: string, status?: number) => {
    const path = '/api/v1/conversation/question';
    await cloud.control('POST', 'fault', { path, method: 'POST', delayMs: 500, status });
    await chat.field.fill(question);
    await chat.field.press('Enter');
  };

  // The first conversation since the start: its page has not been shown before.
  await askSlowly('One?');
  const next = 'This is typed while the conversation is created, and its page is opened.';
  // The 72 characters at 20 ms each take about 1.4 seconds, so the typing begins before the 500 ms
  // of the request are over and ends after them.
  await page.keyboard.type(next, { delay: 20 });
  await chat.says('Answer one');
  expect(await chat.field.inputValue()).toBe(next);
  await page.getByRole('button', { name: '新对话' }).first().click();

  // Listens before the question is sent, so that the message cannot be missed.
  const created = page.waitForEvent('console', (message) => message.text().includes('createConversation'));
  await askSlowly('Two?');
  // The word is begun in the field of the page that is about to be replaced, and finished in the
  // next one.
  await compose('nihao');
  await created;
  // The new conversation has a field of its own.
  await page.keyboard.insertText('你好');
  await chat.says('Answer two');
  await page.keyboard.type('!');
  expect(await chat.field.inputValue()).toBe('你好!');

  await askSlowly('Three?', 500);
  await compose('zaijian');
  await page.getByText('请求失败').waitFor();
  await page.keyboard.insertText('再见');
  // The failed question comes back on a line above the text that was typed meanwhile, so neither
  // is lost.
  await expect.poll(() => chat.field.inputValue()).toBe('Three?\n再见');
  await page.keyboard.type('!');
  expect(await chat.field.inputValue()).toBe('Three?\n再见!');
});

it('goes on with an answer when the window is closed, and stores it at the latest when the program ends', async () => {
  const { start, program, cloud, page, chat, model } = await userInChat();
  const rest = gate();
  model.reply([{ text: 'Half ' }, rest, { text: 'and half' }]);
  // The storing of the answer is made to fail, so the program has to try again later.
  await cloud.control('POST', 'fault', { path: '/api/v1/conversation/question', method: 'PUT', status: 502 });
  await chat.ask('First?');
  await chat.says('Half');
  const conversationId = Number(/chat\/(\d+)/.exec(page.url())?.[1]);
  await program.send('window:close');
  // The rest of the answer comes only now that the window has been closed.
  rest.open();
  await program.hears('askQuestion', ({ finish }) => finish);

  // The second request ends the program, which may be gone before it can reply, so a failed call
  // is accepted here. The exit code on the next line is what counts.
  await program.send('window:close').catch(() => {});
  expect(await program.host.ended).toBe(0);
  // Starts anew with the same cloud, so the answer can be read only if it was stored.
  const next = await start({ cloud });
  const { data } = await next.program.request('getChatList', { page: 1, pageSize: 10, conversationId });
  expect(data?.items).toMatchObject([{ answer: 'Half and half', status: 1 }]);
});

it('shows an answer complete and only once after its stream broke, and explains a refusal', async () => {
  const { program, cloud, chat, model } = await userInChat();
  // The second reply starts from the beginning, so the piece from the broken one has to go.
  // Otherwise the answer would read One One answer.
  model.reply([{ text: 'One ' }, 'cut'], [{ text: 'One ' }, { text: 'answer' }]);
  await chat.ask('Broken?');
  await chat.says('One answer');

  await cloud.control('POST', 'fault', { path: '/api/v1/ask', status: 403 });
  await chat.ask('Refused?');
  await chat.says('AI 服务异常，请稍后重试~');

  await cloud.control('POST', 'fault', { path: '/api/v1/conversation/question', method: 'POST', cut: true });
  await chat.field.fill('Unsent?');
  await chat.field.press('Enter');
  await program.notice('请求失败');
  // The question was not stored, so the user gets it back in the field.
  await expect.poll(() => chat.field.inputValue()).toBe('Unsent?');
  // The failures must not have signed the user out.
  expect((await program.request('getUserInfo')).data?.isVisitor).toBe(false);
});

it('lists the sources of an answer, opens only web pages of them, and shows a linked file in its own window', async () => {
  const browser = recordingBrowser();
  const { page, cloud, chat } = await userInChat(browser.options);
  // The search result is plain text with one property on a line, which the program has to take
  // apart.
  const source = (id: number, url: string) => ({
    type: 'tool',
    extra: { name: 'search_result', search_result: `id: ${id}\nname: Page ${id}\nurl: ${url}\nsitename: Site` },
  });
  const events = [
    source(1, 'file:///etc/passwd'),
    source(2, 'https://example.com/a'),
    source(3, 'https://example.com/b'),
    { type: 'stream', message: 'It is so[2]. See [hosts](/etc/hosts).' },
  ];
  // Server-sent events: a data line and an empty line for each event, and a closing mark. The
  // fault serves this text as the answer, so the model is not asked.
  const body = `${events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join('')}data: [DONE]\n\n`;
  await cloud.control('POST', 'fault', { path: '/api/v1/ask', status: 200, body });
  await chat.ask('Is it?');
  // All three are counted, also the one whose address is a file and whose button is disabled
  // below.
  await chat.button('3个源').click();
  const panel = page.getByRole('complementary', { name: '引用' });
  await panel.waitFor();
  await page.keyboard.type('Why?');
  expect(await chat.field.inputValue()).toBe('Why?');
  await panel.getByRole('button', { name: 'Page 2' }).dblclick();
  expect(await browser.opened()).toBe('https://example.com/a');
  await panel.getByRole('button', { name: 'Page 3' }).click();
  expect(await browser.opened()).toBe('https://example.com/b');
  expect(await panel.getByRole('button', { name: 'Page 1' }).isDisabled()).toBe(true);
  await page.getByRole('link', { name: 'hosts' }).click();
  // The preview opens as another page of the same context, so all pages are searched.
  await until('the preview window', () =>
    page
      .context()
      .pages()
      .some((each) => each.url().includes('file-preview')),
  );
  // The panel belongs to the answer, so it must not stay open beside a new conversation.
  await page.getByRole('button', { name: '新对话' }).first().click();
  await panel.waitFor({ state: 'detached' });
});

it('shows the options of an answer, and gets an answer to the chosen one', async () => {
  const { chat, model } = await userInChat();
  const markup = (name: string, content: string) => `<${name}>${content}</${name}>`;
  const options = markup('question', 'Which **colour**?') + markup('options', '["Red","Blue"]');
  const call = markup('ask_followup_question', options);
  const rest = gate();
  // Holds back the last five characters, tion>, so the closing tag is incomplete while the first
  // checks run.
  model.reply([{ text: call.slice(0, -5) }, rest, { text: call.slice(-5) }], 'Blue it is.');
  await chat.ask('Paint it');
  await chat.says('Which colour?');
  // The option is already visible but cannot be chosen until the whole call has arrived.
  expect(await chat.button('Blue').isDisabled()).toBe(true);
  // No piece of the markup may show as text, not even while its end is missing.
  expect(await chat.log.innerText()).not.toMatch(/[<>]|思考/);
  rest.open();
  await until('the options', () => chat.button('Blue').isEnabled());
  await chat.button('Blue').click();
  await chat.says('Blue it is.');
  await until('the choice', () => chat.button('Blue').isDisabled());
  expect(await chat.button('Blue').getAttribute('aria-pressed')).toBe('true');
  // The empty objects match whatever the first two messages are. Only the third, the choice sent
  // as a question of the user, matters.
  expect(model.calls[1]?.body).toMatchObject({ messages: [{}, {}, { role: 'user', content: 'Blue' }] });
});

it('keeps the place of a reader who has scrolled up when the column gets narrower', async () => {
  const { page, chat, model } = await userInChat();
  // The lines are long enough to wrap, so a narrower column makes the text above the reader higher
  // and would push the line away.
  const lines = Array.from({ length: 60 }, (_, n) => `Line ${n}: ${'several words '.repeat(30)}`);
  model.reply([{ text: [...lines, 'The end'].join('\n\n') }]);
  await page.setViewportSize({ width: 1400, height: 800 });
  await chat.ask('Long?');
  await chat.says('The end');
  const list = chat.log.locator('..');
  const lineInView = () =>
    list.evaluate((element) => {
      const { left, top, width } = element.getBoundingClientRect();
      return element.ownerDocument.elementFromPoint(left + width / 2, top + 48)?.textContent.slice(0, 8);
    });

  const position = () => list.evaluate(({ scrollTop }) => scrollTop);
  const end = await position();
  await list.hover();
  await page.mouse.wheel(0, -2000);
  // A precision of -1 accepts a difference of less than 5 pixels.
  await expect.poll(position).toBeCloseTo(end - 2000, -1);
  const line = await lineInView();
  expect(line).toMatch(/^Line [1-5]\d/);
  await page.setViewportSize({ width: 900, height: 800 });
  // Waits for the new layout, as a look before it would find the old line in any case.
  await expect.poll(() => list.evaluate((element) => element.clientWidth < 900)).toBe(true);
  expect(await lineInView()).toBe(line);
});

it('keeps its conversation open when the user presses the back button of the mouse in work mode', async () => {
  const { page, chat, model } = await userInChat();
  model.reply('Here');
  await chat.ask('Where?');
  await chat.says('Here');
  await page.getByText('工作模式', { exact: true }).click();
  // Listens before going back and waits for the event, so that the step in the history is over
  // when the chat is entered again.
  await page.evaluate(`new Promise((went) => {
    addEventListener('popstate', went, { once: true });
    history.back();
  })`);
  await chat.enter();
  await chat.says('Here');
});
