/*
 * Puts a conversation and its composer into the states that the views name. Some views open a
 * session that the stage already has, while others script the replies of the model and start a
 * session of their own. The script has to be set before the message that triggers it is sent. A
 * view that stops in the middle of a run registers the end of that run first, so that the next
 * view finds the model answering normally and nothing in progress.
 */
import type { Step } from '../../../platform/agent-server/testing/scripted-provider.ts';
import { gate } from '../../session/testing/gate.ts';
import type { Stage } from './stage.ts';
import type { View } from './view.ts';

const main = ({ page }: Stage) => page.getByRole('main');
const call = (name: string, input: object): Step => ({ call: name, input });

/** The session in which the agent has done every kind of work. */
const report = (stage: Stage) => stage.openSession(stage.say('三季度区域毛利报告', 'Q3 margin by region'));

/** The session with diagrams, pictures and code, as soon as all of them are drawn. */
async function openCharts(stage: Stage, end: 'start' | 'end'): Promise<void> {
  await stage.openSession(stage.say('图表与图片', 'Charts and pictures'));
  // Looks at the whole document, so it resolves when no diagram is loading and no piece of
  // Markdown is pending. Scrolling earlier would be undone by blocks that grow as they are drawn.
  await stage.page.waitForFunction(`!document.querySelector('[data-mermaid] .mermaid-loading, .markdown-pending')`);
  const items = main(stage).locator('[data-message-id]');
  // With 'end' nothing is scrolled, and the view keeps the position in which the session opened.
  if (end === 'start') await items.first().evaluate((item) => item.scrollIntoView({ block: 'start' }));
}

/** Ends the run that this view leaves behind. A request covers the button that stops it. */
function endRunAfterwards(stage: Stage, button = 'composer.stop'): void {
  // The callback is only handed over here and runs after the view. Views call this before they
  // start the run, so the clean-up is registered even if a later step throws.
  stage.afterwards(async () => {
    // Comes before the click, because the retrying view leaves an error in this field and a
    // request made while the run ends would still meet it.
    stage.model.otherwise = 'OK';
    await main(stage)
      .getByRole('button', { name: stage.text(button), exact: true })
      .click();
    // The click only asks for the end. Without this wait the next view could begin while the
    // session is still busy.
    await stage.idle();
  });
}

/**
 * Gives equal text on each call for the same stage, so a view can send the question to the model
 * and later look for its heading with a second call. The second option has no description, which
 * covers both shapes.
 */
function question({ say }: Stage) {
  return {
    question: say('PDF 里要不要保留附录？', 'Should the PDF keep the appendix?'),
    options: [
      {
        label: say('保留', 'Keep it'),
        description: say('含 17 行补齐运费的明细', 'With the 17 rows whose freight was added'),
      },
      { label: say('只留正文', 'Body only') },
    ],
  };
}

