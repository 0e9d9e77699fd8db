/*
 * Produces sample conversation material in the stage's language: a Markdown answer to be stored,
 * and a live session in which a scripted model calls tools. `say` picks one of two texts, so both
 * languages go through the same steps. `workOnReport` first writes files, then queues the model's
 * replies, and only then sends the prompt that uses them up. The exported functions write through
 * `stage.write`, which puts files into the first project, so `Stage.fill` adds the projects before
 * it calls either.
 */
import { pathToFileURL } from 'node:url';
import type { Step } from '../../../platform/agent-server/testing/scripted-provider.ts';
import { fixture } from '../../side-panels/testing/sample-files.ts';
import { DIAGRAMS, DRAWING, fence } from '../../testing/markdown-samples.ts';
import type { Stage } from './stage.ts';

const call = (name: string, input: object): Step => ({ call: name, input });

/**
 * The scripted edit in `workOnReport` searches for `return df.profit / df.sales`, so that text
 * must stay here word for word. The view `panel-files-preview` waits for `by_region` in the same
 * file.
 */
const SCRIPT = `def margin(df):
    return df.profit / df.sales


def by_region(df):
    return df.groupby("region").apply(margin)
`;

/** An answer with diagrams, a drawing, a formula, code, a table and a warning. */
export function chartsAnswer({ say, write }: Stage): string {
  // The image is written first because the answer needs its absolute path. `pathToFileURL`
  // percent-encodes characters such as spaces, which would otherwise end the link target in
  // Markdown.
  const chart = pathToFileURL(write('reports/chart.png', fixture('chart.png'))).href;
  return [
    say('## 华东下降 2.4 个百分点\n\n', '## East fell by 2.4 points\n\n'),
    say(
      '计入运费后，毛利率为 $1 - \\frac{2923}{4286}$，见',
      'With freight, the margin is $1 - \\frac{2923}{4286}$, see ',
    ),
    say('[报告](https://example.com/report)。\n\n', '[the report](https://example.com/report).\n\n'),
    `![${say('趋势', 'Trend')}](${chart})\n\n`,
    fence(
      'mermaid',
      say(DIAGRAMS.flowchart, 'flowchart LR\n  A[Sign in] --> B{Paid?}\n  B -->|yes| C[Ship]\n  B -->|no| D[Remind]'),
    ),
    fence('svg', say(DRAWING, DRAWING.replace('构建 & 测试', 'Build').replace('发布', 'Release'))),
    fence(
      'python',
      `cost = df["cost"] + df["freight"]  # ${say('含运费', 'with freight')}\nmargin = 1 - cost / df["sales"]`,
    ),
    say(
      '> **Warning**: 缺运费的 17 行用同线路均价补齐。\n\n',
      '> **Warning**: 17 rows without freight use the average.\n\n',
    ),
    fence('mermaid', 'nonsense -->'),
  ].join('');
}

/** Lets the agent read, compute, fail, write, change and present files, and sum up. */
export async function workOnReport(stage: Stage): Promise<void> {
  const { model } = stage;
  const say = stage.say;
  stage.write('scripts/margin.py', SCRIPT);
  // The figures agree across the samples: 1 - 2923 / 4286 is 0.318, the 31.8% that the CSV file
  // and the report give for the East.
  stage.write('data/regions.json', '{ "east": { "sales": 4286, "cost": 2923 } }\n');
  stage.write(
    'data/sales.csv',
    say(
      '区域,营收,毛利率\n华东,4286,31.8%\n华南,3152,35.1%\n',
      'Region,Revenue,Margin\nEast,4286,31.8%\nSouth,3152,35.1%\n',
    ),
  );
  stage.write('README.md', say('# 季度经营分析\n', '# Quarterly review\n'));
  const reportFile = 'reports/2025Q3-margin.md';
  const todos = [
    [say('核对口径', 'Check the definition'), 'completed'],
    [
      say('按区域汇总营收、成本和运费，并与上季度比较', 'Sum up revenue, cost and freight by region, and compare'),
      'in_progress',
    ],
    [say('写报告', 'Write the report'), 'pending'],
  ].map(([content, status], index) => ({ id: String(index), content, status }));
  // Queued before the session starts, so that an answer is ready when the prompt arrives. Each
  // array is one reply, and its tool calls run before the model is asked again. Nothing here
  // writes `data/freight.csv`, so reading it is the step that fails. The plain text at the end
  // calls no tool and closes the turn.
  model.reply(
    [
      {
        reasoning: say(
          '明细表有运费列，但现有脚本没有计入。先核对口径，再重新计算。',
          'There is a freight column, but the script leaves it out.',
        ),
      },
      { text: say('先看现有的算法。', 'First the present script.') },
      call('read', { filePath: 'scripts/margin.py' }),
      call('todowrite', { todos }),
    ],
    [call('bash', { command: 'wc -l data/*', description: say('统计数据行数', 'Count the rows') })],
    [call('read', { filePath: 'data/freight.csv' })],
    [
      call('edit', {
        filePath: 'scripts/margin.py',
        oldString: 'return df.profit / df.sales',
        newString: 'cost = df.cost + df.freight\n    return 1 - cost / df.sales',
      }),
      call('write', { filePath: reportFile, content: reportText(stage) }),
    ],
    [call('velmor-artifacts_present_files', { files: [reportFile, 'data/sales.csv'] })],
    reportText(stage),
  );
  // The prompt also becomes the heading that `startSession` waits for. The side panel views open
  // this session by the same words, so both places must change together.
  const prompt = say('三季度区域毛利报告', 'Q3 margin by region');
  await stage.startSession(prompt);
  await stage.idle();
  // Queued only once the first turn is idle, so this reply answers the second message.
  model.reply(say('好的，附录已经保留。', 'Done. The appendix stays.'));
  await stage.send(
    say('附录要保留，发给财务前先让我看', 'Keep the appendix, and show it to me before finance gets it'),
  );
  await stage.idle();
}

/**
 * Serves as the content of the report file and as the closing answer. In a row, items 0 and 1 and
 * items 4 and 5 are Chinese and English pairs, while the figures at 2 and 3 serve both languages.
 */
function reportText({ say }: Stage): string {
  const rows = [
    ['华东', 'East', '4,286', '31.8%', '促销折扣扩大', 'Deeper promotions'],
    ['华南', 'South', '3,152', '35.1%', '直营占比提升', 'More own stores'],
    ['西南', 'Southwest', '1,874', '33.7%', '物流成本下降', 'Lower freight'],
  ] as const;
  return [
    say(
      '华东毛利率下降 **2.4 个百分点**，主因是促销期的加急配送。',
      'The East margin fell by **2.4 points**, mostly through express freight.',
    ),
    say('完整报告在 `reports/2025Q3-margin.md`。\n\n', ' The full report is in `reports/2025Q3-margin.md`.\n\n'),
    say('| 区域 | 营收（万元） | 毛利率 | 主要原因 |', '| Region | Revenue (10k) | Margin | Main driver |'),
    '\n|---|--:|--:|---|\n',
    ...rows.map((row) => `| ${say(row[0], row[1])} | ${row[2]} | ${row[3]} | ${say(row[4], row[5])} |\n`),
    say(
      '\n1. 全公司毛利率 33.4%，与上季度持平\n2. 有 17 行缺运费，已按同线路均价补齐\n',
      '\n1. The company as a whole stays at 33.4%\n2. 17 rows had no freight and use the average\n',
    ),
  ].join('');
}
