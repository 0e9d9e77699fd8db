/*
 * Stages a whole run of the agent for one picture: a table of sales goes in, and a report with a
 * chart comes out. The table, the chart and the figures of the report's table are all worked out
 * from `REGIONS`, so they agree with each other. The scripted model replies with these ready
 * contents as calls to write files. `open` must therefore write the table and queue the replies
 * before it starts the session, and it arranges the sidebar, the thought and the panel around the
 * result.
 */
import { setTimeout } from 'node:timers/promises';
import type { Step } from '../../../platform/agent-server/testing/scripted-provider.ts';
import type { Stage } from './stage.ts';
import type { View } from './view.ts';

const MONTHS = ['Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep'];
/**
 * Each `sales` list holds one number for each entry of `MONTHS`, in thousands. The sentences in
 * `report` and in the last reply are fixed text, so a change here means working them out again:
 * the total goes from 2,605 to 2,923, which is the 12%, and the West brings 164 of the 318 more.
 */
const REGIONS = [
  { name: ['华东', 'East'], colour: '#2563eb', sales: [392, 406, 416, 412, 438, 486] },
  { name: ['华南', 'South'], colour: '#7aa7f8', sales: [296, 300, 306, 298, 305, 331] },
  { name: ['西部', 'West'], colour: '#c5d9fc', sales: [151, 162, 176, 187, 214, 252] },
] as const;

const sum = (numbers: readonly number[]) => numbers.reduce((total, number) => total + number, 0);
const call = (name: string, input: object): Step => ({ call: name, input });

/** The month is the number of its column, from April on. */
const monthName = ({ say }: Stage, column: number) => say(`${column + 4}月`, MONTHS[column] ?? '');

function salesFile(stage: Stage): string {
  // Goes month by month and, within a month, region by region: the first line in English is
  // `Apr,East,392`, and 18 lines follow the header.
  const lines = MONTHS.flatMap((_, column) =>
    REGIONS.map(({ name, sales }) => `${monthName(stage, column)},${stage.say(name[0], name[1])},${sales[column]}`),
  );
  return `${[stage.say('月份,区域,销售额', 'Month,Region,Sales'), ...lines].join('\n')}\n`;
}

/** Stacked bars, one for each month. */
function chart(stage: Stage): string {
  // The content goes into the markup as it is, so it must not hold characters that XML reserves.
  const text = (x: number, y: number, content: string | number, more = '') =>
    `<text x="${x}" y="${y}" ${more}>${content}</text>`;
  const legend = REGIONS.map(
    ({ name, colour }, index) =>
      `<rect x="${8 + index * 74}" y="6" width="10" height="10" rx="2" fill="${colour}"/>${text(24 + index * 74, 16, stage.say(name[0], name[1]))}`,
  );
  const columns = MONTHS.map((_, column) => {
    const x = 12 + column * 92;
    // The base line of the bars. In SVG y grows downwards, so each bar is reached by subtracting
    // its height, and the first region ends up at the bottom.
    let y = 236;
    const bars = REGIONS.map(({ colour, sales }) => {
      // In April the East is 392 × 0.17 = 66.64 high and starts at 169.36. September, the highest
      // month with 1,069, reaches up to about 54, which leaves room for its total and the legend.
      const height = (sales[column] ?? 0) * 0.17;
      y -= height;
      // The bar is drawn 1.5 shorter than its share, which leaves a gap below it, while `y` still
      // moves by the full height.
      return `<rect x="${x}" y="${y.toFixed(1)}" width="56" height="${(height - 1.5).toFixed(1)}" rx="2" fill="${colour}"/>`;
    });
    const total = sum(REGIONS.map(({ sales }) => sales[column] ?? 0));
    return [
      ...bars,
      text(x + 28, y - 7, total.toLocaleString('en'), 'text-anchor="middle"'),
      text(x + 28, 255, monthName(stage, column), 'text-anchor="middle"'),
    ].join('');
  });
  // The size of 600 by 289 keeps the proportions of the 544 by 262 view box.
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 544 262" width="600" height="289" font-family="Inter, Nimbus Sans, Noto Sans CJK SC, sans-serif" font-size="13" fill="#717988">${legend.join('')}<path d="M0 236.5h544" stroke="#a3a9b5" stroke-opacity=".5"/>${columns.join('')}</svg>`;
}