/** The conversation with every kind of part, what the agent asks, and the composer with its menus. */
export const conversationViews: View[] = [
  { name: 'conversation-answer', user: 'at work', open: report },
  {
    name: 'conversation-steps',
    user: 'at work',
    async open(stage) {
      await report(stage);
      // Counts from zero: the second message of the session, after the one that opened it.
      const turn = main(stage).locator('[data-message-id]').nth(1);
      // The list of steps is inside this part, so it has to be unfolded before a step can be
      // clicked.
      await turn
        .getByRole('button', { name: stage.text('assistantThinking.thought') })
        .first()
        .click();
      const steps = turn.locator('ol > li');
      await steps.first().getByRole('button').click();
      await steps.nth(2).getByRole('button').click();
      // Finds the failed step by the name of its button and not by its position, unlike the two
      // clicks before it.
      await steps.getByRole('button', { name: 'error' }).first().click();
      // The clicks may have scrolled the page, so the list is brought back to the top edge at the
      // end.
      await turn
        .locator('ol')
        .first()
        .evaluate((list) => list.scrollIntoView({ block: 'start' }));
    },
  },
  {
    name: 'conversation-changes',
    user: 'at work',
    async open(stage) {
      await report(stage);
      const box = main(stage)
        .getByRole('button', { name: /本回合改动|changed this turn/ })
        .first();
      await box.click();
      // The files are beside the button that unfolds them, so the search starts from its parent.
      const file = box.locator('..').getByRole('button', { name: 'margin.py' });
      await file.click();
      await file.evaluate((row) => row.scrollIntoView({ block: 'center' }));
    },
  },
  {
    name: 'conversation-blocks',
    user: 'at work',
    open: (stage) => openCharts(stage, 'start'),
  },
  {
    name: 'conversation-blocks-end',
    user: 'at work',
    open: (stage) => openCharts(stage, 'end'),
  },
  {
    name: 'conversation-running',
    user: 'at work',
    async open(stage) {
      endRunAfterwards(stage);
      const { say } = stage;
      // Two replies, one for each request of the run. The first asks for a file to be read, and
      // the second follows with the result of that call. The gate behind its text keeps the second
      // reply from ending, so the run is still going when the messages below are sent.
      stage.model.reply(
        [
          { reasoning: say('先核对口径。', 'Check the definition first.') },
          call('read', { filePath: 'scripts/margin.py' }),
        ],
        [
          {
            text: say(
              '口径没有问题，接下来重新生成整份报告。',
              'The definition is fine. Next I write the whole report.',
            ),
          },
          gate(),
        ],
      );
      await stage.startSession(say('重新生成报告', 'Write the report again'));
      // The two messages have to arrive during the second reply. Sent before the run is under way,
      // they might not be queued.
      await main(stage).getByText(say('接下来重新生成', 'Next I write')).waitFor();
      for (const text of [
        say('再出一版 PDF', 'Make a PDF as well'),
        say(
          '写一封邮件，把结论发给财务和华东大区的负责人，附上完整报告',
          'Write a mail that sends the findings to finance and to the head of the East region, with the whole report',
        ),
      ]) {
        await stage.send(text);
      }
      // The number is the count of waiting messages, one for each text of the loop. The queue is
      // unfolded only when both are in it.
      await main(stage).getByText(/\(2\)/).waitFor();
      await stage.button('halden.session.expandQueue').click();
    },
  },
  {
    name: 'conversation-permission',
    user: 'at work',
    async open(stage) {
      // The request hides the stop button, so the run is ended by refusing the command.
      endRunAfterwards(stage, 'permissionModal.reject');
      const command = 'python scripts/margin.py --quarter 2025Q3 --out reports/';
      stage.model.reply([{ text: stage.say('我来运行脚本。', 'I run the script.') }, call('bash', { command })]);
      // With asks set, the command is held back until someone decides, and the view stops at that
      // point.
      await stage.startSession(stage.say('运行毛利脚本', 'Run the margin script'), { asks: true });
      await stage.button('permissionModal.allowOnce').waitFor();
    },
  },
  {
    name: 'conversation-question',
    user: 'at work',
    async open(stage) {
      endRunAfterwards(stage, 'floatingQuestionBar.close');
      // Copies the options of the first question and replaces its text, so the form has one
      // question with a single choice and one with several.
      const other = { ...question(stage), question: stage.say('发给谁？', 'Who gets it?'), multiple: true };
      stage.model.reply([call('question', { questions: [question(stage), other] })]);
      await stage.startSession(stage.say('导出 PDF', 'Export a PDF'));
      await main(stage)
        .getByRole('heading', { name: question(stage).question })
        .waitFor();
    },
  },
  {
    name: 'conversation-retrying',
    user: 'at work',
    async open(stage) {
      endRunAfterwards(stage);
      await stage.startSession(stage.say('写一封邮件', 'Write a mail'));
      // The first message is answered normally, and the error is set only after that. The retries
      // therefore show below a finished exchange.
      await stage.idle();
      // Set as the standing answer and not as one scripted reply, so each new attempt fails too
      // and the run stays in its retries until the clean-up.
      stage.model.otherwise = { status: 503, body: { error: { message: 'upstream timed out after 60 s' } } };
      await stage.send(stage.say('再短一点', 'Make it shorter'));
      // Matches a counter such as 2/5, whichever attempt is under way by then.
      await main(stage).getByText(/\d\/5/).waitFor();
    },
  },
  {
    name: 'conversation-failed',
    user: 'at work',
    async open(stage) {
      // A single scripted reply is enough, as the view waits for the button that leads to the keys
      // and not for another attempt. No clean-up of a run is registered.
      stage.model.reply({
        status: 401,
        body: {
          error: {
            message:
              'Incorrect API key provided: sk-own-****6789. You can find your key in the settings of your account, and enter it in the settings of this app.',
          },
        },
      });
      await stage.startSession(stage.say('总结会议', 'Summarise the meeting'));
      await stage.button('partView.openKeySettings').waitFor();
    },
  },
  {
    name: 'conversation-proposal',
    user: 'at work',
    async open(stage) {
      const input = {
        name: stage.say('每周工作周报', 'Weekly report'),
        instructions: stage.say('汇总本周的销售数据并写成周报', "Sum up this week's sales and write the weekly report"),
        schedule: { kind: 'weekly', daysOfWeek: [1, 5], hour: 9 },
      };
      // The first reply calls the tool, and the second is the text after its result. Waiting for
      // that text means that the proposal is already in the conversation.
      stage.model.reply(
        [call('automation_propose', input)],
        stage.say('请确认这个计划。', 'Please confirm this schedule.'),
      );
      await stage.startSession(stage.say('每周写周报', 'Write a weekly report'));
      await main(stage).getByText(stage.say('请确认这个计划。', 'Please confirm this schedule.')).waitFor();
    },
  },
  {
    name: 'conversation-not-loaded',
    user: 'at work',
    async open(stage) {
      // Has to be in place before the click, since opening the session is what requests the
      // snapshot.
      await stage.page.route('**/snapshot*', (route) =>
        route.fulfill({ status: 500, json: { error: { message: 'The disk is full' } } }),
      );
      await stage.clickSession(stage.say('董事会汇报提纲', 'Board briefing outline'));
      await main(stage).getByText(stage.text('session.loadSessionFailed')).waitFor();
    },
  },
  {
    name: 'conversation-info',
    user: 'at work',
    async open(stage) {
      await report(stage);
      await stage.button('sessionHeader.sessionInfo').click();
      await main(stage).getByText(stage.text('sessionHeader.progress')).waitFor();
    },
  },
  {
    name: 'conversation-questions-list',
    user: 'at work',
    async open(stage) {
      await report(stage);
      await stage.button('sessionHeader.searchAndQuestions').click();
      await stage.page.getByPlaceholder(stage.text('sessionHeader.searchPlaceholder')).waitFor();
    },
  },
  {
    name: 'conversation-search',
    user: 'at work',
    async open(stage) {
      await report(stage);
      await stage.page.keyboard.press('Control+f');
      await stage.page.getByRole('search').getByRole('textbox').fill(stage.say('华东', 'East'));
      // Waits for a counter such as 1/4, so the search has finished and has found its place.
      await stage.page
        .getByRole('search')
        .getByText(/\d\/\d/)
        .waitFor();
    },
  },
  {
    name: 'composer-add-menu',
    user: 'at work',
    async open(stage) {
      await report(stage);
      await stage.button('composer.addMenu').click();
      await stage.page.getByText(stage.text('composer.attachFolder')).waitFor();
    },
  },
  {
    name: 'composer-permissions',
    user: 'at work',
    async open(stage) {
      await stage.button('permissionMode.allow').click();
      await stage.page.getByText(stage.text('permissionMode.smartDesc')).waitFor();
    },
  },
  {
    name: 'composer-models',
    user: 'at work',
    async open(stage) {
      await main(stage).getByRole('button', { name: 'Tarn 2 Pro' }).click();
      await stage.page.getByRole('dialog').waitFor();
    },
  },
  {
    name: 'composer-agents',
    user: 'at work',
    async open(stage) {
      await main(stage)
        .getByRole('button', { name: stage.text('composer.selectAgent') })
        .click();
      await stage.page
        .getByRole('group', { name: stage.text('composer.selectAgent') })
        .getByRole('button')
        .first()
        .waitFor();
    },
  },
  {
    name: 'composer-projects',
    user: 'at work',
    async open(stage) {
      // Several buttons of the page can open a menu. The one for the projects is the last of them
      // in the main part.
      await main(stage).locator('button[aria-haspopup="menu"]').last().click();
      await stage.page.getByRole('menu').waitFor();
    },
  },
  {
    name: 'composer-mention',
    user: 'at work',
    async open(stage) {
      await stage.composer.click();
      // Types key by key, as the list of suggestions reacts to typing. The space matters: it makes
      // the @ start a new word instead of continuing the one before.
      await stage.page.keyboard.type(`${stage.say('看看', 'Look at')} @`);
      await stage.page.getByRole('option').first().waitFor();
    },
  },
  {
    name: 'composer-skills',
    user: 'at work',
    async open(stage) {
      await stage.composer.click();
      await stage.page.keyboard.type('/');
      await stage.page.getByRole('option').first().waitFor();
    },
  },
  {
    name: 'composer-long',
    user: 'at work',
    async open(stage) {
      await report(stage);
      await stage.composer.click();
      const line = stage.say(
        '把三季度各区域的毛利汇总成一份报告，重点解释华东的变化。',
        'Sum up the margins of all regions in a report, and explain the change in the East. ',
      );
      // Inserts all the text in one step, without an event for each key. The English line ends in
      // a space so that its 30 copies don't run together.
      await stage.page.keyboard.insertText(line.repeat(30));
    },
  },
];
