/*
 * Drives the chat mode with answers that are written here instead of coming from a real service. A
 * view enters the chat, hands the cloud a prepared response for the path of the next question, and
 * only then asks it. The prepared response has to be in place before the question is sent. Several
 * views start from the full answer of openAnswer and go on from there, and the market pages are
 * reached through the hash of the address.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { returnAfterwards } from './page-routes.ts';
import type { Stage } from './stage.ts';
import type { View } from './view.ts';

const fieldOf = (stage: Stage): Locator =>
  stage.page.getByRole('textbox', { name: stage.text('chat.inputPlaceholder') });

/**
 * Resolves only when the field for the question is there, so callers may fill it or press buttons
 * beside it straight away.
 */
async function enterChat(stage: Stage): Promise<void> {
  returnAfterwards(stage);
  await stage.page.getByTitle(stage.text('nav.chat'), { exact: true }).click();
  await fieldOf(stage).waitFor();
}

/** Shows another page of the chat mode. */
async function openInChat(stage: Stage, path: string): Promise<void> {
  await enterChat(stage);
  // The path is pasted into a quoted script, so it must hold no single quote or backslash. A
  // change of the hash moves the router without loading the document again.
  await stage.page.evaluate(`location.hash = '${path}'`);
}

/** Has the cloud answer the next question with these events. */
async function answer({ cloud }: Stage, events: object[]): Promise<void> {
  // Builds a stream of server-sent events, where a blank line ends each event. An event { type:
  // 'stream', message: 'Hi' } becomes the line data: {"type":"stream","message":"Hi"} and a blank
  // line. JSON.stringify escapes the line breaks inside a message, which would otherwise cut the
  // event in two.
  const body = `${events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join('')}data: [DONE]\n\n`;
  await cloud.control('POST', 'fault', { path: '/api/v1/ask', status: 200, body });
}

/**
 * The name and address appear twice, as fields and as lines of text in search_result. The id is
 * the number that the answer cites, so source 2 belongs to the mark [2].
 */
const source = (id: number, name: string, host: string) => ({
  type: 'tool',
  message: name,
  url: `https://${host}/rates`,
  extra: {
    name: 'search_result',
    search_result: `id: ${id}\nname: ${name}\nurl: https://${host}/rates\nsitename: ${host}`,
  },
});

async function ask(stage: Stage, question: string): Promise<void> {
  await fieldOf(stage).fill(question);
  await fieldOf(stage).press('Enter');
  // Waits for the question in the log, not for its answer. Callers wait for the part of the answer
  // that they need.
  await stage.page.getByRole('log').getByText(question, { exact: true }).waitFor();
}

async function openAnswer(stage: Stage): Promise<void> {
  const { say, page } = stage;
  await enterChat(stage);
  // The figures agree with each other: 3.6% a year is r = 0.003 a month, and 60 payments of 2000
  // give 2000 × (1.003^60 − 1) / 0.003 ≈ 131,263. Of this 120,000 was paid in, which leaves about
  // 11,000 of interest. Whoever changes one number has to change the text, the table and the code
  // block together.
  await answer(stage, [
    source(1, say('存款利率一览', 'Savings rates at a glance'), 'example.com'),
    source(2, say('年金终值怎么算', 'How to compute an annuity'), 'example.org'),
    {
      type: 'stream',
      message: say(
        '五年后大约有 **13.1 万元**，其中利息约 1.1 万元[1]。\n\n$$F = A \\cdot \\frac{(1+r)^n - 1}{r}$$\n\n',
        'After five years about **131,000**, of which 11,000 is interest[1].\n\n$$F = A \\cdot \\frac{(1+r)^n - 1}{r}$$\n\n',
      ),
    },
    {
      type: 'stream',
      message: say(
        '| 年化利率 | 累计本金 | 五年终值 |\n|---|--:|--:|\n| 2.4% | 120,000 | 127,362 |\n| 3.6% | 120,000 | 131,263 |\n\n',
        '| Annual rate | Paid in | After five years |\n|---|--:|--:|\n| 2.4% | 120,000 | 127,362 |\n| 3.6% | 120,000 | 131,263 |\n\n',
      ),
    },
    { type: 'stream', message: '```python\nprint(round(future_value(2000, 0.036, 5)))  # 131263\n```\n' },
    { type: 'stream', message: say('把它当作估算即可[2]。', 'Take it as an estimate[2].') },
  ]);
  await ask(
    stage,
    say(
      '年化 3.6%，每月存 2000 元，五年后大概有多少？',
      'Saving 2000 a month at 3.6%, what is there after five years?',
    ),
  );
  // This sentence is in the last event, so the table and the code before it have arrived as well.
  await page.getByText(say('把它当作估算即可', 'Take it as an estimate')).waitFor();
  // The text comes with its placeholder still in it, and the count is put in by hand. It has to
  // equal the number of sources sent above.
  await page.getByRole('button', { name: stage.text('chat.sourcesCount').replace('{{count}}', '2') }).waitFor();
}