function report(stage: Stage): string {
  const { say } = stage;
  const row = (name: string, sales: readonly number[]) => {
    // The first three months are the second quarter, the other three the third. For the West that
    // is 489 and 653, so the row ends with `+34%`. The plus is fixed text and fits because each
    // region and the total grow.
    const [before, now] = [sum(sales.slice(0, 3)), sum(sales.slice(3))];
    return `| ${name} | ${before.toLocaleString('en')} | ${now.toLocaleString('en')} | +${Math.round((now / before - 1) * 100)}% |`;
  };
  const total = MONTHS.map((_, column) => sum(REGIONS.map(({ sales }) => sales[column] ?? 0)));
  // The blocks are joined by blank lines, but the table's rows by single ones, since a blank line
  // would end the table. The picture's address is relative: both files are written to `reports`.
  return [
    say('# 三季度销售报告', '# Sales in the third quarter'),
    say(
      '销售额环比增长 **12%**，达到 292 万元。增量有一半来自西部。',
      'Sales grew by **12%** to $2.9 million. Half of the growth came from the West.',
    ),
    say('## 每月销售额（千元）', '## Sales by month, in thousands'),
    `![${say('每月销售额', 'Sales by month')}](sales.svg)`,
    say('## 各区域', '## Regions'),
    [
      say('| 区域 | 二季度 | 三季度 | 变化 |', '| Region | Q2 | Q3 | Change |'),
      '|---|--:|--:|--:|',
      ...REGIONS.map(({ name, sales }) => row(say(name[0], name[1]), sales)),
      row(say('**合计**', '**Total**'), total),
    ].join('\n'),
    say('## 值得注意', '## What stands out'),
    say(
      '1. 西部增长了三分之一，已占全部销售额的 22%\n2. 9 月是各区域销售最好的一个月',
      '1. The West grew by a third, and now brings 22% of all sales\n2. September was the best month in every region',
    ),
  ].join('\n\n');
}

/** The picture at the top of the repository's README: the agent has turned a table into a report with a chart. */
export const readmeView: View = {
  name: 'readme',
  user: 'at work',
  async open(stage) {
    const { say } = stage;
    const file = 'reports/q3-sales.md';
    stage.write('data/sales.csv', salesFile(stage));
    // One entry for each turn of the model: read the table, write the chart and the report,
    // present the report, and say the closing words. The first turn pauses three seconds after its
    // reasoning.
    stage.model.reply(
      [
        {
          reasoning: say(
            '先看表里有哪些列，再按月和区域汇总。',
            'First I look at the columns, then I sum up the sales by month and region.',
          ),
        },
        { wait: () => setTimeout(3000) },
        call('read', { filePath: 'data/sales.csv' }),
      ],
      [
        call('write', { filePath: 'reports/sales.svg', content: chart(stage) }),
        call('write', { filePath: file, content: report(stage) }),
      ],
      [call('velmor-artifacts_present_files', { files: [file] })],
      say(
        '报告写好了，图表也在里面：\n\n- 销售额环比增长 **12%**，达到 292 万元\n- 西部增长最快，达 **34%**，贡献了一半的增量\n- 9 月是销售最好的一个月，三个区域都是如此',
        'The report is ready, with a chart of every month:\n\n- Sales grew by **12%** to $2.9 million\n- The West grew fastest, by **34%**, and brought half of the growth\n- September was the best month in all three regions',
      ),
    );
    for (const name of [stage.text('sidebar.conversation'), say('官网改版', 'Website redesign')]) {
      // Finds the row only while it is folded, so the click unfolds it and a row that is already
      // open stays open.
      const row = stage.work.sidebar.getByRole('button', { name, exact: true, expanded: false });
      if (await row.isVisible()) await row.click();
    }
    await stage.startSession(say('把 sales.csv 做成带图表的报告', 'Turn sales.csv into a report'));
    await stage.idle();
    const main = stage.page.getByRole('main');
    await main.getByRole('button', { name: /本回合改动|changed this turn/ }).waitFor();
    await main.getByRole('button', { name: stage.text('assistantThinking.thought') }).click();
    // The file's name can stand on several buttons in the conversation, and the last of them is
    // clicked.
    await main.getByRole('button', { name: 'q3-sales.md' }).last().click();
    const panel = stage.page.getByRole('region', { name: stage.text('halden.workPanel.title') });
    // The picture is found by the alternative text that `report` gives it, so the two must stay
    // the same.
    await panel.getByRole('img', { name: say('每月销售额', 'Sales by month') }).waitFor();
    const edge = panel.getByRole('separator');
    // The separator follows the arrow keys, so twelve presses move the panel's edge to the left.
    // It then loses the focus again.
    for (let steps = 0; steps < 12; steps += 1) await edge.press('ArrowLeft');
    await edge.blur();
    // The sidebar learns last that the run has ended.
    await stage.work.sidebar
      .locator('[data-session-id]')
      .filter({ hasText: 'sales.csv' })
      .getByRole('img')
      .waitFor({ state: 'detached' });
  },
};
