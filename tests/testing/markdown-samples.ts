/**
 * Builds Markdown and diagram strings as sample input. The fence helper wraps code in a fenced
 * block that ends with a blank line, so whatever is appended starts a new block. The numbered
 * answer joins its blocks and uses that helper for its code, including the shell command; the
 * drawing and the diagram table stand apart as constants.
 */
export const fence = (language: string, text: string) => `\`\`\`${language}\n${text}\n\`\`\`\n\n`;

/**
 * The card borders take their colour from --edge in the style element and the arrowhead hangs on
 * the id tip, so dropping or renaming either one changes the picture.
 */
export const DRAWING = `<svg viewBox="0 0 680 100"><style>:root { --edge: #2563eb } .card { fill: #dbeafe; stroke: var(--edge) }</style><defs><marker id="tip" viewBox="0 0 8 8" refX="8" refY="4" markerWidth="8" markerHeight="8" orient="auto"><path d="M0 0 8 4 0 8z"/></marker></defs><rect width="680" height="100" rx="12" fill="#f8fafc"/><rect class="card" x="40" y="26" width="160" height="48" rx="8"/><text x="120" y="55" text-anchor="middle">构建 & 测试</text><line x1="200" y1="50" x2="470" y2="50" stroke="#334155" marker-end="url(#tip)"/><rect class="card" x="480" y="26" width="160" height="48" rx="8"/><text x="560" y="55" text-anchor="middle">发布</text></svg>`;

/**
 * String.raw keeps the backslashes; a plain template would turn \( into (. The text therefore
 * holds \( \), \[ \] and two dollar signs that are shell code, not formulas, and entities that are
 * meant literally.
 */
export const SHELL_COMMAND = String.raw`find . \( -name "*.md" -o -name a_b \) | grep '\[x\]' && echo "$A &lt;b&gt; $B"`;

/** An answer with every kind of block except diagrams. Each number creates other formulas and other code. */
export function mixedAnswer(number: number): string {
  // Joined without a separator, so each block brings its own blank line. With 5 the rate reads
  // 31.5%, the table cell 4,285 and the denominator 4286 + 5 = 4291. The bash block is the same
  // for every number.
  return [
    `## 华东下降 2.${number} 个百分点，主因是加急配送\n\n`,
    `计入运费后，华东毛利率为 **31.${number}%**，其中 $x_{${number}}^2$ 与 \\(\\frac a b\\) *不计*，见 [报告](https://example.com/${number}) 和 \`reports/margin_${number}.md\` [1]。\n\n`,
    `\\[\n\\text{毛利率} = \\frac{R - C}{R} = 1 - \\frac{2923}{${4286 + number}} \\approx 31.8\\%\n\\]\n\n`,
    `| 区域 | 营收（万元） | 毛利率 | 主要原因 |\n|---|--:|--:|---|\n| 华东 | 4,28${number} | 31.8% | 促销 \`a|b\` 扩大 |\n| 华南 | 3,152 | 35.1% | **直营**占比提升 |\n\n`,
    fence(
      'python',
      `def margin_${number}(df):\n    """按区域\n    汇总"""\n    cost = df["cost"] + df["freight"]  # 含运费\n    return 1 - cost / df["sales"]`,
    ),
    '> **Warning**: 缺运费的 17 行用同线路均价补齐，明细在附录。\n\n',
    `1. 核对口径\n   - 运费 \\[c_${number}\\] 计入成本\n   - 退货不计\n2. 重新计算\n\n`,
    fence('bash', SHELL_COMMAND),
  ].join('');
}

/**
 * The flowchart mixes an escaped arrow (--&gt;) with plain ones, so the first link is an arrow
 * only once entities are decoded. The list entry is ordinary Markdown, not a diagram.
 */
export const DIAGRAMS = {
  flowchart:
    'flowchart LR\n  A["登录<br>账号"] --&gt; B{已付款?}\n  B -->|是| C["发货 $$x^2$$"]\n  B -->|否| D[提醒&nbsp;用户]',
  list: '- 点击 "保存"\n- 打开 C:\\temp\n- 完成',
  sequence: 'sequenceDiagram\n  用户->>服务: 请求\n  服务-->>用户: 回答',
  state: 'stateDiagram-v2\n  [*] --> Idle\n  Idle --> Busy',
  class: 'classDiagram\n  Animal <|-- Duck\n  Animal : +int age',
  er: 'erDiagram\n  CUSTOMER ||--o{ ORDER : places',
  journey: 'journey\n  title A day\n  section Work\n    Make tea: 5: Me',
  gantt: 'gantt\n  dateFormat YYYY-MM-DD\n  section Plan\n  Design :a, 2025-01-01, 30d\n  Build :after a, 40d',
  pie: 'pie title Pets\n  "Dogs" : 386\n  "Cats" : 85',
  mindmap: 'mindmap\n  root((计划))\n    目标\n    风险',
  timeline: 'timeline\n  2023 : Start\n  2024 : Launch',
  chart: 'xychart-beta\n  x-axis ["一月", "二月"]\n  y-axis "收入" 0 --> 100\n  bar [40, 80]',
  c4: 'C4Context\n  title 系统\n  Person(a, "用户")\n  System(b, "系统")\n  Rel(a, b, "使用")',
  quadrant: 'quadrantChart\n  x-axis Low --> High\n  y-axis Low --> High\n  A: [0.3, 0.6]',
};