/** Starts a recording on a machine without a microphone. */
async function dictate(stage: Stage): Promise<void> {
  // Replaces the browser's method in the page before the button calls it. The destination node has
  // no input, so the recording gets a real but silent audio stream and no device is needed.
  await stage.page.evaluate(
    'navigator.mediaDevices.getUserMedia = async () => new AudioContext().createMediaStreamDestination().stream',
  );
  await stage.button('tool.voiceInput').click();
  await stage.page.getByText(stage.text('tool.clickStop')).waitFor();
}

/** The chat mode, and the markets that belong to it. */
export const chatViews: View[] = [
  { name: 'chat-empty', user: 'at work', open: enterChat },
  { name: 'chat-answer', user: 'at work', open: openAnswer },
  {
    name: 'chat-sources',
    user: 'at work',
    async open(stage) {
      await openAnswer(stage);
      await stage.page.getByRole('button', { name: stage.text('chat.sourcesCount').replace('{{count}}', '2') }).click();
      await stage.page.getByRole('complementary', { name: stage.text('summary.cite') }).waitFor();
    },
  },
  {
    name: 'chat-refused',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      await enterChat(stage);
      // Takes the place of answer() here: the same path gets a bare status instead of a stream of
      // events.
      await stage.cloud.control('POST', 'fault', { path: '/api/v1/ask', status: 403 });
      await ask(stage, stage.say('为什么天空是蓝色的？', 'Why is the sky blue?'));
      await stage.page.getByRole('log').getByText(/AI/).last().waitFor();
    },
  },
  {
    name: 'chat-choice',
    user: 'at work',
    async open(stage) {
      const { say } = stage;
      await enterChat(stage);
      const question = say('用哪种**颜色**？', 'Which **colour**?');
      // The options are the text of a JSON array, since they travel inside the markup of the
      // message and not as a field of the event.
      const options = say('["红色","蓝色","你来决定"]', '["Red","Blue","You decide"]');
      await answer(stage, [
        {
          type: 'stream',
          message: `${say('还有一个问题。', 'One thing.')} <ask_followup_question><question>${question}</question><options>${options}</options></ask_followup_question>`,
        },
      ]);
      await ask(stage, say('画一只风筝', 'Paint a kite'));
      // A button with this name shows that the markup has been turned into choices and is not
      // displayed as text.
      await stage.page.getByRole('button', { name: say('蓝色', 'Blue') }).waitFor();
    },
  },
  {
    name: 'chat-row-menu',
    user: 'at work',
    async open(stage) {
      await openAnswer(stage);
      const row = stage.work.sidebar.getByRole('link').first();
      await row.hover();
      // The button of the menu is looked up from the parent of the link, because it lies beside
      // the link and not inside it.
      await row
        .locator('..')
        .getByRole('button', { name: stage.text('common.actions') })
        .click();
      await stage.page.getByRole('menu').waitFor();
    },
  },
  {
    name: 'chat-attachment',
    user: 'at work',
    async open(stage) {
      await enterChat(stage);
      const file = join(
        stage.home.folder,
        stage.say('三季度区域销售明细（含运费）.pdf', 'Q3 sales by region, with freight.pdf'),
      );
      // 2048 zero bytes are 2 KB, which is the 2 in the label awaited below. Another size needs
      // another label.
      writeFileSync(file, Buffer.alloc(2048));
      await stage.button('tool.uploadFile').click();
      await stage.program.choosePath(file);
      await stage.page.getByText('PDF 2').waitFor();
    },
  },
  {
    name: 'chat-dictation',
    user: 'at work',
    async open(stage) {
      await enterChat(stage);
      await dictate(stage);
    },
  },
  {
    name: 'chat-dictation-leave',
    user: 'at work',
    async open(stage) {
      await openAnswer(stage);
      await dictate(stage);
      // Leaves while the recording is still going, and this is what brings up the dialog.
      await stage.button('chat.newChat', stage.work.sidebar).click();
      await stage.page.getByRole('dialog').waitFor();
    },
  },
  {
    name: 'chat-mcp-market',
    user: 'at work',
    async open(stage) {
      await openInChat(stage, '/mcpMarket');
      await stage.page.getByText(stage.text('mcp.plaza')).first().waitFor();
    },
  },
  {
    name: 'chat-agent-market',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      await openInChat(stage, '/agentMarket');
      await stage.page.getByText(stage.text('agentMarket.title')).first().waitFor();
    },
  },
  {
    name: 'chat-no-page',
    user: 'at work',
    async open(stage) {
      await openInChat(stage, '/nowhere');
      await stage.page.getByText(stage.text('frame.notFound')).waitFor();
    },
  },
];
