/*
 * Tests the classic chat over HTTP against a running cloud. Most tests share one cloud, and each
 * signs in users of its own, so their conversation lists do not mix. Tests that need a model start
 * a second cloud connected to a scripted provider, which plays back prepared replies and records
 * the requests it gets. Of the user's helpers, request gives the raw response, call the envelope,
 * and data its content, rejecting when the service refuses.
 */
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest';
import { startScriptedProvider } from '../../agent-server/testing/scripted-provider.ts';
import { CloudUser, eventsOf, STANDARD_MODEL as model } from '../testing/cloud-user.ts';
import { RunningCloud } from '../testing/running-cloud.ts';

let cloud: RunningCloud;
beforeAll(async () => {
  cloud = await RunningCloud.start();
});
afterAll(() => cloud.stop());

/**
 * Returns the raw response, so that a test can look at the status or read the events. The "file"
 * message in front checks that the answer takes up the user's message and not simply the first
 * one.
 */
function askFor(user: CloudUser, questionId: number, content: string): Promise<Response> {
  const messages = [
    { role: 'file', content: 'abc' },
    { role: 'user', content, model, search: 0 },
  ];
  return user.request('POST', 'ask', { messages, questionId, model, search: 0 });
}

it('streams an answer and keeps it with its steps and its source', async () => {
  const user = await CloudUser.signIn(cloud);
  const { questionId, conversationId } = await user.ask('天气\n如何😀');
  const events = await eventsOf(await askFor(user, questionId, '天气\n如何😀'));
  // Three events come before the text, which is why the text is read from the fourth on, with
  // slice(3).
  expect(events.map(({ type }) => type)).toEqual(['agent', 'thinking', 'tool', ...Array(5).fill('stream')]);
  expect(events[2].extra.name).toBe('search_result');
  // The source travels as lines of names and values in a fixed order, and the last value,
  // siteicon, is empty.
  expect(events[2].extra.search_result).toMatch(
    /^id: 1\nname: .+\nurl: http.+\ndisplay_url: .+\nsnippet: .+\nsitename: .+\nsiteicon: $/,
  );
  const answer = events
    .slice(3)
    .map(({ message }) => message)
    .join('');
  // Both lines of the question get their own quotation mark, and the emoji survives the cutting
  // into pieces.
  expect(answer).toContain('> 天气\n> 如何😀');

  // The stream has ended, yet the stored answer is still empty and its status 0: the page has to
  // send the text back itself.
  const [open] = (await user.questions(conversationId)).items;
  expect(open).toMatchObject({ itemId: questionId, status: 0, answer: '', generalOutline: '', model });
  // Sends the whole question back, as a page may do. The steps and the source must still be there
  // afterwards, although the update carries the fields of the open question.
  await user.data('PUT', 'conversation/question', { ...open, status: 1, answer, timeRange: '1秒' });
  await user.data('POST', 'conversation/upOrDown', { questionId, upOrDown: 'up' });
  expect((await user.questions(conversationId)).items).toMatchObject([
    { status: 1, answer, timeRange: '1秒', answerExtendList: [{ type: 'thinking' }], searchResultList: [{ id: 1 }] },
  ]);
});

it('answers "/tag" with a sentence and then the markup in one piece', async () => {
  const user = await CloudUser.signIn(cloud);
  const markup = '<ask_followup_question><question>哪个？</question></ask_followup_question>';
  const events = await eventsOf(await askFor(user, (await user.ask('x')).questionId, `/tag ${markup}`));
  // The markup has to arrive unbroken in one event, after a sentence that starts with neither a
  // tag nor a blank.
  expect(events.slice(3).map(({ message }) => message)).toEqual([expect.stringMatching(/^[^<\s]/), markup]);
});

it('puts the newest ten questions on the first page, from old to new', async () => {
  const user = await CloudUser.signIn(cloud);
  const { conversationId } = await user.ask('1');
  // The questions are sent one after the other, because the order of their arrival is what the
  // pages are checked for.
  for (let number = 2; number <= 12; number += 1) await user.ask(String(number), { conversationId });
  const pages = [await user.questions(conversationId), await user.questions(conversationId, 2)];
  // Twelve questions at ten to a page: the first page holds 3 to 12 and reports more, the second
  // holds the remaining 1 and 2.
  expect(pages.map(({ items, hasMore }) => [items.map(({ question }) => question).join(), hasMore])).toEqual([
    ['3,4,5,6,7,8,9,10,11,12', true],
    ['1,2', false],
  ]);
});

it('lists conversations newest first, titled by their first question that is no attachment', async () => {
  const user = await CloudUser.signIn(cloud);
  // A question of type 1 stands for attachments: its text is a list of file keys, which would make
  // a useless title.
  const { conversationId } = await user.ask('key1,key2', { questionType: 1 });
  await user.ask('这是什么', { conversationId });
  // The conversationId 0 opens a new conversation just as a missing one does. The calls in the
  // array run in order, so "third" is the newest.
  const [second, third] = [await user.ask('second', { conversationId: 0 }), await user.ask('third')];
  // No status was sent: the attachment counts as answered at once, while the real question starts
  // open.
  expect((await user.questions(conversationId)).items.map(({ status }) => status)).toEqual([1, 0]);

  await user.data('POST', 'conversation/rename', { conversationId: second.conversationId, question: 'Renamed' });
  // Renaming does not move a conversation to the front. Two of the three fit on this page, so
  // there are more.
  expect(await user.data('GET', 'conversation/list?page=1&pageSize=2')).toMatchObject({
    items: [{ question: 'third' }, { question: 'Renamed' }],
    total: 3,
    hasMore: true,
  });
  // The object also holds a questionId, which the route drops.
  await user.data('POST', 'conversation/delete', third);
  // Two conversations are left, so the second page of size one shows the oldest, titled by its
  // second question.
  expect(await user.data('GET', 'conversation/list?page=2&pageSize=1')).toEqual({
    items: [{ conversationId, question: '这是什么', createTime: expect.any(String) }],
    total: 2,
    hasMore: false,
  });
  // The search finds part of a title and ignores case: "renam" matches "Renamed".
  expect((await user.data('POST', 'conversation/search', { keyword: 'renam' })).total).toBe(1);
});

it("keeps one user out of another's conversations", async () => {
  const [owner, other] = [await CloudUser.signIn(cloud), await CloudUser.signIn(cloud)];
  const { questionId, conversationId } = await owner.ask('mine');
  // Compared again at the end, to show that none of the refused calls has changed anything.
  const before = await owner.questions(conversationId);
  await expect(other.questions(conversationId)).rejects.toThrow('对话不存在');
  await expect(other.ask('yours', { conversationId })).rejects.toThrow('对话不存在');
  await expect(other.data('POST', 'conversation/delete', { conversationId })).rejects.toThrow('对话不存在');
  await expect(other.data('PUT', 'conversation/question', { itemId: questionId, answer: 'x' })).rejects.toThrow(
    '问题不存在',
  );
  // The ask route answers a refusal with an error status, unlike the calls above, whose refusals
  // are read from the envelope.
  expect((await askFor(other, questionId, 'x')).status).toBe(400);
  expect((await other.data('GET', 'conversation/list')).items).toEqual([]);
  expect(await owner.questions(conversationId)).toEqual(before);
});

it('answers a recording of 2000 bytes with a text, and a shorter one with a refusal', async () => {
  const user = await CloudUser.signIn(cloud);
  // The recording is made of zero bytes, since its length alone decides.
  const dictate = (bytes: number) => user.call('POST', 'chat/audioToText', new File([new Uint8Array(bytes)], 'a.webm'));
  expect(await dictate(2000)).toMatchObject({ code: 0, data: { text: expect.stringContaining('示例') } });
  expect(await dictate(1999)).toMatchObject({ code: 1009 });
});

/**
 * Has to be called inside a test, as onTestFinished belongs to the running one. Each clean-up is
 * registered right after its start, so the provider is closed even if the cloud fails to come up.
 */
async function userWithModel() {
  const provider = await startScriptedProvider();
  onTestFinished(() => provider.close());
  const own = await RunningCloud.start({ VELMOR_MODEL_URL: provider.url });
  onTestFinished(() => own.stop());
  return { provider, user: await CloudUser.signIn(own) };
}

it('has a connected model answer, with the conversation, its pictures and the steps of its reasoning', async () => {
  const { provider, user } = await userWithModel();
  const { fileKey } = await user.data('POST', 'file/upload', new File(['picture'], 'a.png'));
  const { fileKey: report } = await user.data('POST', 'file/upload', new File(['pdf'], 'b.pdf'));
  const { questionId, conversationId } = await user.ask('And this?');
  const messages = [
    { role: 'user', content: 'Hello' },
    { role: 'assistant', content: 'Hi' },
    { role: 'file', content: `${fileKey},${report}` },
    { role: 'user', content: 'And this?' },
  ];
  // The pieces are cut at awkward places on purpose. "A pic" and "ture." must join into one step,
  // the blank line starts the second step, and the tags must not be torn apart in the stream.
  const steps = [{ reasoning: 'A pic' }, { reasoning: 'ture.\n\nSmall.' }, { text: 'A ' }, { text: '<a:b>dot</a:b>.' }];
  // The first reply refuses the request, so the cloud has to ask again without pictures; the
  // second attempt gets the steps. The provider therefore records two calls.
  provider.reply({ status: 400, body: 'no pictures' }, steps);
  const events = await eventsOf(await user.request('POST', 'ask', { messages, questionId, model, search: 0 }));
  expect(events.map(({ type, message }) => `${type} ${message}`)).toEqual([
    'agent ',
    'thinking A picture.',
    'thinking Small.',
    'stream A ',
    'stream <a:b>dot',
    'stream </a:b>.',
  ]);

  const [withPicture, asText] = provider.calls.map(({ body }) => (body as { messages: unknown[] }).messages);
  const picture = { type: 'image_url', image_url: { url: 'data:image/png;base64,cGljdHVyZQ==' } };
  // The report is not sent as a picture; a text that names the file takes its place.
  const unread = { type: 'text', text: expect.stringContaining('b.pdf') };
  const asked = [
    { role: 'user', content: 'Hello' },
    { role: 'assistant', content: 'Hi' },
  ];
  const parts = [picture, unread, { type: 'text', text: 'And this?' }];
  // The "file" message does not reach the provider as a message of its own: its files become parts
  // of the user message that follows.
  expect(withPicture).toEqual([...asked, { role: 'user', content: parts }]);
  // In the second attempt the files shrink to their names, in front of the question in one plain
  // string.
  expect(asText).toEqual([...asked, { role: 'user', content: expect.stringMatching(/a\.png.*b\.pdf.*And this\?$/s) }]);
  expect((await user.questions(conversationId)).items).toMatchObject([
    { answerExtendList: [{ message: 'A picture.' }, { message: 'Small.' }], searchResultList: [] },
  ]);
});

it('breaks its own stream when the model breaks off, and answers an error when it refuses', async () => {
  const { provider, user } = await userWithModel();
  const { questionId } = await user.ask('x');
  const ask = () =>
    user.request('POST', 'ask', { messages: [{ role: 'user', content: 'x' }], questionId, model, search: 0 });
  // The first reply breaks off after some text, and the second refuses before any.
  provider.reply([{ text: 'Half' }, 'end'], { status: 429, body: 'busy' });
  // The answer has already begun with a success status, so cutting the connection is the way left
  // to report the failure. The error appears while the body is read.
  await expect(ask().then((answer) => answer.text())).rejects.toThrow('terminated');
  // Nothing has been sent yet in this case, so the failure can still show in the status.
  expect((await ask()).status).toBe(502);
});

it("says below an answer that it has reached the model's output limit, also when that ends a block of code", async () => {
  const { provider, user } = await userWithModel();
  const { questionId } = await user.ask('继续');
  // The output limit is reached inside an open block of code.
  provider.reply([{ reasoning: 'Long' }, { text: '```js\nlet a' }, { finish: 'length' }]);
  const messages = [{ role: 'user', content: '写代码' }];
  const events = await eventsOf(await user.request('POST', 'ask', { messages, questionId, model, search: 0 }));
  const answer = events.flatMap(({ type, message }) => (type === 'stream' ? message : [])).join('');
  // The fence has to be closed before the notice, which would otherwise be shown as part of the
  // code.
  expect(answer).toBe('```js\nlet a\n```\n\n（回答达到了模型的输出上限。发送“继续”可以接着生成）');
});
